/** How the agent's turns of the last days went. Null stands for what was never measured or told. */
export interface UsageSummary {
  period: { startMs: number; endMs: number; bucketMs: number };
  turns: {
    total: number;
    measured: number;
    unmeasured: number;
    completed: number;
    stopped: number;
    errored: number;
    unattended: number;
    successRate: number | null;
  };
  /** "Active" leaves out what the user took to decide. */
  latency: {
    turnMeanMs: number | null;
    turnMedianMs: number | null;
    turnP90Ms: number | null;
    turnSamples: number;
    activeMeanMs: number | null;
    activeMedianMs: number | null;
    activeP90Ms: number | null;
    activeSamples: number;
    approvalMs: number | null;
    approvalWaits: number;
    /** Of a call of the model. */
    modelMeanMs: number | null;
    modelSamples: number;
    /** Of a run of a tool. */
    toolMeanMs: number | null;
    toolRuns: number;
  };
  tokens: {
    prompt: number | null;
    completion: number | null;
    total: number | null;
    turnsReported: number;
    turnsUnreported: number;
  } | null;
  cost: {
    estimatedUsd: number | null;
    currency: "USD";
    basis: "estimate" | "unavailable";
    /** Why there is none, or not all of it. */
    reason: string | null;
    modelsWithoutRate: string[];
  };
  /** Those that took longest first. */
  tools: { tool: string; runs: number; totalMs: number | null; meanMs: number | null }[];
  /** Rolling periods that end now. */
  buckets: {
    startMs: number;
    endMs: number;
    turns: number;
    measuredTurns: number;
    meanTurnMs: number | null;
    meanActiveMs: number | null;
    totalTokens: number | null;
    estimatedCostUsd: number | null;
  }[];
}
