/** Stands in for the coding agent behind `delegate`: answers from a script or a test service, within a budget. */
import { appendFileSync, readFileSync } from "node:fs";
import { isCount, isRecord, parseJson, textOf, type UnknownRecord } from "../../../common/records.ts";
import type { FrontierConfig, FrontierRunner, FrontierRunResult } from "../../../common/tools/services.ts";
import { testModeEnabled, testText } from "./testMode.ts";

interface FrontierResponse {
  exitCode: number;
  output: string;
  usage: { input_tokens: number; output_tokens: number; usd: number };
}

/**
 * Only the request and the writing can be replaced. Spending is still read from the file at the
 * ledger's path, so an `append` that writes elsewhere hides these calls from the budget.
 */
export interface TestFrontierOptions {
  request?: typeof fetch;
  append?: (path: string, line: string) => void;
}

/**
 * Also gives `normalizeFrontierResponse` the names of the amounts it may read.
 */
const noUsage = { input_tokens: 0, output_tokens: 0, usd: 0 };
const overBudgetCode = 78;

/** Null when no test asks for it. Throws for a configuration that can't be followed, so that the test fails at once. */
export function createTestFrontierRunner(
  env: NodeJS.ProcessEnv,
  { request = fetch, append = appendFileSync }: TestFrontierOptions = {},
): (FrontierConfig & { agent: string; runner: FrontierRunner }) | null {
  // The configuration is parsed only in test mode, so a broken one has no effect outside of it.
  const text = env.MORVANE_MIVO_SELF_IMPROVING_FRONTIER_CONFIG;
  if (!testModeEnabled(env) || !text) return null;
  const config = frontierConfig(text);
  const { mode, script, endpoint, headers, ledger, agent, maxCalls, maxUsd } = config;
  // These three belong to one runner, while the ledger may be shared. So the limit on calls holds
  // per runner and the limit on money for all who write to the ledger.
  let position = 0;
  let calls = 0;
  let usd = 0;

  // Adds one line of JSON for each event, the form `spentUsd` reads back. `calls` and `usd` are
  // this runner's running sums at that moment.
  const write = (type: string, more: UnknownRecord) =>
    append(ledger, `${JSON.stringify({ at: new Date().toISOString(), mode, type, calls, usd, ...more })}\n`);
  // Writes nothing itself, as a live answer that cost too much is already in the ledger; `reject`
  // adds the line for calls that were refused.
  const overBudget = (reason: string, usage = noUsage) => {
    const output = `[budget exceeded] ${reason}`;
    return { exitCode: overBudgetCode, aborted: false, output, budgetExceeded: true, usage };
  };
  const reject = (reason: string) => {
    write("budget_rejected", { reason });
    return overBudget(reason);
  };

  // A failed request throws before the runner counts it, so it uses up neither a call nor money.
  async function ask(body: UnknownRecord, signal?: AbortSignal): Promise<FrontierResponse> {
    const response = await request(endpoint, {
      method: "POST",
      headers: { "content-type": "application/json", ...headers },
      body: JSON.stringify(body),
      signal,
    });
    if (!response.ok) throw new Error(`live frontier HTTP ${response.status}`);
    return normalizeFrontierResponse(await response.json());
  }

  const runner: FrontierRunner = async (
    _,
    task,
    { cwd, model, effort, signal },
  ): Promise<FrontierRunResult> => {
    if (calls >= maxCalls) return reject("frontier call budget exhausted");
    // Read anew for each call, since others may have added to the ledger in the meantime.
    const spent = spentUsd(ledger);
    let response: FrontierResponse;
    if (mode === "replay") {
      if (position >= script.length) throw new Error(`frontier replay exhausted at step ${position}`);
      response = normalizeFrontierResponse(script[position]);
      // Reaching the limit exactly is allowed: 1 spent and a cost of 2 pass a limit of 3.
      // `position` moves only after this check, so a refused step comes up again at the next call.
      if (spent + response.usage.usd > maxUsd) return reject("frontier response would exceed USD budget");
      position++;
    } else {
      // What is left, never below zero: with 4 spent of 3 the grant is 0. `max_calls` includes the
      // call being made.
      const budget = { max_usd: Math.max(0, maxUsd - spent), max_calls: maxCalls - calls };
      response = await ask({ agent, task, cwd, model, effort, budget }, signal);
    }
    const { usage } = response;
    // Counted before the line is written, so that its sums include this call.
    calls++;
    usd += usage.usd;
    // Can be true in live mode only, where the cost is known after the answer; a replay over the
    // limit was refused above. The money counts as spent although the output is withheld.
    const exceeded = spent + usage.usd > maxUsd;
    write("frontier_call", { usage, exceeded, agent, model: testText(model) });
    return exceeded
      ? overBudget("live frontier exceeded its granted USD budget", usage)
      : { ...response, aborted: false };
  };
  // The agent's own program needn't be there.
  return { agent, model: config.model, effort: config.effort, runner, requires: { bins: [] } };
}

/**
 * Checks everything before a runner exists, so the runner needn't check its limits, script or
 * endpoint again.
 */
function frontierConfig(text: string) {
  const config = parseJson(text);
  if (config === undefined) throw new Error("invalid self-improving frontier config JSON");
  if (!isRecord(config)) throw new Error("self-improving frontier config must be an object");
  const { mode = "replay", script, endpoint, headers, budget, ledger_file: ledger } = config;
  // A missing budget gives 0 for both limits, and with 0 calls each run is refused.
  const { max_frontier_calls: maxCalls = 0, max_usd: maxUsd = 0 } = isRecord(budget) ? budget : {};
  if (mode !== "replay" && mode !== "live")
    throw new Error("self-improving frontier mode must be replay or live");
  if (mode === "replay" && !Array.isArray(script)) throw new Error("frontier replay requires a script array");
  if (mode === "live" && !textOf(endpoint).startsWith("https://")) {
    throw new Error("live frontier requires an https endpoint");
  }
  if (!isCount(maxCalls) || !Number.isInteger(maxCalls)) {
    throw new Error("frontier max_frontier_calls must be a non-negative integer");
  }
  if (!isCount(maxUsd)) throw new Error("frontier max_usd must be a non-negative number");
  if (typeof ledger !== "string" || !ledger) throw new Error("frontier ledger_file is required");
  return {
    mode,
    script: Array.isArray(script) ? script : [],
    endpoint: textOf(endpoint),
    headers: (isRecord(headers) ? headers : {}) as Record<string, string>,
    ledger,
    agent: config.agent === "claude" ? "claude" : "codex",
    model: testText(config.model),
    effort: testText(config.effort),
    maxCalls,
    maxUsd,
  };
}

/**
 * Fills in what a script leaves out: `{}` becomes exit code 0, empty output and no cost. Output
 * that isn't text is turned into JSON, and `testText` cuts it at 1000 characters.
 */
export function normalizeFrontierResponse(value: unknown): FrontierResponse {
  if (!isRecord(value)) throw new Error("frontier response must be an object");
  const { exitCode, output = "" } = value;
  const given = isRecord(value.usage) ? value.usage : {};
  // A missing or null amount is 0, while a negative one throws, as it would give budget back.
  const amount = (name: keyof typeof noUsage) => checkedCount(given[name] ?? 0, `frontier ${name}`);
  return {
    exitCode: Number.isInteger(exitCode) ? (exitCode as number) : 0,
    output: testText(typeof output === "string" ? output : JSON.stringify(output)),
    usage: {
      input_tokens: amount("input_tokens"),
      output_tokens: amount("output_tokens"),
      usd: amount("usd"),
    },
  };
}

/** By all stand-ins that share the ledger. */
function spentUsd(ledger: string): number {
  let text: string;
  try {
    text = readFileSync(ledger, "utf8");
  } catch (error) {
    // A ledger nobody has written to means nothing spent. Other failures are passed on, so that an
    // unreadable one doesn't look like an unused budget.
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return 0;
    throw error;
  }
  // Adds up the cost of each call, not the running `usd` beside it: calls of 1 and 2 carry running
  // sums of 1 and 3, which would make 4 instead of 3. A line that isn't JSON throws.
  return text
    .split("\n")
    .filter(Boolean)
    .map((line): unknown => JSON.parse(line))
    .filter(isRecord)
    .filter(({ type }) => type === "frontier_call" || type === "morvane_call")
    .reduce((sum, { usage }) => sum + checkedCount(isRecord(usage) ? (usage.usd ?? 0) : 0, "ledger usd"), 0);
}

function checkedCount(value: unknown, name: string): number {
  if (!isCount(value)) throw new Error(`${name} must be a non-negative number`);
  return value;
}
