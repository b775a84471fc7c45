/** What images may go along with a message; the composer and the main process hold to the same. */
import { isRecord } from "../records.ts";

export const maxImages = 4;
/**
 * Both limits count characters of the whole data URL, its head and base64 included: 768 × 1024 for
 * one image and 1500 × 1024 for all together.
 */
const maxImageCharacters = 786_432;
const maxCharacters = 1_536_000;

export const imageLimitText = `You can attach up to ${maxImages} images per message.`;
const tooLargeText = "Each image must be smaller than 768 KiB.";
const tooManyBytesText = "Attached images must total less than 1500 KiB.";
export const imageTypeText = "Attach a PNG, JPEG, WebP, or GIF image copied from this device.";

export type CheckedImages = { ok: true; dataUrls: string[] } | { ok: false; error: string };

/**
 * Stops at the first problem and then gives no URLs, not even those that passed. Null and
 * undefined count as no images; otherwise the URLs keep the order of the list.
 */
export function validateImageAttachments(attachments: unknown): CheckedImages {
  const refuse = (error: string): CheckedImages => ({ ok: false, error });
  if (attachments === undefined || attachments === null) return { ok: true, dataUrls: [] };
  if (!Array.isArray(attachments)) return refuse("Image attachments must be a list.");
  if (attachments.length > maxImages) return refuse(imageLimitText);
  const dataUrls: string[] = [];
  let total = 0;
  for (const attachment of attachments) {
    const dataUrl = isRecord(attachment) ? attachment.dataUrl : null;
    if (typeof dataUrl !== "string") return refuse("One image attachment is missing its data.");
    const problem = imageAttachmentProblem(dataUrl);
    if (problem) return refuse(problem);
    total += dataUrl.length;
    // Two images of 786,432 characters each pass alone, but make 1,572,864 together and are
    // refused here.
    if (total > maxCharacters) return refuse(tooManyBytesText);
    dataUrls.push(dataUrl);
  }
  return { ok: true, dataUrls };
}

/** What is wrong with one image; empty when nothing is. */
export function imageAttachmentProblem(dataUrl: string): string {
  if (!isImageDataUrl(dataUrl)) return imageTypeText;
  return dataUrl.length > maxImageCharacters ? tooLargeText : "";
}

function isImageDataUrl(dataUrl: string): boolean {
  // Without a comma this is -1, so `head` is empty and fails its pattern, whatever `data` holds.
  const comma = dataUrl.indexOf(",");
  const head = dataUrl.slice(0, comma + 1);
  const data = dataUrl.slice(comma + 1);
  return (
    /^data:image\/(?:png|jpeg|webp|gif);base64,$/i.test(head) &&
    data.length > 0 &&
    data.length % 4 === 0 &&
    /^[A-Za-z0-9+/]+={0,2}$/.test(data)
  );
}
