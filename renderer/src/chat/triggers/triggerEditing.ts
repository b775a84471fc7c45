/** One trigger as it is edited: its form, what is saved of it, and what the main process says to that. */
import type { PageApi } from "../../../../common/pages/channels/pageChannels.ts";
import { type Trigger, triggerActionPlan } from "../../../../common/triggers/trigger.ts";
import { createStore, type Store } from "../../../shared/state/store.ts";

export interface TriggerForm extends Omit<Trigger, "id" | "context" | "model"> {
  /** A new trigger has none. */
  id?: string;
  /** One entry a line. */
  context: string;
  /** Empty for the app's default. */
  model: string;
}

export const captureLabels: Record<Trigger["captures"][number], string> = {
  screenshot: "the screen",
  activeApp: "the active app",
  clipboard: "the clipboard",
};

export interface TriggerEditingState {
  form: TriggerForm;
  errors: readonly string[];
  isSaving: boolean;
  /** Those that can be chosen. */
  models: readonly string[];
}

export interface TriggerEditing {
  store: Store<TriggerEditingState>;
  change(patch: Partial<TriggerForm>): void;
  save(): Promise<void>;
  delete(): Promise<void>;
  readModels(): Promise<void>;
}

export interface TriggerEditingOptions {
  api: PageApi;
  trigger: Partial<Trigger>;
  ask(question: string): Promise<boolean>;
  onClose(): void;
}

export function createTriggerEditing({ api, trigger, ask, onClose }: TriggerEditingOptions): TriggerEditing {
  const store = createStore<TriggerEditingState>({
    form: formOf(trigger),
    errors: [],
    isSaving: false,
    models: [],
  });
  const change = (patch: Partial<TriggerForm>) => store.set(({ form }) => ({ form: { ...form, ...patch } }));

  return {
    store,
    change,
    async save() {
      store.set({ isSaving: true, errors: [] });
      try {
        const answer = await api.saveTrigger(definitionOf(store.get().form));
        const { errors = [] } = answer;
        if (!answer.ok)
          return store.set({ errors: errors.length > 0 ? errors : ["Trigger could not be saved."] });
        if (errors.length === 0) return onClose();
        // What was left out is told; saving once more changes the same trigger.
        change({ id: answer.saved.id });
        store.set({ errors });
      } catch {
        store.set({ errors: ["Mivo could not save this trigger. Try again."] });
      } finally {
        store.set({ isSaving: false });
      }
    },
    async delete() {
      const { id, name } = store.get().form;
      if (!id || !(await ask(`Delete “${name}”?`))) return;
      try {
        const answer = await api.deleteTrigger(id);
        if (answer.ok) onClose();
        else store.set({ errors: answer.errors });
      } catch {
        store.set({ errors: ["Mivo could not delete this trigger. Try again."] });
      }
    },
    async readModels() {
      const settings = await api.getSettings().catch(() => null);
      if (settings) store.set({ models: [...new Set([settings.model, ...settings.models])].filter(Boolean) });
    },
  };
}

function formOf({ context = [], model, ...given }: Partial<Trigger>): TriggerForm {
  return {
    name: "",
    icon: "",
    prompt: "",
    autoSend: true,
    input: "none",
    cwd: "",
    captures: [],
    display: "full",
    hotkey: "",
    pinned: true,
    ...given,
    context: context.join("\n"),
    model: model ?? "",
  };
}

function definitionOf({ context, model, ...form }: TriggerForm): Partial<Trigger> {
  const lines = context.split("\n").map((line) => line.trim());
  return { ...form, context: lines.filter(Boolean), model: model || null };
}

/** It is to be sent at once, but something is left to fill in. */
export function opensComposerAnyway(form: TriggerForm): boolean {
  return form.autoSend && triggerActionPlan(form).action === "prefill";
}

/** What a trigger does, in a line of a list. */
export function triggerMetaLine({ prompt, captures }: Pick<Trigger, "prompt" | "captures">): string {
  const text = prompt.replace(/\s+/g, " ").trim();
  if (captures.length === 0) return text;
  return `${text} · Captures ${captures.map((kind) => captureLabels[kind]).join(", ")}`;
}
