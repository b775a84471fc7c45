/** The coding-agent programs that work can be handed to, and the models each may be asked to use. */
import { isRecord, oneOf, type UnknownRecord } from "../../../common/records.ts";
import { settingsStoreDefaults } from "../../../common/settings/settingDefaults.ts";
import type { DelegationModel, FrontierEffort, FrontierModel } from "../../../common/settings/settings.ts";

/**
 * Describes one program; its id is not repeated here, as it is the key in `frontierHarnesses`.
 */
export interface FrontierHarness {
  label: string;
  /** The program that is run. */
  bin: string;
  /** Where older versions stored the chosen model. */
  legacyModelKey: string;
}

/**
 * `satisfies` checks each entry but keeps the exact keys, from which the type of the ids is
 * derived.
 */
export const frontierHarnesses = {
  claude: { label: "Claude Code", bin: "claude", legacyModelKey: "frontierClaudeModel" },
  codex: { label: "Codex CLI", bin: "codex", legacyModelKey: "frontierCodexModel" },
} as const satisfies Record<string, FrontierHarness>;

/**
 * A new key above widens this type, and the compiler then asks for its models, its default and its
 * place in `normalizeHarnessModels`.
 */
export type FrontierHarnessId = keyof typeof frontierHarnesses;

/**
 * Follows the order in which the harnesses are written above. The cast is needed because
 * `Object.keys` is typed as plain strings.
 */
export const frontierHarnessIds = Object.keys(frontierHarnesses) as FrontierHarnessId[];

/** Newest generation first, and within one the strongest first. */
export const frontierModelCatalog: Record<FrontierHarnessId, readonly FrontierModel[]> = {
  claude: [
    { id: "claude-fable-5", label: "Fable 5", generation: 5, power: 40 },
    { id: "claude-opus-5", label: "Opus 5", generation: 5, power: 30 },
    { id: "claude-sonnet-5", label: "Sonnet 5", generation: 5, power: 20 },
    { id: "claude-opus-4-8", label: "Opus 4.8", generation: 4.8, power: 30 },
    { id: "claude-haiku-4-5-20251001", label: "Haiku 4.5", generation: 4.5, power: 10 },
  ],
  codex: [
    { id: "gpt-5.6-codex", label: "GPT-5.6 Codex", generation: 5.6, power: 30 },
    { id: "gpt-5.6", label: "GPT-5.6", generation: 5.6, power: 20 },
    { id: "gpt-5.6-sol", label: "GPT-5.6 Sol", generation: 5.6, power: 13 },
    { id: "gpt-5.6-terra", label: "GPT-5.6 Terra", generation: 5.6, power: 12 },
    { id: "gpt-5.6-luna", label: "GPT-5.6 Luna", generation: 5.6, power: 11 },
    { id: "gpt-5.1-codex", label: "GPT-5.1 Codex", generation: 5.1, power: 30 },
    { id: "gpt-5-codex", label: "GPT-5 Codex", generation: 5, power: 30 },
  ],
};

/**
 * The same object as in the store's defaults, not a copy, so it must not be changed.
 * `modelForHarness` returns these values without looking them up in the catalog.
 */
export const defaultHarnessModels: Record<FrontierHarnessId, string> =
  settingsStoreDefaults.frontierModelByHarness;

export const frontierEfforts: readonly FrontierEffort[] = ["low", "medium", "high"];

/**
 * Limits how many stored entries are read, not how many are kept.
 */
const maxDelegationModels = 64;

/**
 * The own-property check refuses inherited names such as "toString", which a plain `in` would let
 * through.
 */
export function isFrontierHarness(value: unknown): value is FrontierHarnessId {
  return typeof value === "string" && Object.hasOwn(frontierHarnesses, value);
}

/**
 * A model counts only for the harness that lists it: an id from the other list is refused, and so
 * is anything that isn't a string.
 */
export function isCatalogModel(harness: unknown, model: unknown): boolean {
  return isFrontierHarness(harness) && frontierModelCatalog[harness].some(({ id }) => id === model);
}

export function normalizeFrontierEffort(value: unknown): FrontierEffort {
  return oneOf(value, frontierEfforts, "medium");
}

/** The chosen model when the harness has it, else its default; empty for an unknown harness. */
export function modelForHarness(harness: unknown, chosen: UnknownRecord): string {
  if (!isFrontierHarness(harness)) return "";
  // A missing choice becomes an empty string, which is in no catalog, and so leads to the default.
  const model = Object.hasOwn(chosen, harness) ? chosen[harness] : "";
  return isCatalogModel(harness, model) ? (model as string) : defaultHarnessModels[harness];
}

/**
 * Each harness gets a model whatever was stored: with no usable object both get their defaults,
 * and unknown keys are dropped.
 */
export function normalizeHarnessModels(value: unknown): Record<FrontierHarnessId, string> {
  const chosen = isRecord(value) ? value : {};
  return { claude: modelForHarness("claude", chosen), codex: modelForHarness("codex", chosen) };
}

/**
 * Keeps the stored order. Entries that name no known harness and model are dropped rather than
 * replaced by a default, so the list may end up empty.
 */
export function normalizeDelegationModels(value: unknown): DelegationModel[] {
  const kept = new Map<string, DelegationModel>();
  // The cut comes before the checks, so invalid and repeated entries use up places: with 64
  // invalid ones in front, a valid 65th is never seen.
  for (const entry of Array.isArray(value) ? value.slice(0, maxDelegationModels) : []) {
    if (!isRecord(entry) || !isCatalogModel(entry.harness, entry.model)) continue;
    const { harness, model } = entry as { harness: string; model: string };
    const key = `${harness}/${model}`;
    // The effort isn't part of the key. If a model is listed first with "high" and again with
    // "low", the first entry stays with "high".
    if (!kept.has(key)) kept.set(key, { harness, model, effort: normalizeFrontierEffort(entry.effort) });
  }
  return [...kept.values()];
}
