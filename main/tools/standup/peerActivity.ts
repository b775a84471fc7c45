/** What the turn's other tools know of the user's time: chats, trackers and calendars. */
import { errorText } from "../../../common/records.ts";
import {
  type ActivityKind,
  type ActivityPeer,
  activityKinds,
  type PeerAnswer,
  type ToolArguments,
  type ToolContext,
} from "../../../common/tools/toolDefinition.ts";
import { contextWindow } from "../../core/model/contextWindow.ts";
import { apportionTextBudget } from "../../core/model/requestBudget.ts";

/**
 * What one tool said for one kind of activity; `describes` is the tool's own phrase and ends up in
 * the heading above its text.
 */
export interface ActivitySource {
  tool: string;
  capability: ActivityKind;
  describes: string;
  text: string;
}

export interface UnreachedSource {
  tool: string;
  capability: ActivityKind;
  reason: string;
  detail: string;
}

export interface PeerActivity {
  sources: ActivitySource[];
  unreached: UnreachedSource[];
}

/** Asks all of them at once. A tool that knows two kinds is asked for each. */
export async function gatherPeerActivity(
  { peersCovering, callPeer }: Pick<ToolContext, "peersCovering" | "callPeer">,
  window: { sinceDate: string; untilDate: string },
): Promise<PeerActivity> {
  const activity: PeerActivity = { sources: [], unreached: [] };
  // Where the context lacks either of these, nobody is asked and both lists stay empty, so no tool
  // is told as unreached.
  if (!peersCovering || !callPeer) return activity;
  const peers = activityKinds.flatMap((kind) => peersCovering(kind));
  // A binding that throws and a call that rejects both become answers in askPeer, so one bad peer
  // doesn't reject the whole and lose what the others said.
  const answers = await Promise.all(peers.map((peer) => askPeer(peer, window, callPeer)));
  // Promise.all keeps the order of its input, so an index leads to the peer and its answer,
  // whichever finished first.
  for (const [at, { tool, capability, provision }] of peers.entries()) {
    const answer = answers[at] as PeerAnswer;
    if (answer.reached) {
      const text = answer.output.trim();
      activity.sources.push({ tool, capability, describes: provision.describes, text });
    } else {
      const { reason, detail } = answer;
      // The reason is shown in brackets after the tool's name, so an empty one is replaced.
      activity.unreached.push({ tool, capability, reason: reason || "failed", detail });
    }
  }
  return activity;
}

async function askPeer(
  { tool, provision }: ActivityPeer,
  window: { sinceDate: string; untilDate: string },
  callPeer: NonNullable<ToolContext["callPeer"]>,
): Promise<PeerAnswer> {
  const failed = (detail: string): PeerAnswer => ({ reached: false, tool, reason: "failed", detail });
  let args: ToolArguments;
  // The binding is caught apart from the call, so that the detail can tell a window that couldn't
  // be phrased from a tool that ran and failed.
  try {
    args = provision.argsFor(window);
  } catch (error) {
    return failed(`its binding could not phrase this window: ${errorText(error)}`);
  }
  return callPeer(tool, args).catch((error) => failed(errorText(error)));
}

/** Held to a fifth of what the model can read. */
export function peerActivityText(sources: readonly ActivitySource[]): string {
  // For a context window of 100000 the budget is 20000; the floor of 1 keeps it above zero for a
  // tiny one.
  const budget = Math.max(1, Math.floor(contextWindow() / 5));
  const texts = apportionTextBudget(
    sources.map(({ text }) => text),
    budget,
  );
  // Texts are matched to their sources by index. An empty one is told as nothing in this window,
  // which isn't the same as a tool that couldn't be reached: those don't get here.
  return sources
    .flatMap(({ tool, describes }, at) => [
      "",
      `From ${tool} — ${describes}:`,
      texts[at]?.trim() || "(nothing in this window)",
    ])
    .join("\n");
}
