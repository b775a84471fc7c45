/** What is counted of the program's use. Nothing in it can hold what the user writes or reads. */
import { isRecord } from "../../../common/records.ts";
import { redactSecrets } from "../../../common/text/redaction.ts";
import type { SentException } from "./crashRecord.ts";

export type TelemetryProps = Record<string, string | number | boolean>;

/** One entry of the buffer. */
export interface UsageEvent {
  name: string;
  props: TelemetryProps;
  /** Milliseconds since 1970. */
  ts: number;
}

export interface BufferedEntry extends UsageEvent {
  exception?: SentException;
  /** Properties of the installation, for the analytics service only. */
  person?: TelemetryProps;
}

/** Names of fields that could hold text of the user's; part of a longer name is enough. */
const blockedWords = [
  "command",
  "prompt",
  "output",
  "path",
  "cwd",
  "apikey",
  "key",
  "token",
  "text",
  "url",
  "email",
  "content",
  "message",
  "arg",
  "file",
  "name",
  "query",
];
const maxTextLength = 80;

export function sanitizeTelemetryProps(props: unknown): TelemetryProps {
  const kept: TelemetryProps = {};
  for (const [key, value] of Object.entries(isRecord(props) ? props : {})) {
    const lower = key.toLowerCase();
    if (blockedWords.some((word) => lower.includes(word))) continue;
    if (typeof value === "boolean" || (typeof value === "number" && Number.isFinite(value)))
      kept[key] = value;
    else if (typeof value === "string") {
      const { clean } = redactSecrets(value);
      if (clean !== "" && clean.length <= maxTextLength) kept[key] = clean;
    }
  }
  return kept;
}
