/** The form in which the user tells the makers something, with the files and the context that go along. */
import {
  type AttachmentType,
  attachmentType,
  type FeedbackCategory,
  type FeedbackContext,
  type FeedbackForm,
  type FeedbackFormPrefill,
  type FeedbackUpload,
  fitsAttachment,
  maxAttachments,
  reportPictures,
} from "../../../../common/feedback.ts";
import type { PageApi } from "../../../../common/pages/channels/pageChannels.ts";
import { readAsDataUrl } from "../../../shared/controls/transferredFiles.ts";
import { createStore, type Store } from "../../../shared/state/store.ts";

/** What may go along besides the user's own words; each is ticked on its own. */
export type FeedbackPart = "message" | "device" | "mivoShot" | "trail" | "frontApp" | "screenshot";

export interface AttachedFile extends FeedbackUpload {
  size: number;
  /** A data URL, for pictures only. */
  preview: string;
}

export interface OpenFeedbackForm {
  /** What the program has gathered. */
  feedbackContext: FeedbackFormPrefill;
  category: FeedbackCategory | null;
  description: string;
  ticked: Record<FeedbackPart, boolean>;
  files: readonly AttachedFile[];
  fileError: string;
  isSending: boolean;
  sendError: string;
}

export interface FeedbackState {
  form: OpenFeedbackForm | null;
  /** Told after the form has closed. */
  feedbackToast: string;
}

export interface Feedback {
  store: Store<FeedbackState>;
  /** Asks the main process for the form. */
  ask(context?: FeedbackContext): void;
  change(patch: Partial<Pick<OpenFeedbackForm, "category" | "description">>): void;
  tick(part: FeedbackPart, on: boolean): void;
  attach(files: readonly File[]): Promise<void>;
  detach(id: string): void;
  send(): Promise<void>;
  close(): void;
  dismissToast(): void;
  follow(): () => void;
}

const limitText = `limit is ${maxAttachments} attachments`;
const pieceBytes = 1_048_576;

export function createFeedback(api: PageApi): Feedback {
  const store = createStore<FeedbackState>({ form: null, feedbackToast: "" });
  /** Reads files for the form; null when none are being read. */
  let intake: Promise<void> | null = null;

  function patch(change: Partial<OpenFeedbackForm>): void {
    store.set(({ form }) => ({ form: form && { ...form, ...change } }));
  }

  function open(context: FeedbackFormPrefill): void {
    const { form } = store.get();
    store.set({ feedbackToast: "" });
    if (!form) store.set({ form: emptyForm(context) });
    // What the user has written stays, and what they said elsewhere comes to it.
    else if (context.description) {
      patch({ description: [form.description.trim(), context.description].filter(Boolean).join("\n\n") });
    }
  }

  function close(): void {
    store.set({ form: null });
    void api.dropFeedbackFiles().catch(() => {});
  }

  /** Stops when the form is closed, so that the next one needn't wait for the rest. */
  async function take(file: File, type: AttachmentType, isOpen: () => boolean): Promise<AttachedFile> {
    const id = crypto.randomUUID();
    const { size } = file;
    try {
      const preview = type.kind === "image" ? await readAsDataUrl(file) : "";
      for (let at = 0; at < size; at += pieceBytes) {
        const data = new Uint8Array(await file.slice(at, at + pieceBytes).arrayBuffer());
        const isWhole = data.length === Math.min(pieceBytes, size - at);
        if (!isOpen() || !isWhole || !(await api.keepFeedbackFile({ id, size, at, data }))) throw new Error();
      }
      const name = file.name || `attachment.${type.extension}`;
      return { id, name, contentType: type.contentType, size, preview };
    } catch {
      void api.dropFeedbackFiles(id).catch(() => {});
      throw new Error("could not be read");
    }
  }

  async function attach(files: readonly File[]): Promise<void> {
    const { form } = store.get();
    if (!form || intake || files.length === 0) return;
    intake = takeAll(form, files).finally(() => {
      intake = null;
    });
    await intake;
  }

  async function takeAll(form: OpenFeedbackForm, files: readonly File[]): Promise<void> {
    const refusals: string[] = [];
    /** Null once the form has been closed, also when another one is open. */
    const current = () => {
      const { form: now } = store.get();
      return now?.feedbackContext === form.feedbackContext ? now : null;
    };
    for (const file of files) {
      const now = current();
      if (!now) break;
      const type = attachmentType(file.type);
      const problem = roomIn(now) === 0 ? limitText : fileProblem(file, type);
      try {
        if (problem || !type) throw new Error(problem);
        const taken = await take(file, type, () => current() !== null);
        const open = current();
        // The user was quicker: the form is closed, or a picture has the last place.
        if (!open || roomIn(open) === 0) {
          void api.dropFeedbackFiles(taken.id).catch(() => {});
          throw new Error(limitText);
        }
        patch({ files: [...open.files, taken] });
      } catch (error) {
        refusals.push(`${file.name || "A file"} (${(error as Error).message})`);
      }
    }
    if (current()) patch({ fileError: refusalText(refusals) });
  }

  async function send(): Promise<void> {
    const { form } = store.get();
    if (!form?.description.trim() || form.isSending) return;
    patch({ isSending: true, sendError: "" });
    let whole = form;
    if (intake) {
      // A long recording takes a minute to read, and is meant to go along.
      await intake;
      const now = store.get().form;
      // Closing the form before the report was sent takes the report back: its files are gone, too.
      if (now?.feedbackContext !== form.feedbackContext) return;
      // Whether the report goes without a file is the user's to say.
      if (now.fileError) return patch({ isSending: false });
      whole = now;
    }
    const { ok, message } = await api.submitFeedback(reportOf(whole)).catch(() => ({
      ok: false,
      message: "Couldn't send your feedback. Please try again.",
    }));
    // It was closed meanwhile, and another one may be open.
    if (store.get().form?.feedbackContext !== form.feedbackContext)
      return store.set({ feedbackToast: message });
    if (!ok) return patch({ isSending: false, sendError: message });
    close();
    store.set({ feedbackToast: message });
  }

  return {
    store,
    ask(context = {}) {
      store.set({ feedbackToast: "" });
      void api.openFeedback(context).catch(() => {});
    },
    change: patch,
    tick(part, on) {
      const { form } = store.get();
      if (!form) return;
      const picture = part === "mivoShot" || part === "screenshot" ? reportPictures[part] : null;
      if (on && picture && roomIn(form) === 0) {
        return patch({ fileError: refusalText([`${picture} (${limitText})`]) });
      }
      patch({ ticked: { ...form.ticked, [part]: on }, ...(picture && { fileError: "" }) });
    },
    attach,
    detach(id) {
      store.set(({ form }) => ({
        form: form && { ...form, files: form.files.filter((file) => file.id !== id), fileError: "" },
      }));
      void api.dropFeedbackFiles(id).catch(() => {});
    },
    send,
    close,
    dismissToast: () => store.set({ feedbackToast: "" }),
    follow: () => api.onShowFeedback(open),
  };
}

function emptyForm(feedbackContext: FeedbackFormPrefill): OpenFeedbackForm {
  const { category = null, description, message, mivoShot, attachMivoShot, session } = feedbackContext;
  return {
    feedbackContext,
    category,
    description,
    ticked: {
      message: message !== undefined,
      device: true,
      mivoShot: mivoShot !== "" && attachMivoShot !== false,
      trail: session.trail.length > 0,
      // These come from other programs.
      frontApp: false,
      screenshot: false,
    },
    files: [],
    fileError: "",
    isSending: false,
    sendError: "",
  };
}

/** How many files can still be attached; the ticked pictures count as well. */
export function roomIn({ ticked, files }: OpenFeedbackForm): number {
  return Math.max(0, maxAttachments - Number(ticked.mivoShot) - Number(ticked.screenshot) - files.length);
}

/** Only what is ticked. */
function reportOf({ feedbackContext, category, description, ticked, files }: OpenFeedbackForm): FeedbackForm {
  const { appVersion, platform, arch, frontApp, windowTitle, screenshot, mivoShot, message, session } =
    feedbackContext;
  return {
    category: category ?? "other",
    description: description.trim(),
    diagnostics: {
      ...(ticked.device && { appVersion, platform, arch }),
      ...(ticked.frontApp && { frontApp, windowTitle }),
      ...(ticked.screenshot && { screenshot }),
      ...(ticked.mivoShot && { mivoShot }),
    },
    ...(ticked.message && message && { message }),
    ...(ticked.trail && { session }),
    ...(files.length > 0 && {
      uploads: files.map(({ id, name, contentType }) => ({ id, name, contentType })),
    }),
  };
}

function fileProblem({ type: given, size }: File, type: AttachmentType | null): string {
  if (!type) return `${given || "unknown type"} is not accepted`;
  if (fitsAttachment(type.kind, size)) return "";
  return type.kind === "image"
    ? "That image is empty or too large. Images must be 12 MiB or smaller."
    : "That file is too large.";
}

function refusalText(refusals: readonly string[]): string {
  return refusals.length > 0 ? `Not attached: ${refusals.join(", ")}.` : "";
}
