import { errorText } from "../../../common/records.ts";
import { contractStopReason } from "./contractStopReason.ts";

const texts: [sign: RegExp, text: string][] = [
  [
    /\b(?:401|403)\b|unauthor|forbidden/i,
    "Your API key was rejected (401/403). Open Settings and check the key and base URL.",
  ],
  [/not configured/i, "No API key set yet. Open Settings to add one."],
  [
    /ENOTFOUND|ECONNREFUSED|EAI_AGAIN|fetch failed|network|timed out|ETIMEDOUT/i,
    "Couldn't reach Morvane. Check your connection and the base URL in Settings.",
  ],
  [/gave up after/i, "Morvane is busy right now (rate-limited). Wait a moment and try again."],
];

/** What the user reads of a turn that failed. */
export function describeTurnError(error: unknown): string {
  const stopped = contractStopReason(error);
  if (stopped) return stopped;
  const message = errorText(error);
  return texts.find(([sign]) => sign.test(message))?.[1] ?? message;
}
