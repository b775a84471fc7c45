/** Holds the files of a feedback form that is still being written: the only copy, until it is sent or closed. */
import { fitsAttachment, maxAttachments } from "../../../common/feedback.ts";
import { recordOf, textOf } from "../../../common/records.ts";
import type { UploadedFile } from "./feedbackReport.ts";

export interface FeedbackFiles {
  /** Takes a piece of a file; false when it doesn't belong to one that may be sent. */
  keep(piece: unknown): boolean;
  /** Without an id, all. */
  drop(id?: unknown): void;
  /** The files that a form names. */
  named(uploads: unknown): UploadedFile[];
}

export function createFeedbackFiles(): FeedbackFiles {
  const files = new Map<string, Uint8Array>();
  return {
    keep(given) {
      const { id, size, at, data } = recordOf(given);
      if (typeof id !== "string" || !Number.isInteger(size) || !Number.isInteger(at)) return false;
      if (!(data instanceof Uint8Array) || !fitsAttachment("video", size as number)) return false;
      const file = files.get(id) ?? (files.size < maxAttachments ? new Uint8Array(size as number) : null);
      const start = at as number;
      if (!file || file.length !== size || start < 0 || start + data.length > file.length) return false;
      file.set(data, start);
      files.set(id, file);
      return true;
    },
    drop(id) {
      if (typeof id === "string") files.delete(id);
      else files.clear();
    },
    named: (uploads) =>
      (Array.isArray(uploads) ? uploads : []).flatMap((upload) => {
        const { id, name, contentType } = recordOf(upload);
        const data = files.get(textOf(id));
        return data ? [{ name: textOf(name), contentType: textOf(contentType), data }] : [];
      }),
  };
}
