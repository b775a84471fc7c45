/** Makes or changes a hook, in four steps. */
import type { ReactNode } from "react";
import { type HookSourceKind, hookSourceKinds } from "../../../../common/hooks/hookSource.ts";
import { joinLabel } from "../../../../common/text/labels.ts";
import { Button } from "../../../shared/controls/controls.tsx";
import { useStore } from "../../../shared/state/store.ts";
import { SectionHeading, Warning } from "../tools/cards/pieces.tsx";
import { SharingBox } from "./HookApprovals.tsx";
import forms from "./HookForms.module.css";
import { ErrorLine } from "./HookPieces.tsx";
import styles from "./Hooks.module.css";
import { formDetail, type HookForm, hookSteps, isStepComplete, lastStep } from "./model/hookForm.ts";
import type { HooksPanel } from "./model/hooksPanel.ts";

/**
 * Draws one step at a time from the form in the panel's store. Whether the hook is new changes
 * only the words here; saving goes through the same panel method either way. In the list of steps,
 * data-place tells done, current and coming apart: at step 2 the four items get -1, -1, 0 and 1.
 */
export function HookEditor({ panel, isNew }: { panel: HooksPanel; isNew: boolean }) {
  const { form, step, busy, error } = useStore(panel.store, (state) => ({
    form: state.form,
    step: state.step,
    busy: state.busy,
    error: state.error,
  }));
  const isBusy = busy !== "";
  const isLast = step === lastStep;
  // Both the Next button and the submit handler rest on this. The review step has no field of its
  // own to fill in, so there only a running action holds the user back.
  const canGoOn = !isBusy && isStepComplete(form, step);
  // With four steps counted from 0, steps 0 to 2 move on by one and step 3 saves.
  const goOn = () => (isLast ? void panel.save() : panel.goToStep(step + 1));
  const saveText = isNew ? "Enable hook" : "Save changes";
  return (
    <form
      className={styles.page}
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew, losing
        // what was filled in.
        event.preventDefault();
        // Enter in a text field can submit the form just as the button does, so the condition is
        // tested here as well and an incomplete step can't be passed.
        if (canGoOn) goOn();
      }}
    >
      <SectionHeading
        title={isNew ? "Create a hook" : "Edit hook"}
        sub="An event starts a normal Mivo session on this device."
      >
        <Button onClick={panel.leaveEditor}>Cancel</Button>
      </SectionHeading>
      <ol className={forms.steps} aria-label="Hook setup progress">
        {hookSteps.map((name, place) => (
          <li
            key={name}
            data-place={Math.sign(place - step)}
            aria-current={place === step ? "step" : undefined}
          >
            {place + 1}. {name}
          </li>
        ))}
      </ol>
      {step === 0 && <EventStep form={form} onChange={panel.changeForm} />}
      {step === 1 && <DetailsStep form={form} onChange={panel.changeForm} />}
      {step === 2 && <InstructionStep form={form} onChange={panel.changeForm} />}
      {isLast && <ReviewStep panel={panel} form={form} disabled={isBusy} />}
      <ErrorLine error={error} />
      <footer className={forms.foot}>
        <Button disabled={step === 0 || isBusy} onClick={() => panel.goToStep(step - 1)}>
          Back
        </Button>
        <Button kind="primary" type="submit" disabled={!canGoOn}>
          {isLast ? (busy === "save" ? "Saving…" : saveText) : "Next"}
        </Button>
      </footer>
    </form>
  );
}

/**
 * What the first three steps share. They keep no state: a typed letter goes out through onChange
 * and comes back in the form.
 */
interface StepProps {
  form: HookForm;
  /**
   * Takes only the fields that changed, such as the name alone; the others are not mentioned and
   * so must be kept by the receiver.
   */
  onChange(patch: Partial<HookForm>): void;
}

/**
 * The texts for one kind of source: a line for its card in the first step, and the words around
 * its input in the second.
 */
interface SourceWords {
  /** What it does, on its card. */
  note: string;
  /**
   * The label and the note go to the frame around the input. Whatever else stands here is spread
   * onto the input itself, so a new key must be a valid input property.
   */
  field: { label: string; note: string; placeholder: string; className?: string };
}

/**
 * Keyed by every kind of source, so a kind added to the shared type won't compile until it has its
 * words here.
 */
const sourceWords: Record<HookSourceKind, SourceWords> = {
  schedule: {
    note: "Run on a time-based event.",
    field: {
      label: "Schedule",
      note: 'Supports "every 15 minutes", "every monday at 9am", "every day at 07:30", and "weekdays at 9am" — times use this device\'s local time. Missed schedules are skipped rather than replayed in a burst.',
      placeholder: "every 15 minutes",
    },
  },
  "file-created": {
    note: "Run when a file appears in a folder.",
    field: {
      label: "Folder",
      note: "Mivo watches this folder while the desktop background process is running.",
      placeholder: "/Users/me/Downloads",
      className: forms.mono,
    },
  },
};

/**
 * One card per known kind, in the order of hookSourceKinds, then the ones that can't be chosen,
 * marked by null in place of a kind. Titles serve as React keys and must differ. The cast is
 * needed because Object.keys gives plain strings.
 */
const eventCards = [
  ...(Object.keys(hookSourceKinds) as HookSourceKind[]).map(
    (kind) => [kind, hookSourceKinds[kind].label, sourceWords[kind].note] as const,
  ),
  [null, "Generic webhook", "Remote setup is not available in local proof."],
  [null, "GitHub", "GitHub App setup is coming after local proof."],
] as const;

/**
 * Choosing a card changes only the kind. The folder and the schedule have separate fields in the
 * form, so what was typed for one kind is still there after switching to the other and back. A
 * card without a kind is disabled, and its handler does nothing.
 */
function EventStep({ form, onChange }: StepProps) {
  return (
    <>
      <Field label="Name" note="Use a name you will recognise in history.">
        <input
          // biome-ignore lint/a11y/noAutofocus: the first thing to fill in on a page that was just asked for
          autoFocus
          maxLength={120}
          placeholder="PR merged cleanup"
          value={form.name}
          onChange={({ target }) => onChange({ name: target.value })}
        />
      </Field>
      <fieldset className={forms.cards} aria-label="Event">
        {eventCards.map(([kind, title, note]) => (
          <label key={title} data-chosen={kind === form.sourceKind} data-off={!kind}>
            <input
              type="radio"
              name="event"
              disabled={!kind}
              checked={kind === form.sourceKind}
              onChange={() => kind && onChange({ sourceKind: kind })}
            />
            <span>
              {title}
              <small>{note}</small>
            </span>
          </label>
        ))}
      </fieldset>
    </>
  );
}

/**
 * One input serves every kind: hookSourceKinds names the form field it edits, and sourceWords
 * gives the texts. For "file-created" that is the path, for "schedule" the schedule.
 */
function DetailsStep({ form, onChange }: StepProps) {
  const { label, field } = hookSourceKinds[form.sourceKind];
  // The label is renamed because the kind has a label too, which heads the step. The rest is the
  // placeholder and, for a folder, the class name.
  const { label: fieldLabel, note, ...input } = sourceWords[form.sourceKind].field;
  return (
    <>
      <SectionHeading title={label} sub="Set the local event boundary before Mivo starts listening." />
      <Field label={fieldLabel} note={note}>
        <input
          {...input}
          value={form[field]}
          onChange={({ target }) => onChange({ [field]: target.value })}
        />
      </Field>
      <p className={forms.remark}>
        This device will receive and run the hook. Other desktops and Android are not targets in v1.
      </p>
    </>
  );
}

/**
 * Below the instruction stands a sample of the event that will come with it, drawn from the
 * choices made in the steps before.
 */
function InstructionStep({ form, onChange }: StepProps) {
  // Only the type and the source follow the form; an untouched new form gives "every 15 minutes"
  // as the source. The data is a fixed text, as no event has happened yet.
  const sample = {
    type: hookSourceKinds[form.sourceKind].eventType,
    source: formDetail(form),
    data: "bounded event fields appear here",
  };
  return (
    <>
      <Field
        label="Instruction"
        note="This is the saved prompt. Event fields are supplied as untrusted context."
      >
        <textarea
          rows={8}
          maxLength={8000}
          placeholder="Review the new file and summarise anything that needs my attention."
          value={form.instruction}
          onChange={({ target }) => onChange({ instruction: target.value })}
        />
      </Field>
      <figure className={forms.sample}>
        <figcaption>Sample event</figcaption>
        <pre>{JSON.stringify(sample, null, 2)}</pre>
      </figure>
    </>
  );
}

/**
 * Shows the name and the detail trimmed, just as hookInputOf will send them. The detail is marked
 * as theirs, so joinLabel sets it in quotes, apart from the app's own word for the event. This
 * step takes the panel instead of onChange, because the sharing box works with the panel, where
 * sharing approvals is first put to the user as a question.
 */
function ReviewStep({ panel, form, disabled }: { panel: HooksPanel; form: HookForm; disabled: boolean }) {
  const { label } = hookSourceKinds[form.sourceKind];
  return (
    <>
      <SectionHeading title="Review before enabling" />
      <dl className={forms.review}>
        <dt>Hook</dt>
        <dd dir="auto">{form.name.trim()}</dd>
        <dt>Event</dt>
        <dd>{joinLabel([{ mivo: label }, { theirs: formDetail(form) }], " ")}</dd>
        <dt>Executor</dt>
        <dd>This device</dd>
      </dl>
      <Warning>
        Read-only tools may run automatically. Other non-dangerous tools still ask in this hook unless you
        approve a hook-specific rule. Dangerous tools always ask.
      </Warning>
      <SharingBox
        panel={panel}
        checked={form.shareGlobalApprovals}
        disabled={disabled}
        note="Use current attended-session approvals for this hook after an explicit confirmation."
      />
    </>
  );
}

/**
 * The label wraps the control, which ties the two together without an id, so a click on the words
 * focuses the input. The note stays outside the label and so isn't read out as part of the
 * control's name.
 */
function Field({ label, note, children }: { label: string; note: string; children: ReactNode }) {
  return (
    <div className={forms.field}>
      {/* biome-ignore lint/a11y/noLabelWithoutControl: the control is the child */}
      <label>
        <span>{label}</span>
        {children}
      </label>
      <small>{note}</small>
    </div>
  );
}
