/*
 * Shows the form for one trigger and passes each edit on to an editing object, whose store holds
 * the form, the errors, the saving state and the models. The inputs keep no state of their own: a
 * change goes to `change`, and the new form comes back through the store. Saving and deleting are
 * left to the editing object, which gets `ask` for putting questions to the user. Such a question
 * appears in a second dialog, and the form counts as covered while it is open. The small
 * components at the end give the controls their labels.
 */
import { type ReactNode, useCallback, useEffect, useMemo } from "react";
import { type Trigger, triggerCaptures } from "../../../../common/triggers/trigger.ts";
import { Button } from "../../../shared/controls/controls.tsx";
import { FormDialog } from "../../../shared/controls/FormDialog.tsx";
import { Trash2 } from "../../../shared/controls/icons.ts";
import { createQuestions, QuestionDialog } from "../../../shared/controls/Question.tsx";
import { usePageApi } from "../../../shared/state/pageApi.ts";
import { useStore } from "../../../shared/state/store.ts";
import styles from "./TriggerEditor.module.css";
import { captureLabels, createTriggerEditing, opensComposerAnyway } from "./triggerEditing.ts";

/**
 * The trigger may be incomplete. Whether the form has an id decides between "Edit trigger" and
 * "New trigger", and whether Delete is offered.
 */
export interface TriggerEditorProps {
  /** What has no id yet becomes a new trigger. */
  trigger: Partial<Trigger>;
  /**
   * Called by Cancel and by the dialog's own close, and also handed to the editing object.
   */
  onClose(): void;
}

/** Creates, changes or deletes one trigger. */
export function TriggerEditor({ trigger, onClose }: TriggerEditorProps) {
  const api = usePageApi();
  // Both are made together because editing holds the `ask` of exactly these questions. They are
  // made anew when `api`, `trigger` or `onClose` changes identity, so a caller has to pass stable
  // references to keep the same editing while the dialog is open.
  const { editing, questions } = useMemo(() => {
    const questions = createQuestions();
    return { questions, editing: createTriggerEditing({ api, trigger, ask: questions.ask, onClose }) };
  }, [api, trigger, onClose]);
  // `models` need not contain the form's own model. The choice below adds it, and the `Set` drops
  // it again if it is already there, so the select can show the current value.
  const { form, errors, isSaving, models } = useStore(editing.store, (state) => state);
  // Selects a plain boolean, which is all the form needs to know about an open question.
  const isAsking = useStore(questions.store, ({ question }) => question !== null);
  // Calls `onClose` without arguments, so that the click event of Cancel does not reach it.
  const close = useCallback(() => onClose(), [onClose]);
  // `void` drops the promise, because an effect may return nothing but a cleanup function. The
  // models are read again if the editing object is replaced.
  useEffect(() => void editing.readModels(), [editing]);
  // Taken off its object and called alone, so `change` must not rely on `this`. Each input hands
  // it only the field that was edited.
  const { change } = editing;
  // Stricter than `required` on the inputs, which accepts a name of blanks alone. It guards both
  // the button and the submit handler, so a second save cannot start from here while one is
  // running.
  const canSave = !isSaving && form.name.trim() !== "" && form.prompt.trim() !== "";

  return (
    <>
      <FormDialog
        title={form.id ? "Edit trigger" : "New trigger"}
        about="Package a repeated session opener behind one pull."
        closeLabel="Close trigger editor"
        isCovered={isAsking}
        onClose={close}
        onSubmit={() => canSave && void editing.save()}
        buttons={
          <>
            {form.id && (
              <Button className={styles.delete} onClick={() => void editing.delete()}>
                <Trash2 size={14} /> Delete
              </Button>
            )}
            <Button onClick={close}>Cancel</Button>
            <Button kind="primary" type="submit" disabled={!canSave}>
              {isSaving ? "Saving…" : "Save trigger"}
            </Button>
          </>
        }
      >
        {errors.length > 0 && (
          <ul className={styles.errors} role="alert">
            {errors.map((error) => (
              <li key={error}>{error}</li>
            ))}
          </ul>
        )}
        <div className={styles.nameAndIcon}>
          <Field label="Name">
            <input
              data-first
              required
              maxLength={60}
              value={form.name}
              onChange={({ target }) => change({ name: target.value })}
            />
          </Field>
          <Field label="Icon">
            <input
              placeholder="emoji"
              value={form.icon}
              onChange={({ target }) => change({ icon: target.value })}
            />
          </Field>
        </div>
        <Field label="Prompt">
          <textarea
            rows={4}
            required
            placeholder="What should Mivo do? Use {input} for the one-liner."
            value={form.prompt}
            onChange={({ target }) => change({ prompt: target.value })}
          />
        </Field>
        <Box checked={form.autoSend} onChange={(autoSend) => change({ autoSend })}>
          Send prompt automatically when clicked
        </Box>
        <p className={styles.note}>
          Turn this off to open a new session with the prompt pre-filled for review or input.
        </p>
        {opensComposerAnyway(form) && (
          <p className={styles.note} role="status">
            This prompt asks for a one-liner, so pulling it opens the composer pre-filled anyway. Press send
            once the slot is filled.
          </p>
        )}
        <div className={styles.pair}>
          <Choice
            label="Input"
            value={form.input}
            choices={[
              ["none", "None — no extra input"],
              ["optional", "Optional one-liner"],
              ["required", "Required one-liner"],
            ]}
            onChoose={(input) => change({ input })}
          />
          <Choice
            label="Display"
            value={form.display}
            choices={[
              ["full", "Full window"],
              ["mini", "Mini"],
              ["none", "None"],
            ]}
            onChoose={(display) => change({ display })}
          />
        </div>
        <Field label="Working directory">
          <input
            placeholder="~/path"
            value={form.cwd}
            onChange={({ target }) => change({ cwd: target.value })}
          />
        </Field>
        <Field label="Standing context">
          <textarea
            rows={3}
            placeholder="One entry per line"
            value={form.context}
            onChange={({ target }) => change({ context: target.value })}
          />
        </Field>
        <fieldset className={styles.captures}>
          <legend>Live captures</legend>
          {triggerCaptures.map((kind) => (
            <Box
              key={kind}
              checked={form.captures.includes(kind)}
              onChange={(isOn) => {
                // The kind is taken out first in either case, so turning it on can never list it
                // twice. One that is turned on goes to the end, which makes the order that of
                // choosing and not that of the boxes.
                const others = form.captures.filter((one) => one !== kind);
                change({ captures: isOn ? [...others, kind] : others });
              }}
            >
              {captureLabels[kind]}
            </Box>
          ))}
        </fieldset>
        <div className={styles.pair}>
          <Field label="Hotkey">
            <input
              placeholder="Alt+Shift+G"
              value={form.hotkey}
              onChange={({ target }) => change({ hotkey: target.value })}
            />
          </Field>
          <Choice
            label="Model"
            value={form.model}
            choices={[
              ["", "App default"],
              ...[...new Set([...models, form.model])].filter(Boolean).map(modelChoice),
            ]}
            onChoose={(model) => change({ model })}
          />
        </div>
        <Box checked={form.pinned} onChange={(pinned) => change({ pinned })}>
          Show in trigger bar
        </Box>
      </FormDialog>
      <QuestionDialog questions={questions} />
    </>
  );
}

/**
 * The id stays the value that is stored; only the label gets a capital, so "small" is shown as
 * "Small".
 */
const modelChoice = (id: string): [string, string] => [id, id.charAt(0).toUpperCase() + id.slice(1)];

/**
 * The label encloses its control, which ties the two together without an id. It should therefore
 * hold a single control, since a label belongs to only one.
 */
function Field({ label, children }: { label: string; children: ReactNode }) {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the control is the child
    <label className={styles.field}>
      <span>{label}</span>
      {children}
    </label>
  );
}

/**
 * A checkbox with its text behind it. The whole label can be clicked, and the tick follows
 * `checked`, so it moves only when the parent passes the new value back.
 */
function Box({
  checked,
  onChange,
  children,
}: {
  checked: boolean;
  onChange(checked: boolean): void;
  children: ReactNode;
}) {
  return (
    <label className={styles.box}>
      <input type="checkbox" checked={checked} onChange={({ target }) => onChange(target.checked)} />
      {children}
    </label>
  );
}

/**
 * A labelled select over a fixed set of strings. `Value` is inferred from the props, so `onChoose`
 * receives the same narrow type that the form field has.
 */
function Choice<Value extends string>({
  label,
  value,
  choices,
  onChoose,
}: {
  label: string;
  value: Value;
  /**
   * The value also serves as the key of its option, so it must occur only once in the list.
   */
  choices: readonly (readonly [value: Value, label: string])[];
  onChoose(value: Value): void;
}) {
  // The DOM gives back a plain string. The cast to `Value` holds because the select offers only
  // values from `choices`.
  return (
    <Field label={label}>
      <select value={value} onChange={({ target }) => onChoose(target.value as Value)}>
        {choices.map(([choice, text]) => (
          <option key={choice} value={choice}>
            {text}
          </option>
        ))}
      </select>
    </Field>
  );
}
