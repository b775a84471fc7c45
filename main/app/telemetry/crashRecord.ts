/** What is told of a failure, without the name of the user's account and without secrets. */
import { errorText, isRecord, textOf } from "../../../common/records.ts";
import { redactSecrets } from "../../../common/text/redaction.ts";
import { withoutServiceWords } from "../../core/model/modelServiceError.ts";

export interface CrashRecord {
  name: string;
  message: string;
  stack: string;
  /** Which of the program's processes failed. */
  process: string;
}

export interface ExceptionRecord extends CrashRecord {
  /** Equal for equal failures. */
  fingerprint: string;
}

export type FoldHome = (text: string) => string;

/** Puts "~" for the home folder wherever it stands, also in the addresses of files. */
export function homeFolder(home: string): FoldHome {
  const plain = home.replace(/[\\/]+$/, "");
  if (!plain) return (text) => text.trim();
  const slashed = plain.replaceAll("\\", "/");
  const forms = [plain, slashed, slashed.split("/").map(encodeURIComponent).join("/"), encodeURI(slashed)];
  const escaped = [...new Set(forms)].map((form) => form.replace(/[.*+?^${}()|[\]\\]/g, "\\$&"));
  const anyForm = new RegExp(`(?:${escaped.join("|")})(?![\\w.-])`, "gi");
  return (text) => text.trim().replace(anyForm, "~");
}

export function toCrashRecord(error: unknown, process: string, foldHome: FoldHome): CrashRecord {
  const fields = isRecord(error) || error instanceof Error ? (error as Partial<Error>) : {};
  const text = (value: unknown, most: number) =>
    foldHome(withoutServiceWords(textOf(value), error)).slice(0, most);
  return {
    name: text(fields.name, 200) || "Error",
    message: text(fields.message ?? errorText(error), 6000),
    stack: text(fields.stack, 16_000),
    process: process.slice(0, 64),
  };
}

export function crashFingerprint({ process, name, message, stack }: CrashRecord): string {
  const place = stack.split("\n").find((line) => /^\s*at /.test(line)) ?? "";
  return [process, name, message.slice(0, 200), place.trim()].join(" ");
}

/** The same as the analytics service takes it. */
export interface SentException {
  type: string;
  value: string;
  stack: string;
  process: string;
  fingerprint: string;
}

/** Null for an exception that says nothing. */
export function toExceptionRecord(given: Partial<ExceptionRecord>): SentException | null {
  const text = (value: unknown, most: number) => redactSecrets(textOf(value)).clean.trim().slice(0, most);
  const sent: SentException = {
    type: text(given.name, 200) || "Error",
    value: text(given.message, 2000),
    stack: text(given.stack, 16_000),
    process: text(given.process, 64),
    fingerprint: text(given.fingerprint, 500),
  };
  return sent.value || sent.stack ? sent : null;
}
