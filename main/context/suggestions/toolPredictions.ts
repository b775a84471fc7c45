/** Counts how often each tool was named by the suggestions shown. */
import { isRecord, trimmed } from "../../../common/records.ts";
import { readJsonFile, writeJsonFile } from "../../core/files/jsonFile.ts";

export type ToolPredictions = Record<string, number>;

/** The counts with those of new suggestions; a suggestion counts once for each of its tools. */
export function countToolPredictions(
  counts: unknown,
  suggestions: readonly { tools?: unknown }[],
): ToolPredictions {
  const sums = new Map(Object.entries(isRecord(counts) ? counts : {}));
  for (const { tools } of suggestions) {
    for (const tool of new Set(Array.isArray(tools) ? tools.map(trimmed).filter(Boolean) : [])) {
      const count = sums.get(tool);
      sums.set(tool, (Number.isFinite(count) ? (count as number) : 0) + 1);
    }
  }
  return Object.fromEntries(sums) as ToolPredictions;
}

export function normalizePredictions(value: unknown): ToolPredictions {
  const entries = Object.entries(isRecord(value) ? value : {});
  const counts = entries.flatMap(([tool, count]) =>
    tool && typeof count === "number" && Number.isFinite(count) && count > 0
      ? [[tool, Math.floor(count)]]
      : [],
  );
  return Object.fromEntries(counts);
}

export interface PredictionStore {
  counts(): ToolPredictions;
  /** Counts the tools of suggestions that were just shown. */
  mergePredictions(suggestions: readonly { tools?: unknown }[]): void;
}

export function createPredictionStore(path: string): PredictionStore {
  let counts = normalizePredictions(readJsonFile(path));
  return {
    counts: () => counts,
    mergePredictions(suggestions) {
      if (suggestions.length === 0) return;
      counts = countToolPredictions(counts, suggestions);
      try {
        writeJsonFile(path, counts);
      } catch {
        // The counts go on in memory.
      }
    },
  };
}
