/** What a turn cost, by the prices that the maker published. */

export interface ModelRate {
  inputUsdPerMillionTokens: number;
  outputUsdPerMillionTokens: number;
  source: string;
}

export type ModelRates = Readonly<Record<string, ModelRate>>;

export const modelRates: ModelRates = {
  "morvane-1": {
    inputUsdPerMillionTokens: 0.2,
    outputUsdPerMillionTokens: 0.7,
    source: "Morvane pricing, supplied by the maintainer 2026-08-16",
  },
};

/** Null where the tokens aren't known, or the model has no price. */
export function estimateTurnCost(
  { prompt, completion }: { prompt: number | null; completion: number | null },
  model: string,
  rates: ModelRates = modelRates,
): number | null {
  const rate = Object.hasOwn(rates, model) ? rates[model] : undefined;
  if (!rate || (prompt === null && completion === null)) return null;
  const { inputUsdPerMillionTokens: input, outputUsdPerMillionTokens: output } = rate;
  return ((prompt ?? 0) * input + (completion ?? 0) * output) / 1_000_000;
}
