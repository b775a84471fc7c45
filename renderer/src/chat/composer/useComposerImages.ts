import { useRef, useState } from "react";
import { imageLimitText, mostImages, validateImageAttachments } from "../../../../common/imageAttachments.ts";
import { type ComposerImage, readImageFile } from "./imageFiles.ts";

/** The images of the message that is being written. */
export function useComposerImages() {
  const [images, setImages] = useState<ComposerImage[]>([]);
  const [error, setError] = useState("");
  const [isAttaching, setAttaching] = useState(false);
  /** What asynchronous work finds, whatever was drawn last. */
  const latest = useRef({ images, isAttaching });

  function replace(next: ComposerImage[]) {
    latest.current.images = next;
    setImages(next);
  }

  async function attach(files: readonly File[]) {
    if (latest.current.isAttaching || files.length === 0) return;
    const free = Math.max(0, mostImages - latest.current.images.length);
    if (free === 0) return setError(imageLimitText);
    latest.current.isAttaching = true;
    setAttaching(true);
    setError("");
    try {
      const read = await Promise.all(files.slice(0, free).map(readImageFile));
      const next = [...latest.current.images, ...read];
      const checked = validateImageAttachments(next);
      if (!checked.ok) return setError(checked.error);
      replace(next);
      if (files.length > free) setError(imageLimitText);
    } catch (failure) {
      setError((failure instanceof Error && failure.message) || "Mivo could not attach that image.");
    } finally {
      latest.current.isAttaching = false;
      setAttaching(false);
    }
  }

  return {
    images,
    error,
    isAttaching,
    setError,
    attach,
    remove(id: string) {
      replace(latest.current.images.filter((image) => image.id !== id));
      setError("");
    },
    /** After a message was taken; images that were added meanwhile stay. */
    clearSent(sent: readonly ComposerImage[]) {
      if (latest.current.images !== sent) return;
      replace([]);
      setError("");
    },
  };
}
