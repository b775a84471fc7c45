/*
 * Starts and stops background watches by handing them to a watch service; the tool itself only
 * checks the arguments, phrases the request and reports the job. A start doesn't wait for the
 * condition but returns a job id, which a later stop has to name. A path is judged in `classify`,
 * apart from `run`, which only resolves it and passes it on. Refusals, from a missing service to
 * an error thrown by it, come back as failed results that say why.
 */
import { errorText, textOf, trimmed } from "../../common/records.ts";
import { commandAuthor, fenceToolOutput } from "../../common/text/fences.ts";
import { cleanText } from "../../common/text/text.ts";
import type { StartedWatch, WatchService } from "../../common/tools/services.ts";
import type { ToolDefinition } from "../../common/tools/toolDefinition.ts";
import { callFolder, callPath } from "./files/callFolder.ts";
import { readingVerdict } from "./files/placeVerdicts.ts";
import { cancelledResult, failedResult, renderUnfinished, succeededResult } from "./files/toolResults.ts";

const name = "watch";
/**
 * Cuts only the condition in a summary; a label isn't cut by it.
 */
const maxSummaryCharacters = 80;

/** Leaves a standing question about the outside world, and takes it back. It polls nothing itself. */
export function createWatchTool({ watches }: { watches?: WatchService }): ToolDefinition {
  return {
    name,
    effect: "write",
    description:
      'Watch a condition over an external surface (CI status, PR state, a file appearing) and announce ONCE when it is met. Polls read-only in the background with backoff (~30s growing to 10 min) until the condition holds or the deadline passes (default 2 hours, max 24). Returns immediately with a job id; check_jobs reports the poll history. Use action "stop" with a jobId to cancel a watch. Watches can only READ — a condition that needs anything requiring approval will fail honestly. Prefer this over dispatch_agent when the user wants to be TOLD about a state change, not to have work done.',
    parameters: {
      type: "object",
      properties: {
        condition: {
          type: "string",
          description:
            'The condition to watch, self-contained (e.g. "CI is green on the main branch of this repo"). Required to start.',
        },
        label: {
          type: "string",
          description: 'Short human label (e.g. "CI on main"). Defaults to a slice of the condition.',
        },
        deadline_mins: {
          type: "number",
          description:
            "Give up after this many minutes (default 120, clamped to 1–1440). Expiry is announced with the last known state.",
        },
        path: {
          type: "string",
          description:
            "The file or folder to look at, where it lies outside the working directory: approving the watch then lets its polls read there.",
        },
        action: {
          type: "string",
          enum: ["start", "stop"],
          description: 'Default "start". "stop" cancels the watch named by jobId.',
        },
        jobId: { type: "string", description: 'The watch to cancel (action "stop").' },
      },
      required: [],
    },
    tier: "safe",
    // Its polls can't ask, so that the user is asked now.
    classify: (args, context) =>
      args.action !== "stop" && trimmed(args.path) ? readingVerdict(args, context, "Watching it") : "safe",
    stop: "cancel",
    readOnly: true,
    surface: "desktop",
    effects: ["filesystem"],
    cost: "cheap",
    category: "Delegation",
    summarize({ action, jobId, label, condition }) {
      if (action === "stop") return `stop watch ${trimmed(jobId) || "(no id)"}`;
      // Space is folded before the cut, so that the 80 characters hold words and the summary stays
      // on one line.
      const folded = textOf(condition).replace(/\s+/g, " ").trim().slice(0, maxSummaryCharacters);
      // The last trim takes away the space after the colon when label and condition are both
      // empty.
      return `watch: ${trimmed(label) || folded}`.trim();
    },
    async run(args, context) {
      const { action, jobId, condition, label, deadline_mins: deadlineMins } = args;
      // This comes before either action, so a cancelled turn neither starts nor stops a watch.
      const cancelled = cancelledResult(name, context);
      if (cancelled) return cancelled;
      const refuse = (message: string) => failedResult(name, message);
      // Looked at on each call and not when the tool is made, so the tool can exist without a
      // service and say plainly that nothing is being watched.
      if (!watches) return refuse("the watch runner is not wired on this machine; nothing is being watched");
      // "stop" is the only action looked for; any other value, even an unknown one, goes on to
      // start a watch.
      if (action === "stop") {
        const id = trimmed(jobId);
        if (!id) return refuse("jobId is required to stop a watch");
        // The service answers false for an id that isn't running. That becomes an error, so the
        // model doesn't report a stop that never happened.
        if (!watches.stop(id)) return refuse(`no running watch with id ${id}`);
        return succeededResult(name, `Stopped watching (job ${id}).`, {
          aborted: false,
          stopped: true,
          jobId: id,
        });
      }
      const wanted = trimmed(condition);
      // A condition of nothing but spaces counts as missing. The refusal says that nothing is
      // watched, so that the model doesn't promise an announcement.
      if (!wanted) return refuse("condition is required; nothing is being watched");
      let watch: StartedWatch;
      // The service throws when it can't take a watch, for example when too many are running, and
      // its message is passed on to the model.
      try {
        // A label or deadline of the wrong type is handed on as undefined, as if it hadn't been
        // given. The folder is asked for with empty arguments, so it comes from the context alone.
        // The path key is left out unless a path was given; "../inbox/report.pdf" in /work becomes
        // "/inbox/report.pdf".
        watch = watches.create({
          condition: wanted,
          label: typeof label === "string" ? label : undefined,
          deadlineMins: typeof deadlineMins === "number" ? deadlineMins : undefined,
          cwd: callFolder({}, context),
          ...(trimmed(args.path) && { path: callPath(args, context) }),
          from: context.workOrigin,
        });
      } catch (error) {
        return refuse(`watch failed to start: ${errorText(error)}`);
      }
      // Worked out from the deadline the service set and not from the one asked for, so a changed
      // deadline is told as it is. With 5,400,000 milliseconds left this gives 90.
      const minutes = Math.round((watch.deadlineAt - Date.now()) / 60_000);
      const output = `Watching "${watch.label}" as job ${watch.jobId}. I'll announce once if it's met; I stop after ~${minutes} minutes either way. check_jobs shows the poll history; watch with action "stop" cancels it.`;
      // The started watch is spread into the result, which puts `jobId` where `render` looks for
      // it.
      return succeededResult(name, output, { aborted: false, ...watch });
    },
    // An unfinished result has its own rendering. Otherwise the output, which can repeat a label
    // or condition in anyone's words, is put within a fence, and the job id in the heading is
    // cleaned first. `stopped` is set only by a stop, so a start is headed as a job.
    render: (result) =>
      renderUnfinished(result, name, commandAuthor) ??
      fenceToolOutput(`[watch${result.stopped ? " stopped" : " job"} ${cleanText(result.jobId)}]`, {
        fallbackAuthor: commandAuthor,
        text: result.output,
      }),
  };
}
