import { useRef } from "react";
import {
  imageLimitText,
  maxImages,
  validateImageAttachments,
} from "../../../../common/sessions/imageAttachments.ts";
import { useStore } from "../../../shared/state/store.ts";
import type { ChatRoot } from "../state/chatRoot.ts";
import type { ComposerImage } from "../state/chatState.ts";
import { readImageFile } from "./imageFiles.ts";

/** The images of the message that is being written. */
export function useComposerImages({ store }: ChatRoot) {
  const { images, error } = useStore(store, (state) => ({ images: state.images, error: state.imageError }));
  const setError = (imageError: string) => store.set({ imageError });
  const isAttaching = useRef(false);

  async function attachImages(files: readonly File[]) {
    if (isAttaching.current || files.length === 0) return;
    const free = Math.max(0, maxImages - store.get().images.length);
    if (free === 0) return setError(imageLimitText);
    isAttaching.current = true;
    setError("");
    try {
      const read = await Promise.all(files.slice(0, free).map(readImageFile));
      const next = [...store.get().images, ...read];
      const checked = validateImageAttachments(next);
      if (!checked.ok) return setError(checked.error);
      store.set({ images: next });
      if (files.length > free) setError(imageLimitText);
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
    setError,
    attachImages,
    remove(id: string) {
      store.set((state) => ({ images: state.images.filter((image) => image.id !== id) }));
      setError("");
    },
    /** After a message was taken; images that were added meanwhile stay. */
    clearSent(sent: readonly ComposerImage[]) {
      const { images: now } = store.get();
      if (now === sent) setError("");
      store.set({ images: now.filter((image) => !sent.includes(image)) });
    },
  };
}
