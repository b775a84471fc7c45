import type { SessionEvent } from "../../../common/sessions/sessionEvent.ts";
import { type RetryNotice, retryNotice } from "../../core/model/retries.ts";

/** Tells the user that the model service is asked again. */
export function modelRetryEvent(notice: RetryNotice): SessionEvent {
  const { attempt, attempts, delayMs, status, source } = notice;
  return { type: "model_retry", text: retryNotice(notice), attempt, attempts, delayMs, status, source };
}
