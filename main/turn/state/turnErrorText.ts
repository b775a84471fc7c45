/*
 * Turns whatever a turn threw into the sentence shown to the user. The first check that applies
 * wins: a contract stop, a refused key, given-up retries, a service error's own words, then the
 * pattern table. An error that fits none of them is shown with its own message.
 */
import { errorText } from "../../../common/records.ts";
import { ModelServiceError, refusalBehind } from "../../core/model/modelServiceError.ts";
import { contractStopReason } from "./contractStopReason.ts";

const texts: [sign: RegExp, text: string][] = [
  [/not configured/i, "No API key set yet. Open Settings to add one."],
  [
    /ENOTFOUND|ECONNREFUSED|EAI_AGAIN|fetch failed|network|timed out|ETIMEDOUT/i,
    "Couldn't reach Morvane. Check your connection and the base URL in Settings.",
  ],
];

/** What the user reads of a turn that failed. */
export function describeTurnError(error: unknown): string {
  const stopped = contractStopReason(error);
  if (stopped) return stopped;
  const message = errorText(error);
  const refusal = refusalBehind(error);
  if (refusal?.status === 401 || refusal?.status === 403) {
    return "Your API key was rejected (401/403). Open Settings and check the key and base URL.";
  }
  if (refusal?.message.includes("gave up after")) {
    return "Morvane is busy right now (rate-limited). Wait a moment and try again.";
  }
  // Service errors leave before the patterns are tried, or a 422 saying "no network plan" would
  // read as a lost connection.
  if (error instanceof ModelServiceError) return error.sentence || message.trim();
  return texts.find(([sign]) => sign.test(message))?.[1] ?? message;
}
