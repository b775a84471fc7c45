/** Why a window couldn't be captured, and how the user is told. */
import { quoteText } from "../../../common/text/text.ts";

export interface WindowMiss {
  reason: keyof typeof reasons;
  title: string;
  frontApp: string;
}

const reasons = {
  empty: "it isn't showing any pixels right now",
  unmatched: "no open window matches its title",
  "no-title": "Mivo couldn't read its title",
  "no-front-app": "Mivo couldn't tell which window was in front",
} as const;

export function windowMissText(miss: WindowMiss | null | undefined): string {
  if (!miss) return "";
  return `Nothing was captured: the rest of your screen is not a substitute for the window you asked for. Couldn't capture ${targetOf(miss)} — ${reasons[miss.reason]}.`;
}

/** For a picture of the whole screen that stands in for the window. */
export function substitutedMissText(miss: WindowMiss | null | undefined): string {
  if (!miss) return "";
  return `This is a picture of your WHOLE screen, not one window. Mivo preferred ${targetOf(miss)} and couldn't capture it — ${reasons[miss.reason]}.`;
}

function targetOf({ title, frontApp }: WindowMiss): string {
  if (title) return `the window ${quoteText(title)}`;
  return frontApp ? `the front window of ${quoteText(frontApp)}` : "the active window";
}
