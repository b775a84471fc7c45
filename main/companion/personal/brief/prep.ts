/** Gets ready what the user will want to see of an event, by commands that only read. */
import { errorText } from "../../../../common/records.ts";
import { clipLine } from "../../../../common/text/text.ts";
import type { EventEnvelope, RunCommand } from "../events/eventEnvelope.ts";
import type { TriageDecision } from "../triage/triageDecision.ts";
import { literalMarkdown } from "./literalMarkdown.ts";

export interface PrepTask {
  envelope: EventEnvelope;
  decision: Pick<TriageDecision, "class" | "prepActions">;
}

export interface PrepCommand {
  title: string;
  program: "gh";
  args: string[];
}

export interface PrepResult {
  eventId: string;
  sections: { title: string; text: string }[];
  /** There was more than there is room or time for. */
  truncated: boolean;
}

/**
 * Counted anew for each event and shared by its sections, whereas the time below is shared by all
 * tasks of one run.
 */
const maxCharacters = 8000;
const maxMs = 60_000;
/** One line for each changed file. */
const fileLines = '{{range .files}}{{.path}} +{{.additions}} -{{.deletions}}{{"\\n"}}{{end}}';

/**
 * This comes on top of what the decision asks for, so the diff of a pull request is asked for even
 * when prepActions is empty.
 */
export function defaultPrepAction({ kind }: EventEnvelope): string | null {
  if (kind === "workflow_run.failed") return "read_failed_run_log";
  return kind.startsWith("pull_request.") ? "read_pr_diff" : null;
}

/** Null for what can't be prepared for the event. */
export function prepActionCommand(verb: string, { subject, structured }: EventEnvelope): PrepCommand | null {
  // An id such as "acme/site#12" gives the repo "acme/site" and the number "12". Without a match
  // both are undefined, and the two verbs that need them give null.
  const [, repo, number] = /^([^#\s]+\/[^#\s]+)#(\d+)$/.exec(subject.id) ?? [];
  const view = (...args: string[]) => ["pr", "view", number ?? "", "--repo", repo ?? "", ...args];
  switch (verb) {
    case "read_pr_diff":
      return repo
        ? { title: "Diff summary", program: "gh", args: view("--json", "files", "--template", fileLines) }
        : null;
    case "fetch_thread_history":
      return repo ? { title: "Thread history", program: "gh", args: view("--comments") } : null;
    case "read_failed_run_log": {
      // Here the repo stands before the first colon, as in "acme/site:77". The number of the run
      // is taken from the structured data, not from the id.
      const [, place] = /^([^:]+):/.exec(subject.id) ?? [];
      const { databaseId } = structured;
      if (!place || typeof databaseId !== "number") return null;
      const args = ["run", "view", `${databaseId}`, "--repo", place, "--log-failed"];
      return { title: "Failing run log", program: "gh", args };
    }
    // A verb becomes a command only through the cases above, so an unknown or empty one starts
    // nothing.
    default:
      return null;
  }
}

export function prepCommands({ envelope, decision }: PrepTask): PrepCommand[] {
  // The set drops a verb that is asked for twice. The decision's own verbs come first, so an added
  // default is what falls away when room runs out.
  const verbs = new Set([...decision.prepActions, defaultPrepAction(envelope) ?? ""]);
  return [...verbs].flatMap((verb) => prepActionCommand(verb, envelope) ?? []);
}

/** One command after the other. No event may take all the room, and together they have a minute to begin. */
export async function runPrep(
  tasks: readonly PrepTask[],
  { run, now = Date.now }: { run: RunCommand; now?: () => number },
): Promise<PrepResult[]> {
  const start = now();
  const results: PrepResult[] = [];
  // A silent event gets no result at all, while one without commands gets a result with no
  // sections.
  for (const task of tasks.filter(({ decision }) => decision.class !== "silent")) {
    const result: PrepResult = { eventId: task.envelope.eventId, sections: [], truncated: false };
    results.push(result);
    let room = maxCharacters;
    for (const { title, program, args } of prepCommands(task)) {
      // Looked at only between commands, so one that has begun may run past the minute.
      if (room <= 0 || now() - start >= maxMs) {
        result.truncated = true;
        break;
      }
      // A failure becomes the text of its section, so that the remaining commands still run.
      const output = await run(program, args).then(
        (text) => text.trim(),
        (error) => `(${title} failed: ${errorText(error)})`,
      );
      const text = clipLine(output, room);
      result.truncated ||= text !== output;
      // A first text of 7900 characters leaves 100 for the next one.
      room -= text.length;
      result.sections.push({ title, text });
    }
  }
  return results;
}

export const preparedHeading = "## Prepared";

/** As Markdown; empty when nothing was made ready. */
export function renderPrepared(
  results: readonly PrepResult[],
  labelOf: (eventId: string) => string = (id) => id,
): string {
  const blocks = results
    .filter(({ sections }) => sections.length > 0)
    .flatMap(({ eventId, sections, truncated }) => [
      `### ${literalMarkdown(labelOf(eventId))}`,
      "",
      ...sections.flatMap(({ title, text }) => [`**${title}**`, "", literalMarkdown(text), ""]),
      ...(truncated ? ["_(prep truncated)_", ""] : []),
    ]);
  // Each section ends with an empty line; trimming leaves exactly one line break at the end.
  return blocks.length > 0 ? `${[preparedHeading, "", ...blocks].join("\n").trimEnd()}\n` : "";
}
