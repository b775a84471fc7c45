/** Hands a report to the makers' feedback service: first its files, then what it says. */
import type { FeedbackResult } from "../../../common/feedback.ts";
import { isRecord, recordOf, textOf, trimmed } from "../../../common/records.ts";
import type { HttpFetch } from "../../core/http/httpPool.ts";
import {
  type FeedbackReport,
  feedbackAttachments,
  feedbackPayload,
  type UploadedFile,
} from "./feedbackReport.ts";

const attachmentKeyPattern = /^attachments\/[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}\.[a-z0-9]{1,8}$/;
const answerMs = 30_000;
/** Of a slow line: the largest recording then takes a quarter of an hour. */
const bytesPerMs = 200;

/** Never fails; a file that can't be sent is left out, and the result tells how many went. */
export async function sendFeedback(
  report: FeedbackReport,
  fetch: HttpFetch,
  feedbackUrl: string,
): Promise<FeedbackResult> {
  const attachments: { key: string; name: string }[] = [];
  const result = (ok: boolean, id = ""): FeedbackResult => ({
    ok,
    channel: "endpoint",
    message: ok
      ? "Thanks — your feedback was sent to the Morvane team."
      : "Couldn't send your feedback. Please try again.",
    attachments: attachments.length,
    ...(id && { id }),
  });
  const post = (url: string, body: unknown) =>
    fetch(url, {
      method: "POST",
      headers: { "content-type": "application/json" },
      body: JSON.stringify(body),
      signal: AbortSignal.timeout(answerMs),
    });

  async function upload({ name, contentType, data }: UploadedFile): Promise<void> {
    const reserved = await post(`${feedbackUrl.replace(/\/+$/, "")}/attachments`, {
      contentType,
      bytes: data.length,
    });
    const { key, url, headers } = recordOf(await reserved.json());
    if (!reserved.ok || !attachmentKeyPattern.test(textOf(key)) || !trimmed(url)) return;
    const sent = await fetch(textOf(url), {
      method: "PUT",
      headers: isRecord(headers) ? (headers as Record<string, string>) : { "content-type": contentType },
      body: data as Uint8Array<ArrayBuffer>,
      signal: AbortSignal.timeout(answerMs + Math.ceil(data.length / bytesPerMs)),
    });
    await sent.body?.cancel();
    if (sent.ok) attachments.push({ key: textOf(key), name });
  }

  if (!feedbackUrl) return result(false);
  try {
    const payload = feedbackPayload(report);
    for (const file of feedbackAttachments(report)) {
      const error: unknown = await upload(file).catch((failure) => failure);
      // Somebody waits for the answer, and the other files would time out as well.
      if (recordOf(error).name === "TimeoutError") break;
    }
    const answer = await post(feedbackUrl, { ...payload, attachments });
    const said = await answer.json().catch(() => null);
    return result(answer.ok, answer.ok ? textOf(recordOf(said).id) : "");
  } catch {
    return result(false);
  }
}
