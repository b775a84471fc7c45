/** The maker's hosted models, and how hard each may be told to think. */

export const hostedModels = ["morvane-1", "morvane-2"] as const;
export const defaultModel = "morvane-1";

export interface ModelLevel {
  id: string;
  label: string;
}

const effortLevels: readonly ModelLevel[] = [
  { id: "none", label: "None" },
  { id: "low", label: "Low" },
  { id: "medium", label: "Medium" },
  { id: "xhigh", label: "Extra high" },
];

const reasoningLevels: readonly ModelLevel[] = [
  { id: "standard", label: "Standard" },
  { id: "thinking", label: "Thinking" },
];

const modelsWithEffort: readonly string[] = ["morvane-2"];

export function usesReasoningLevels(model: string): boolean {
  return !modelsWithEffort.includes(model);
}

export function effortLevelsFor(model: string): readonly ModelLevel[] {
  return usesReasoningLevels(model) ? reasoningLevels : effortLevels;
}

/** The level when the model has it, else the model's default. */
export function effortLevelFor(model: string, level: unknown): string {
  const known = effortLevelsFor(model).find(({ id }) => id === level);
  return known?.id ?? (usesReasoningLevels(model) ? "thinking" : "medium");
}

export function isEffortLevel(value: unknown): value is string {
  return effortLevels.some(({ id }) => id === value);
}

/** The non-empty texts of both lists, in order, each once. */
export function mergeModelLists(first: readonly unknown[], second: readonly unknown[]): string[] {
  const names = [...first, ...second].filter(
    (name): name is string => typeof name === "string" && name !== "",
  );
  return [...new Set(names)];
}
