/*
 * Builds one standup report from GitHub searches and the turn's other tools, over a window from
 * the last workday to now. After checks for a stop and for the sign-in it asks for the user's
 * login, then gathers from both sides at once. The gathered rows go to the model for a few
 * bullets, and the output sets these above the rows, followed by what wasn't reached and what was
 * covered. Failures travel beside the findings the whole way, so that a gap isn't taken for a
 * quiet time.
 */
import { clipText } from "../../../common/text/text.ts";
import type { ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import { callFolder } from "../files/callFolder.ts";
import { cancelledResult, failedResult, succeededResult } from "../files/toolResults.ts";
import { ghAuthenticated } from "../git/gitHelpers.ts";
import { pullToolTraits, signInTexts } from "../pulls/pullCalls.ts";
import { clipToolText, completeOnce, runToolCommandOk } from "../shell/toolCommand.ts";
import { searchActivity, standupItemsText, standupSearches } from "./githubActivity.ts";
import { gatherPeerActivity, peerActivityText } from "./peerActivity.ts";
import { localDate, standupWindow } from "./standupWindow.ts";

const name = "standup_brief";
/**
 * Bounds only what the model gets to summarize; the output carries the body uncut by this.
 */
const maxBodyCharacters = 6000;

const briefInstructions =
  "You write one person's standup update. Two to four short bullets, past tense, no preamble and no markdown headings. Use ONLY the items given; never invent work, and never claim a source you were not given. Every row names its author. Write a row as the user's OWN work only when they authored it; a row marked '(NOT you)' is someone else's pull request that the user reviewed, so report it as a review and name whose it is. Carry the URL of every item you mention through into your bullet, as a link, so each claim can be clicked through. Sections headed 'From <tool>' are other sources this tool gathered over the SAME window; summarize them alongside the GitHub items.";

/** Gathers what the user did since the last standup. */
export function createStandupBriefTool({ now = () => new Date() } = {}): ToolDefinition {
  return {
    name,
    effect: "network",
    description:
      "Gather what the user did on GitHub since the last standup — pull requests they merged, opened and reviewed, and issues they closed — over a window that correctly treats Monday's 'yesterday' as Friday plus the weekend. Returns the items with links, their authors, and the window it used — a reviewed pull request is somebody else's work and is marked as such. Also asks every chat, tracker and calendar tool this user already has about the same window and returns what they said, so one call is the whole brief; a source that could not be read is named as unreachable rather than shown as empty. Requires the `gh` CLI.",
    parameters: {
      type: "object",
      properties: {
        cwd: {
          type: "string",
          description: "Absolute path to run from. Only affects which GitHub host `gh` uses.",
        },
        summarize: {
          type: "boolean",
          description: "Add a short written brief as well as the items (default true).",
        },
      },
      required: [],
    },
    tier: "safe",
    stop: "cancel",
    ...pullToolTraits,
    requires: { bins: ["gh"], credentials: ["github"], network: true },
    effects: [],
    cost: "moderate",
    summarize: () => "gather my activity since the last standup",
    async run(args, context) {
      // A turn that is already stopped ends here, before any command runs.
      const stopped = cancelledResult(name, context);
      if (stopped) return stopped;
      const folder = callFolder(args, context);
      if (!(await ghAuthenticated(context, folder))) {
        // The check may have failed because the turn was stopped meanwhile, so a stop is told
        // first; otherwise the user would be asked to sign in without need.
        return cancelledResult(name, context) ?? failedResult(name, signInTexts.signIn);
      }
      // Read once, so that the window and the last day asked of the other tools agree even when
      // midnight passes during the run.
      const today = now();
      const window = standupWindow(today);
      const user = await runToolCommandOk(context, "gh api user --jq .login", folder);
      // An unknown login doesn't end the run. It is left empty, and then no row is marked as
      // somebody else's.
      const login = user.ok ? clipText(user.stdout, 80) : "";
      // Both sides give their failed sources back in a list of their own, so one failure leaves
      // the rest usable.
      const [{ sources, unreached }, { items, unreachable }] = await Promise.all([
        gatherPeerActivity(context, { sinceDate: window.sinceDate, untilDate: localDate(today) }),
        searchActivity(context, folder, window),
      ]);
      // The text of the other tools begins with a blank line of its own, so a single line end
      // between the parts still sets them apart.
      const body = [
        standupItemsText(window, items, unreachable, login),
        ...(sources.length > 0 ? [peerActivityText(sources)] : []),
      ].join("\n");
      // Kinds of search and names of tools share one list, as in "opened, odd_search".
      const missing = [...unreachable, ...unreached.map(({ tool }) => tool)].join(", ");
      // Only a literal false turns the bullets off; a missing argument leaves them on. With
      // neither items nor sources the model isn't asked, as it would have nothing to write from.
      const isWanted = args.summarize !== false && (items.length > 0 || sources.length > 0);
      // This is added behind the clipped body and not within it, so that a long body can't push
      // the warning out of the request. An empty `missing` leaves it empty.
      const note =
        missing && `\n\nCould not read: ${missing} — do not present this as your complete activity.`;
      const brief = isWanted
        ? await completeOnce(context, {
            system: briefInstructions,
            user: `Write my standup update from these items (${window.label}):\n\n${clipToolText(body, maxBodyCharacters)}${note}`,
          })
        : "";
      // Gives an array to spread, so that an empty list of names adds no line at all, not even a
      // blank one.
      const notReached = (names: string[]) =>
        names.length > 0 ? [`\nNot reached (reported as missing, not as empty): ${names.join(", ")}`] : [];
      // GitHub counts as covered once a single search has worked: with 1 of 4 failed it is listed
      // here, and with 4 of 4 it isn't.
      const covered = [
        ...(unreachable.length < standupSearches.length ? ["GitHub"] : []),
        ...sources.map(({ tool }) => tool),
      ];
      const output = [
        ...(brief ? [`${brief}\n`] : []),
        body,
        ...notReached(unreachable.map((kind) => `gh ${kind}`)),
        ...notReached(unreached.map(({ tool, reason }) => `${tool} (${reason})`)),
        `\nSources covered: ${covered.join(", ") || "none"}. Report only these; do not claim a source that is not listed.`,
      ].join("\n");
      // Gathering and writing take time, so a stop is looked for once more, and a run stopped on
      // the way doesn't pass for a finished report.
      return (
        cancelledResult(name, context) ??
        succeededResult(name, output, { window, items, brief, unreachable, sources, unreached })
      );
    },
    render: ({ output }) => output,
  };
}
