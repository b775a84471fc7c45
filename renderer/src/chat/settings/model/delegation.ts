/** Which coding agents get delegated work, as the user picks them and as it is stored. */
import type { UnknownRecord } from "../../../../../common/records.ts";
import type { HarnessDetection } from "../../../../../common/settings/harnessDetection.ts";
import type {
  DelegationModel,
  DelegationStrategy,
  FrontierEffort,
} from "../../../../../common/settings/settings.ts";
import type { SettingsSnapshot } from "../../../../../common/settings/settingsSnapshot.ts";

export type ModelCatalog = SettingsSnapshot["frontierModels"];

/** The agents that were looked for; null as long as there is no answer. */
export type Detections = readonly HarnessDetection[] | null;

export type HarnessState = "pending" | "installed" | "missing" | "unknown";

export interface HarnessRow {
  key: string;
  label: string;
  state: HarnessState;
  version: string | null;
  /** Why it isn't known whether the agent is there. */
  error: string;
  models: HarnessModel[];
}

export interface HarnessModel {
  id: string;
  label: string;
  checked: boolean;
  /** Empty when it isn't picked. */
  effort: string;
}

export function delegationHarnessRows(
  catalog: ModelCatalog,
  detections: Detections,
  detectionError: string,
  selection: readonly DelegationModel[],
): HarnessRow[] {
  const keys = new Set([...Object.keys(catalog), ...(detections ?? []).map(({ key }) => key)]);
  return [...keys].map((key) => {
    const detected = detections?.find((detection) => detection.key === key);
    const state = harnessDetectionState(detected, detections, detectionError);
    return {
      key,
      label: detected?.label || key,
      state,
      version: detected?.version ?? null,
      error: state === "unknown" ? detected?.error || detectionError : "",
      models: (catalog[key] ?? []).map(({ id, label }) => {
        const picked = selection.find(isModel(key, id));
        return { id, label, checked: picked !== undefined, effort: picked?.effort ?? "" };
      }),
    };
  });
}

function harnessDetectionState(
  detected: HarnessDetection | undefined,
  detections: Detections,
  detectionError: string,
): HarnessState {
  if (detected?.found) return "installed";
  if (detected) return detected.error ? "unknown" : "missing";
  if (!detections) return "pending";
  return detectionError ? "unknown" : "missing";
}

/** What is picked; older versions stored one model for each agent, and one effort for all. */
export function delegationSelectionFromSettings({
  delegationModels,
  frontier,
  frontierModelByHarness,
  frontierEffort,
}: SettingsSnapshot): DelegationModel[] {
  if (delegationModels.length > 0) return delegationModels;
  const harnesses = frontier === "auto" ? Object.keys(frontierModelByHarness) : [frontier];
  const effort = effortOf(frontierEffort);
  return harnesses.flatMap((harness) => {
    const model = frontierModelByHarness[harness];
    return model ? [{ harness, model, effort }] : [];
  });
}

/** That of a newly ticked model. */
export function effortOf(stored: string): FrontierEffort {
  return (stored || "medium") as FrontierEffort;
}

/** The one that runs today, whatever else is picked: that of the first agent that is installed. */
export function effectiveDelegationModel(
  selection: readonly DelegationModel[],
  detections: Detections,
): DelegationModel | undefined {
  const harness = detections?.find(({ key, found }) => found && selection.some((one) => one.harness === key));
  return harness && selection.find((one) => one.harness === harness.key);
}

/** Under the fixed strategy there is one model at most. */
export function collapseForStrategy(
  selection: DelegationModel[],
  detections: Detections,
  strategy: DelegationStrategy,
): DelegationModel[] {
  if (strategy === "smart") return selection;
  return [effectiveDelegationModel(selection, detections) ?? selection[0]].flatMap((one) => one ?? []);
}

/** The selection after a model was ticked or unticked; in the order of the catalog. */
export function toggleDelegationModel(
  selection: readonly DelegationModel[],
  model: DelegationModel,
  isTicked: boolean,
  strategy: DelegationStrategy,
  catalog: ModelCatalog,
): DelegationModel[] {
  const others = selection.filter((one) => !isModel(model.harness, model.model)(one));
  if (!isTicked) return others;
  return strategy === "fixed" ? [model] : sortDelegationSelection([...others, model], catalog);
}

function sortDelegationSelection(selection: DelegationModel[], catalog: ModelCatalog): DelegationModel[] {
  const order = Object.entries(catalog).flatMap(([key, models]) => models.map(({ id }) => `${key} ${id}`));
  const placeOf = ({ harness, model: id }: DelegationModel) => {
    const place = order.indexOf(`${harness} ${id}`);
    return place < 0 ? order.length : place;
  };
  return selection.sort((one, other) => placeOf(one) - placeOf(other));
}

export function setDelegationEffort(
  selection: readonly DelegationModel[],
  harness: string,
  model: string,
  effort: FrontierEffort,
): DelegationModel[] {
  const isMeant = isModel(harness, model);
  return selection.map((one) => (isMeant(one) ? { ...one, effort } : one));
}

/** The selection as it is stored, together with what starts the agents and knows only one model for each. */
export function delegationSettingsPatch(
  strategy: DelegationStrategy,
  selection: readonly DelegationModel[],
  detections: Detections,
): UnknownRecord {
  const harnesses = [...new Set(selection.map(({ harness }) => harness))];
  const runs = effectiveDelegationModel(selection, detections) ?? selection[0];
  const firstOf = (key: string) => selection.find(({ harness }) => harness === key)?.model;
  return {
    delegationStrategy: strategy,
    delegationModels: selection,
    frontier: harnesses.length > 1 ? "auto" : (harnesses[0] ?? "off"),
    ...(runs && {
      frontierEffort: runs.effort,
      frontierModelByHarness: Object.fromEntries(harnesses.map((key) => [key, firstOf(key)])),
    }),
  };
}

export const isModel = (harness: string, id: string) => (one: DelegationModel) =>
  one.harness === harness && one.model === id;
