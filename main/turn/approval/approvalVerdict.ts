/** Reads what a decider answered, and puts refusals into words for the model. */
import { isRecord, oneOf } from "../../../common/records.ts";
import { elideShort } from "../../../common/text/text.ts";
import {
  defaultReportGuidance,
  findReportAspect,
  type ReportAspectId,
  reportAspectId,
} from "../../../common/tools/reportAspects.ts";
import { redirectAdvice } from "../../safety/commands/commandClassification.ts";

export interface ApprovalVerdict {
  verdict: "run" | "deny" | "report";
  source?: string;
  reason?: string;
  aspect: ReportAspectId | null;
}

const verdictOf = (value: unknown) => oneOf(value, ["run", "deny", "report"], "deny");

export function normaliseVerdict(answer: unknown): ApprovalVerdict {
  if (!isRecord(answer)) return { verdict: verdictOf(answer), aspect: null };
  const verdict = verdictOf(answer.verdict);
  const { source, reason } = answer;
  return {
    verdict,
    ...(typeof source === "string" && { source }),
    ...(typeof reason === "string" && { reason }),
    aspect: verdict === "report" ? reportAspectId(answer.aspect) : null,
  };
}

/** What the model reads of a call that never ran: Mivo's own words, and apart from them what others had a hand in. */
export interface RefusalText {
  told: string;
  content: string;
}

/** Those whose reasons are fixed sentences of Mivo. */
const ownSources = ["session", "background"];

/** The model must not take a refused call for done. */
export function deniedResultText({
  summary,
  reason,
  source,
  command,
}: {
  summary: string;
  reason?: string;
  source?: string;
  command?: string | null;
}): RefusalText {
  const why = elideShort(reason).replace(/[.\s]+$/, "");
  if (!why) return { told: "[denied by user] Denied by user.", content: summary };
  const head = source === "human" || source === "session" ? "[denied by user]" : "[denied]";
  const denied = `Denied: ${why}.`;
  const isOwn = ownSources.includes(source ?? "");
  const told = [
    head,
    isOwn && denied,
    "Nothing was read, written or changed by this call, and no output exists — do not tell the user it was done.",
    command ? redirectAdvice(command) : null,
  ];
  return { told: told.filter(Boolean).join(" "), content: isOwn ? summary : `${denied} · ${summary}` };
}

/** What the model reads of a call that the user found fault with. */
export function reportedCallText({ call, aspect }: { call: string; aspect: unknown }): RefusalText {
  const guidance = findReportAspect(aspect)?.guidance ?? defaultReportGuidance;
  return { told: `[reported as malformed] ${guidance}`, content: `The call was: ${call}` };
}

export function reportOutcomeText(aspect: unknown): string {
  return findReportAspect(aspect)?.outcome ?? "Reported as malformed — regenerating a corrected command.";
}
