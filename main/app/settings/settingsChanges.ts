/**
 * The one road of a change to the settings: it is stored, and then does what it calls for. A new service that must
 * follow the settings is a row of `effectRules`, and `settings.changes.on("its row", …)` where the service starts.
 */
import type { Settings, StoredSettings } from "../../../common/settings/settings.ts";
import { captureHotkeyFields, modeHotkeys } from "../../../common/shortcuts/shortcutBindings.ts";
import type { SettingsPatch, SettingsStore } from "../../core/settings/settingsStore.ts";

const shortcutKeys = [
  ...Object.values(captureHotkeyFields),
  ...modeHotkeys.map(({ field }) => field),
  "toolShortcuts",
] as const;

interface EffectRule {
  /** The keys that call for it; none are called for by every change. */
  keys?: readonly (keyof StoredSettings)[];
  /** A key that keeps its value calls for nothing. */
  onlyChanged?: true;
  /** Only for those who ask for it by name. */
  onRequest?: true;
}

/** All that a change can set off, in the order in which it happens. Who has the service answers with `on`. */
const effectRules = {
  retention: { keys: ["sessionRetentionDays"] },
  "activity history": { keys: ["activityHistoryEnabled", "activityHistoryApps"] },
  telemetry: { onRequest: true },
  "model client": {},
  voice: { keys: ["voiceEnabled", "deepgramApiKey"], onlyChanged: true },
  "remote devices": { keys: ["baseUrl"] },
  shortcuts: { keys: shortcutKeys, onlyChanged: true },
  suggestions: { keys: ["speculation"] },
  "ambient window": { keys: ["ambientOverlay"] },
  tools: { keys: ["frontier", "frontierModelByHarness", "frontierEffort", "userTools"] },
  connectors: { keys: ["connectorConfig"] },
  feeds: { keys: ["feedUpdates"] },
  notice: {},
  hooks: { keys: ["showHooksInHistory", "hookDeletionDisposition"] },
  "agent server": { keys: ["mcpServer"] },
  "personal agent": { keys: ["personalAgentEnabled"] },
} as const satisfies Record<string, EffectRule>;

export type SettingsEffect = keyof typeof effectRules;

export interface SettingsChange {
  patch: SettingsPatch;
  before: Settings;
  after: Settings;
  /** What was wrong with the tools that the user wrote. */
  userToolErrors?: string[];
}

export interface SettingsChanges {
  /** Names what happens besides storing; left out, it is all that the patch's keys call for. Fails when it can't be stored. */
  change(
    patch: SettingsPatch,
    effects?: readonly SettingsEffect[],
    details?: Pick<SettingsChange, "userToolErrors">,
  ): Promise<SettingsChange>;
  /**
   * Answers for an effect. A promise that it gives is waited for by whoever made the change, so one that takes long
   * is better not given. Afterwards other changes may have come: what holds then is in the store.
   */
  on(effect: SettingsEffect, run: (change: SettingsChange) => unknown): void;
  /** Runs the effects for settings that have changed since `before` unsaved, as when secrets were unlocked. */
  follow(before: Settings, effects: readonly SettingsEffect[]): Promise<void>;
}

export function createSettingsChanges(
  store: SettingsStore,
  onFailure: (effect: SettingsEffect, error: unknown) => void,
): SettingsChanges {
  const runs = new Map<SettingsEffect, ((change: SettingsChange) => unknown)[]>();

  /** The settings are stored: one service that fails must not keep the others from their part. */
  async function attempt(effect: SettingsEffect, run: () => unknown): Promise<void> {
    try {
      await run();
    } catch (error) {
      onFailure(effect, error);
    }
  }

  async function runEffects(change: SettingsChange, effects?: readonly SettingsEffect[]): Promise<void> {
    const called = (Object.keys(effectRules) as SettingsEffect[]).filter((effect) =>
      effects ? effects.includes(effect) : isCalledFor(effectRules[effect], change),
    );
    // All begin at once, in order: were one waited for, the next change could overtake the others of this one.
    await Promise.all(
      called.flatMap((effect) => (runs.get(effect) ?? []).map((run) => attempt(effect, () => run(change)))),
    );
  }

  /** Changes whose secrets can't be sealed yet. What a later one says about the same keys holds. */
  const waiting = new Set<SettingsPatch>();

  return {
    async change(given, effects, details = {}) {
      const patch = { ...given };
      for (const earlier of waiting) {
        for (const key of Object.keys(patch) as (keyof SettingsPatch)[]) delete earlier[key];
      }
      const ready = store.beforeSave(patch);
      if (ready) {
        waiting.add(patch);
        await ready;
        waiting.delete(patch);
      }
      const before = store.load();
      const change = { patch, before, after: store.save(patch), ...details };
      await runEffects(change, effects);
      return change;
    },
    follow: (before, effects) => runEffects({ patch: {}, before, after: store.load() }, effects),
    on: (effect, run) => void runs.set(effect, [...(runs.get(effect) ?? []), run]),
  };
}

function isCalledFor({ keys, onlyChanged, onRequest }: EffectRule, change: SettingsChange): boolean {
  if (onRequest) return false;
  if (!keys) return true;
  const { patch, before, after } = change;
  return keys.some((key) => key in patch && (!onlyChanged || before[key] !== after[key]));
}
