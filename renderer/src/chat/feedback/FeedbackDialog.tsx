/*
 * Draws the feedback form while the store holds one, and the short message that follows a report.
 * What the user types, ticks or attaches goes to the methods of the Feedback object, which change
 * the store, and the new state comes back through useStore as props. The text, ticks and files
 * therefore live in the store; the components keep just the toast's timer, the file input's ref
 * and whether the activity list is unfolded.
 */
import { type ClipboardEvent, type ReactNode, useEffect, useRef, useState } from "react";
import { attachmentTypeNames, feedbackCategories, isFeedbackCategory } from "../../../../common/feedback.ts";
import { countOf } from "../../../../common/text/text.ts";
import { Button, IconButton, LinkButton } from "../../../shared/controls/controls.tsx";
import { FormDialog } from "../../../shared/controls/FormDialog.tsx";
import { Paperclip, X } from "../../../shared/controls/icons.ts";
import { ScrollBox } from "../../../shared/controls/ScrollBox.tsx";
import { filesFromPaste } from "../../../shared/controls/transferredFiles.ts";
import { useStore } from "../../../shared/state/store.ts";
import styles from "./FeedbackDialog.module.css";
import { type Feedback, type FeedbackPart, type OpenFeedbackForm, roomIn } from "./feedbackForm.ts";

const toastMs = 5000;

/** The form for the makers while it is open, and what came of it. */
export function FeedbackArea({ feedback }: { feedback: Feedback }) {
  const { form, feedbackToast } = useStore(feedback.store, (state) => state);
  return (
    <>
      {form && <FeedbackDialog form={form} feedback={feedback} />}
      <FeedbackToast message={feedbackToast} onDismiss={feedback.dismissToast} />
    </>
  );
}

function FeedbackToast({ message, onDismiss }: { message: string; onDismiss(): void }) {
  // A new message restarts the five seconds, and an empty one sets no timer. onDismiss has to be
  // the same function from one render to the next, or each render would start the wait again;
  // dismissToast is, as createFeedback makes it once.
  useEffect(() => {
    if (!message) return;
    const timer = setTimeout(onDismiss, toastMs);
    return () => clearTimeout(timer);
  }, [message, onDismiss]);
  // The status element stays in the page while it is empty, since screen readers announce text
  // reliably when it is put into a live region that is already there.
  return (
    <div role="status">
      {message && (
        <p className={styles.toast}>
          {message}
          <IconButton label="Dismiss feedback confirmation" onClick={onDismiss}>
            <X size={14} />
          </IconButton>
        </p>
      )}
    </div>
  );
}

/**
 * Mounted only while there is a form, so its parts can read the form's fields without checking for
 * null.
 */
function FeedbackDialog({ form, feedback }: { form: OpenFeedbackForm; feedback: Feedback }) {
  const { category, description, files, fileError, isSending, sendError } = form;
  const chooser = useRef<HTMLInputElement>(null);
  // A file with a preview is shown as a picture, the others by name and size in the list further
  // down. Preview is the empty string for what is no image, so a file stands in exactly one of the
  // two. Sizes there are rounded but never to zero: 300 bytes read as 1 KB.
  const pictures = files.filter(({ preview }) => preview);

  function paste(event: ClipboardEvent) {
    const files = filesFromPaste(event.clipboardData);
    if (files.length === 0) return;
    // Stops the browser's own paste only when there are files; pasted text has taken the return
    // above and lands in the textarea as usual.
    event.preventDefault();
    void feedback.attach(files);
  }

  // The submit button is off while the text is blank or a report is on its way, and feedback.send
  // checks both again, so a submit that doesn't come from the button is held to the same rule.
  // Pressing the chosen category a second time sets it to null, which goes out as "other". Ticked
  // pictures use up room like files do: with eight places and the Mivo window ticked, the seventh
  // file turns the attach button off.
  return (
    <FormDialog
      title="Send feedback"
      about="Help the Morvane team improve Mivo."
      closeLabel="Close feedback"
      onClose={feedback.close}
      onSubmit={() => void feedback.send()}
      buttons={
        <>
          {sendError && (
            <p className={styles.error} role="alert">
              {sendError}
            </p>
          )}
          <Button type="submit" kind="primary" disabled={isSending || !description.trim()}>
            {isSending ? "Sending…" : "Send feedback"}
          </Button>
        </>
      }
    >
      <fieldset className={styles.categories} aria-label="Feedback category">
        {Object.entries(feedbackCategories).map(([value, label]) => (
          <button
            key={value}
            type="button"
            aria-pressed={value === category}
            onClick={() =>
              feedback.change({
                category: value !== category && isFeedbackCategory(value) ? value : null,
              })
            }
          >
            {label}
          </button>
        ))}
      </fieldset>
      {pictures.length > 0 && (
        <ul className={styles.pictures}>
          {pictures.map(({ id, name, preview }, index) => (
            <li key={id}>
              {/* biome-ignore lint/a11y/noRedundantAlt: it says what was attached */}
              <img src={preview} alt={`Attached feedback image ${index + 1}: ${name}`} />
              <IconButton
                label={`Remove attached image ${name}`}
                disabled={isSending}
                onClick={() => feedback.detach(id)}
              >
                <X size={12} />
              </IconButton>
            </li>
          ))}
        </ul>
      )}
      <textarea
        data-first
        className={styles.words}
        aria-label="Feedback details"
        placeholder="Share details (required)"
        dir="auto"
        rows={5}
        maxLength={6000}
        required
        disabled={isSending}
        value={description}
        onChange={({ target }) => feedback.change({ description: target.value })}
        onPaste={paste}
      />
      <ContextBoxes form={form} feedback={feedback} />
      <div className={styles.attach}>
        <Button disabled={isSending || roomIn(form) === 0} onClick={() => chooser.current?.click()}>
          <Paperclip size={14} /> Attach files
        </Button>
        <small>Screenshots, recordings, logs — up to 8 in total.</small>
        <input
          ref={chooser}
          type="file"
          multiple
          hidden
          accept={attachmentTypeNames.join()}
          onChange={({ target }) => {
            // Copied into an array first, because clearing the value below also empties the
            // input's file list.
            const chosen = [...(target.files ?? [])];
            // The same file can be chosen again.
            target.value = "";
            void feedback.attach(chosen);
          }}
        />
      </div>
      {files.length > pictures.length && (
        <ul className={styles.files}>
          {files
            .filter(({ preview }) => !preview)
            .map(({ id, name, size }) => (
              <li key={id}>
                <bdi>{name}</bdi>
                <small>{Math.max(1, Math.round(size / 1024))} KB</small>
                <IconButton label={`Remove ${name}`} disabled={isSending} onClick={() => feedback.detach(id)}>
                  <X size={14} />
                </IconButton>
              </li>
            ))}
        </ul>
      )}
      {fileError && (
        <p className={styles.error} role="alert">
          {fileError}
        </p>
      )}
      <p className={styles.note}>
        Your report goes to the Morvane team, and it carries the context you ticked above — your own words,
        the pictures, the session activity, and any files you attached. Only the details selected above are
        sent. Secrets that Mivo recognizes are redacted from the text; pictures and files are sent as
        captured, so check them above.
      </p>
    </FormDialog>
  );
}

/** What the program has gathered; each part stands here only where there is something of it. */
function ContextBoxes({ form, feedback }: { form: OpenFeedbackForm; feedback: Feedback }) {
  const { message, mivoShot, session, frontApp, windowTitle, screenshot } = form.feedbackContext;
  // Whether the activity is unfolded is a matter of display alone; the whole session goes along
  // when its box is ticked, shown or not.
  const [isTrailShown, setTrailShown] = useState(false);
  // Draws one checkbox with what belongs beneath it. The tick shown is the store's, not the
  // browser's: when feedback.tick refuses a picture for lack of room, the box stays clear and
  // fileError says why.
  const box = (part: FeedbackPart, label: string, more?: ReactNode) => (
    <div>
      <label>
        <input
          type="checkbox"
          checked={form.ticked[part]}
          disabled={form.isSending}
          onChange={({ target }) => feedback.tick(part, target.checked)}
        />
        {label}
      </label>
      {more}
    </div>
  );
  // A part with nothing in it gets no box; device details have no such condition. One box covers
  // both the app and the window title, so either of them is enough to show it. The captured screen
  // is drawn only once it is ticked, while the picture of the Mivo window is shown in either case,
  // as the user may want to see it before deciding.
  return (
    <div className={styles.boxes}>
      {message &&
        box(
          "message",
          `Include this ${message.role} message`,
          <p className={styles.line} dir="auto">
            {message.text}
          </p>,
        )}
      {box("device", "Include app version and device details")}
      {mivoShot &&
        box(
          "mivoShot",
          "Include a picture of the Mivo window",
          <img src={mivoShot} alt="The Mivo window as it looked when you opened this form" />,
        )}
      {session.trail.length > 0 &&
        box(
          "trail",
          "Include this session’s recent activity",
          <>
            <p>
              {countOf(session.trail.length, "event")} — what you asked and which tools ran.{" "}
              <LinkButton aria-expanded={isTrailShown} onClick={() => setTrailShown(!isTrailShown)}>
                {isTrailShown ? "Hide" : "Show"}
              </LinkButton>
            </p>
            {isTrailShown && (
              <ScrollBox as="pre" label="Recent activity">
                {session.trail.join("\n")}
              </ScrollBox>
            )}
          </>,
        )}
      {(frontApp || windowTitle) &&
        box(
          "frontApp",
          "Include active app and window title",
          <p>Off by default because this comes from your screen.</p>,
        )}
      {screenshot &&
        box(
          "screenshot",
          "Include captured screenshot",
          <>
            <p>Off by default.</p>
            {form.ticked.screenshot && <img src={screenshot} alt="The captured screen" />}
          </>,
        )}
    </div>
  );
}
