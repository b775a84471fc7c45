/** What the home screen proposes to do next. */
import type { SuggestionFeedItem } from "../../../../common/pages/pageRecords.ts";
import type { SessionListRow } from "../../../../common/sessions/sessionRecords.ts";
import { suggestionLabel } from "../../../shared/text/suggestionLabel.ts";
import { taskRows } from "./homeActivity.ts";

const homeFeedMax = 7;

export interface HomeSuggestion {
  id: string;
  /** What the user did before stands as a short pill, all else as a row with its reason. */
  isPill: boolean;
  label: string;
  reason: string;
  prompt: string;
  /** Where to do it. */
  locator: string | undefined;
  /** It is about what is on the screen. */
  capture: boolean;
}

export function homeSuggestions(feed: readonly SuggestionFeedItem[]): HomeSuggestion[] {
  return feed.slice(0, homeFeedMax).map((item) => ({
    id: item.id,
    isPill: item.source === "speculation",
    label: item.source === "speculation" ? suggestionLabel(item) : item.intent,
    reason: item.reason ?? "",
    prompt: item.intent,
    locator: item.destination?.locator,
    capture: item.action === "capture",
  }));
}

const triggerOfferMinTasks = 3;

/** The newest task, for a user who has done some and keeps none yet to run again. */
export function triggerOffer(
  sessions: readonly SessionListRow[],
  triggers: readonly unknown[],
): { id: string; label: string } | null {
  const tasks = taskRows(sessions);
  const [newest] = tasks;
  if (!newest?.id || tasks.length < triggerOfferMinTasks || triggers.length > 0) return null;
  const title = newest.title.trim();
  return { id: newest.id, label: `Save ${title ? `“${title}”` : "your last task"} as a trigger` };
}
