/** Turns pasted and dropped files into images that go along with a message. */
import { imageAttachmentProblem, imageTypeText } from "../../../../common/sessions/imageAttachments.ts";
import { mayBeImage, readAsDataUrl } from "../../../shared/controls/transferredFiles.ts";
import type { ComposerImage } from "../state/chatState.ts";

export async function readImageFile(file: File): Promise<ComposerImage> {
  if (!mayBeImage(file.type)) throw new Error(imageTypeText);
  const dataUrl = await readAsDataUrl(file);
  const problem = imageAttachmentProblem(dataUrl);
  if (problem) throw new Error(problem);
  return { id: crypto.randomUUID(), name: file.name || "Pasted image", dataUrl };
}
