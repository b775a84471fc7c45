/** The triggers of all settings scopes, of which only the user's own are changed here. */
import { isRecord } from "../../../common/records.ts";
import { triggerHotkeyConflict } from "../../../common/shortcuts/shortcutBindings.ts";
import type { Trigger, TriggerDeletion, TriggerSave } from "../../../common/triggers/trigger.ts";
import {
  excludeManagedEntries,
  isTriggerId,
  type ManagedTrigger,
  parseTriggers,
  readEntries,
  saveTrigger,
} from "../../automation/triggers/triggerDefinitions.ts";
import type { SettingsArea } from "../settings/startSettings.ts";

export interface TriggerStore {
  currentTriggers(): Trigger[];
  save(definition: unknown): Promise<TriggerSave>;
  delete(id: string): Promise<TriggerDeletion>;
}

export interface TriggerStoreOptions {
  settings: Pick<SettingsArea, "store" | "changes" | "tryToSave">;
  /** Chords that no trigger may take. */
  reserved(): string[];
  platform: string;
  onChange(triggers: Trigger[]): void;
}

/**
 * Saving and deleting both work on the merged list of all scopes, and `storeUserTriggers` takes
 * the other scopes' entries out again before anything is written.
 */
export function createTriggerStore(options: TriggerStoreOptions): TriggerStore {
  const { store, changes, tryToSave } = options.settings;
  /** Parsing is done once for each state of the settings, which are the same record until they change. */
  let known: { from: unknown; triggers: Trigger[] } | null = null;

  function currentTriggers(): Trigger[] {
    const { triggers: from } = store.load();
    if (known?.from === from) return known.triggers;
    const own = userScopeTriggers();
    if (own.some((entry) => isRecord(entry) && !isTriggerId(entry.id))) {
      // From now on each has the id by which shortcuts and chats know it.
      tryToSave({ triggers: parseTriggers(own).triggers });
    }
    // Loaded again, because saving the ids may have replaced the settings; the cache must belong
    // to the list that was really parsed.
    const current = store.load().triggers;
    // Where another scope gives no id, the place in the list makes one that stays the same.
    known = { from: current, triggers: parseTriggers(current, { now: 0 }).triggers };
    return known.triggers;
  }

  function userScopeTriggers(): unknown[] {
    // A missing user scope, or a value that isn't a list, counts as no triggers.
    const [user] = store.sources().sources.filter(({ name }) => name === "user");
    return Array.isArray(user?.values.triggers) ? user.values.triggers : [];
  }

  // Entries are parsed one at a time, so a bad one drops out alone and the raw entry is at hand to
  // show whether it had an id. If not, the id made by parsing is taken off and the entry is
  // marked, so that it isn't mistaken for one that the scope gave.
  function managedTriggers(): ManagedTrigger[] {
    return store
      .sources()
      .sources.filter(({ name }) => name !== "user")
      .flatMap(({ values }) =>
        readEntries(values.triggers).entries.flatMap((entry): ManagedTrigger[] => {
          const [trigger] = parseTriggers([entry]).triggers;
          if (!trigger) return [];
          if (isRecord(entry) && isTriggerId(entry.id)) return [trigger];
          const { id: _, ...content } = trigger;
          return [{ ...content, __managedIdless: true }];
        }),
      );
  }

  async function storeUserTriggers(triggers: readonly Trigger[]): Promise<Trigger[]> {
    // Without the exclusion, triggers of other scopes would be copied into the user's own
    // settings.
    await changes.change({ triggers: excludeManagedEntries(triggers, managedTriggers()) }, ["shortcuts"]);
    // Read back after the change, so listeners and callers get what the settings now hold and not
    // what was asked for.
    const kept = currentTriggers();
    options.onChange(kept);
    return kept;
  }

  /** What another scope provides stays as it is there. */
  function isManaged(trigger: Trigger | undefined): boolean {
    // Uses the same exclusion as storing does, on a list of one: what would be left out there is
    // managed.
    return trigger !== undefined && excludeManagedEntries([trigger], managedTriggers()).length === 0;
  }

  // Refusals carry the present list too, so the caller can show what still holds.
  const refuse = (...errors: string[]) => ({ ok: false, errors, triggers: currentTriggers() }) as const;

  return {
    currentTriggers,
    // Nothing is written until both the scope and the hotkey have been checked. Errors that come
    // with a usable trigger don't stop the save; they are returned beside `ok: true`.
    async save(definition) {
      const current = currentTriggers();
      const { saved, errors, triggers } = saveTrigger(current, definition);
      if (!saved) return refuse(...errors);
      // Tests the trigger as it was before the edit, since the edited one may no longer match what
      // its scope provides. A new trigger isn't found and passes.
      if (isManaged(current.find(({ id }) => id === saved.id))) return refuse(managedText(saved));
      const rules = { reserved: options.reserved(), platform: options.platform };
      const conflict = triggerHotkeyConflict(saved, triggers, rules);
      if (conflict) {
        return refuse(...errors, `Hotkey ${JSON.stringify(conflict.hotkey)}: ${conflict.reason}`);
      }
      const kept = await storeUserTriggers(triggers);
      return { ok: true, saved, triggers: kept, ...(errors.length > 0 && { errors }) };
    },
    async delete(id) {
      const current = currentTriggers();
      const trigger = current.find((one) => one.id === id);
      if (trigger && isManaged(trigger)) return refuse(managedText(trigger));
      // Filters by identity, so only the entry found goes. An unknown id removes nothing, yet the
      // list is stored and the answer is `ok: true`.
      return { ok: true, triggers: await storeUserTriggers(current.filter((one) => one !== trigger)) };
    },
  };
}

function managedText({ name }: Trigger): string {
  return `“${name}” comes from your project's or organisation's settings and can only be changed there.`;
}
