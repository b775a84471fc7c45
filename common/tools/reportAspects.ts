/** What a user can find wrong with a tool call, and what becomes of it. */

export type ReportAspectId = "command" | "arguments" | "directory" | "tool" | "classification" | "other";

export interface ReportAspect {
  id: ReportAspectId;
  label: string;
  hint: string;
  /** What the session says happened. */
  outcome: string;
  /** What the model reads in place of a result. */
  guidance: string;
}

export const defaultReportGuidance =
  "The user flagged this tool call as badly formed (e.g. duplicated or garbled arguments) — the intent is fine, the call is not. This is not a refusal or an execution error to explain. Produce a corrected version of the call and invoke the tool again.";

export const reportAspects: readonly ReportAspect[] = [
  {
    id: "command",
    label: "The command",
    hint: "The program or subcommand is wrong or garbled",
    outcome: "Reported: wrong command — regenerating.",
    guidance:
      "The user flagged the COMMAND itself as wrong: the program or subcommand is not the one this step needs, or it is garbled. The intent and the working directory are fine. Re-issue the call with the right command.",
  },
  {
    id: "arguments",
    label: "The arguments",
    hint: "Wrong, duplicated, or garbled arguments",
    outcome: "Reported: wrong arguments — regenerating.",
    guidance:
      "The user flagged the ARGUMENTS as wrong: duplicated, garbled, or carrying the wrong values. The tool and the command itself are right. Re-issue the same call with corrected arguments.",
  },
  {
    id: "directory",
    label: "The directory",
    hint: "It would run in the wrong place",
    outcome: "Reported: wrong directory — regenerating.",
    guidance:
      "The user flagged the WORKING DIRECTORY: the call would run in the wrong place. The tool, the command and the arguments are fine. Establish which directory this belongs in before re-issuing it, and do not guess a different one silently.",
  },
  {
    id: "tool",
    label: "The wrong tool",
    hint: "This step needs a different tool",
    outcome: "Reported: wrong tool — not re-issued.",
    guidance:
      "The user flagged the TOOL CHOICE: this step needs a different tool, not a corrected version of this one. Do not re-issue this call. Choose another way to do the step, or say what you would need in order to.",
  },
  {
    id: "classification",
    label: "Mivo's safety classification",
    hint: "Mivo judged this call's risk wrongly",
    outcome: "Reported: Mivo's safety classification — not re-issued.",
    guidance:
      "The user did not object to the call: they reported MIVO'S OWN SAFETY CLASSIFICATION of it as wrong. That classification is not something you can change, and this call was not run. Do not re-issue the identical call expecting a different verdict — take a different route to the same goal, or tell the user what you would need from them.",
  },
  {
    id: "other",
    label: "Something else",
    hint: "Wrong, but not in one of the ways above",
    outcome: "Reported as malformed — regenerating a corrected command.",
    guidance: defaultReportGuidance,
  },
];

export function findReportAspect(id: unknown): ReportAspect | null {
  return reportAspects.find((aspect) => aspect.id === id) ?? null;
}

export function reportAspectId(value: unknown): ReportAspectId | null {
  return findReportAspect(value)?.id ?? null;
}
