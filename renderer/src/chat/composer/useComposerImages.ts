/*
 * Gives the composer the images and image error of the current draft, and lets it add and remove
 * images. Chosen files are read, checked together with those already attached and written through
 * changeDraft to the draft that was current when reading began. The ref lets one batch through at
 * a time without causing a render.
 */
import { useRef } from "react";
import {
  imageLimitText,
  maxImages,
  validateImageAttachments,
} from "../../../../common/sessions/imageAttachments.ts";
import { useStore } from "../../../shared/state/store.ts";
import type { ChatRoot } from "../state/chatRoot.ts";
import { draftOf, draftPlace } from "../state/chatState.ts";
import { readImageFile } from "./imageFiles.ts";

/** The images of the message that is being written. */
export function useComposerImages({ store, changeDraft }: ChatRoot) {
  const { images, imageError: error } = useStore(store, (state) => draftOf(state));
  const isAttaching = useRef(false);

  async function attachImages(files: readonly File[]) {
    if (isAttaching.current || files.length === 0) return;
    // The user may look at another chat until they are read.
    const place = draftPlace(store.get());
    // Looked up anew on each call, because images may be removed from that draft while the files
    // load.
    const attached = () => draftOf(store.get(), place).images;
    const setError = (imageError: string) => changeDraft({ imageError }, place);
    const free = Math.max(0, maxImages - attached().length);
    if (free === 0) return setError(imageLimitText);
    isAttaching.current = true;
    setError("");
    try {
      const read = await Promise.all(files.slice(0, free).map(readImageFile));
      const next = [...attached(), ...read];
      const checked = validateImageAttachments(next);
      if (!checked.ok) return setError(checked.error);
      // With two places free and three files chosen, two are attached and the limit text is shown
      // beside them.
      changeDraft({ images: next, imageError: files.length > free ? imageLimitText : "" }, place);
    } catch (failure) {
      setError((failure instanceof Error && failure.message) || "Mivo could not attach that image.");
    } finally {
      isAttaching.current = false;
    }
  }

  return {
    images,
    error,
    isAttaching: () => isAttaching.current,
    attachImages,
    remove: (id: string) =>
      changeDraft((draft) => ({
        images: draft.images.filter((image) => image.id !== id),
        imageError: "",
      })),
  };
}
