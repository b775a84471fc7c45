/*
 * Starts a background watch that waits for a pull request to become ready to merge. `watchPull`
 * makes sure that there is a watch service and that the pull request is open, then hands the
 * service a condition written in plain words. `mergeReadyCondition` writes that text, which has to
 * stand by itself, since the poller works from it later and without this call's context. The tool
 * returns as soon as the watch is created and does not wait for the outcome.
 */
import { errorText, textOf } from "../../../common/records.ts";
import { fenceToolOutput } from "../../../common/text/fences.ts";
import { cleanText } from "../../../common/text/text.ts";
import type { StartedWatch, WatchService } from "../../../common/tools/services.ts";
import type { ToolArguments, ToolContext, ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import { anyPullArgument, repositoryPathArgument } from "../git/gitParameters.ts";
import { reviewBotLogins, trustedReviewerAssociations } from "./mergeVerdict.ts";
import {
  answerRefusals,
  lookingAtPull,
  namedPull,
  openPull,
  pullRepository,
  pullToolTraits,
  Refusal,
  signInTexts,
} from "./pullCalls.ts";

const name = "watch_pr";

/** Leaves a watch that tells once when a pull request can be merged. */
export function createWatchPrTool({ watches }: { watches?: WatchService } = {}): ToolDefinition {
  return {
    name,
    effect: "write",
    description:
      "Watch an open pull request until GitHub reports it merge-ready: no draft, no conflict, one approval, and finished passing checks. Uses Mivo's durable read-only watch runner and announces once; it never merges or changes the PR.",
    parameters: {
      type: "object",
      properties: {
        pr: anyPullArgument,
        label: { type: "string", description: "Optional label for the watch." },
        deadline_mins: {
          type: "number",
          description: "How long to watch, clamped by Mivo's watch runner.",
        },
        cwd: repositoryPathArgument,
      },
      required: [],
    },
    tier: "safe",
    classify: lookingAtPull,
    stop: "cancel",
    ...pullToolTraits,
    effects: ["filesystem", "remote"],
    cost: "cheap",
    summarize: ({ pr }) => `watch PR${pr ? ` ${textOf(pr)}` : ""} for merge readiness`,
    run: (args, context) => answerRefusals(name, context, () => watchPull(args, context, watches)),
    render: ({ output }) => fenceToolOutput(`[${name}]`, { text: output, empty: "(no result)" }),
  };
}

async function watchPull(args: ToolArguments, context: ToolContext, watches?: WatchService) {
  // Tested first, so that no `gh` call is made for a watch that could not be started anyway.
  if (!watches) {
    throw new Refusal("the watch runner is not wired on this machine; nothing is being watched");
  }
  const root = await pullRepository(context, args, {
    noRepository: "not a git repository",
    noClient: signInTexts.signIn,
  });
  const named = await namedPull(context, args, root);
  // A pull request that is not open cannot meet the condition, which demands the state OPEN, so it
  // is turned away here.
  const { number, url } = await openPull(context, root, named, (state) =>
    state ? `cannot watch a PR that is ${state}` : "cannot watch a PR that is not reported as open",
  );
  let watch: StartedWatch;
  try {
    // A blank label becomes "PR #7 ready to merge" for number 7. A deadline that is not a number,
    // such as the text "30", is passed as undefined, which leaves the choice to the service.
    watch = watches.create({
      condition: mergeReadyCondition(number, url),
      label: textOf(args.label).trim() || `PR #${number} ready to merge`,
      deadlineMins: typeof args.deadline_mins === "number" ? args.deadline_mins : undefined,
      cwd: root,
      from: context.workOrigin,
    });
  } catch (error) {
    // Turned into a `Refusal` so that the caller gets an ordinary answer with the reason.
    throw new Refusal(`watch failed to start: ${errorText(error)}`);
  }
  const output = `Watching PR #${number} until it is merge-ready as job ${watch.jobId || "(unknown)"}. The watch announces when the condition is met; merge_pr still performs the guarded merge.`;
  // The spread comes after `pr` and before `output`: the watch's fields join the result, but the
  // text stays the one built above.
  return { tool: name, exitCode: 0, watched: true, pr: number, ...watch, output };
}

/** The test of `merge_pr` in words, for whoever polls. The address also finds it from another folder. */
export function mergeReadyCondition(number: number, url: string): string {
  // Cleaned because it is placed inside instructions that someone else will follow.
  const address = cleanText(url);
  // Without an address the commands fall back to the bare number, which `gh` can resolve only from
  // within the right repository.
  const target = address || number;
  // Puts "or" before the last entry: A, B and C become "A, B, or C".
  const trusted = `${trustedReviewerAssociations.slice(0, -1).join(", ")}, or ${trustedReviewerAssociations.at(-1)}`;
  // Only the associations and the bot logins are taken from mergeVerdict.ts; the other rules are
  // written out by hand. A change to what counts as mergeable there has to be made in these
  // sentences too, or the watch would announce by different rules than the merge applies. The
  // parts are joined by spaces into one paragraph.
  return [
    `GitHub pull request #${number}${address && ` (${address})`} is ready to merge.`,
    `Verify CURRENT state with read-only gh commands: gh pr view ${target} --json state,isDraft,mergeable,headRefOid,reviewDecision,reviews and gh pr checks ${target} --json name,state,bucket.`,
    "The condition is met only when the PR is OPEN, not a draft, MERGEABLE, carries an approval, and every reported check is pass or skipped; the exact `no checks reported` response means this repository has no CI checks and is accepted by merge_pr.",
    `Approval is reviewDecision APPROVED when gh reports that field, but when headRefOid is reported it must also have a matching review on that exact head. Some repositories' rulesets never populate reviewDecision (it reads empty here even on approved PRs) — in that case, decide from the reviews array instead: take the latest review per author with state APPROVED or CHANGES_REQUESTED whose commit.oid equals the current headRefOid; an APPROVED counts only from an author with authorAssociation ${trusted}, or the review bot login ${reviewBotLogins.join("/")}, and an APPROVED from anyone else does not count; a CHANGES_REQUESTED blocks whoever wrote it, trusted or not. If any CHANGES_REQUESTED remains, the condition is not met; otherwise a surviving APPROVED counts as approved.`,
    "If a check is pending, failing, unrecognised, or cannot be read, report not-met; do not merge, fix, request, or guess.",
  ].join(" ");
}
