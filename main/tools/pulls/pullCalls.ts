/** What the tools for pull requests share: their traits, the repository and pull request meant, and how they refuse. */
import { isRecord, parseJson, textOf, type UnknownRecord } from "../../../common/records.ts";
import { cleanText, clipText } from "../../../common/text/text.ts";
import type { ClassifyResult } from "../../../common/tools/toolAssessment.ts";
import type {
  ToolArguments,
  ToolContext,
  ToolDefinition,
  ToolResult,
} from "../../../common/tools/toolDefinition.ts";
import { cancelledResult, failedResult } from "../files/toolResults.ts";
import { ghAuthenticated, gitBranch, gitRoot, isOptionLike } from "../git/gitHelpers.ts";
import { clipToolText, runToolCommandOk, shellQuoteLine, stepsReport } from "../shell/toolCommand.ts";

export const pullToolTraits: Pick<ToolDefinition, "requires" | "contractible" | "surface" | "category"> = {
  requires: { bins: ["git", "gh"], credentials: ["github"], network: true },
  contractible: false,
  surface: "desktop",
  category: "Pull requests",
};

export const signInTexts = {
  install: "the `gh` CLI is not installed or not authenticated (`gh auth login`)",
  signIn: "the `gh` CLI is not available or not signed in. Run `gh auth login`.",
};

/** For tools that only look: `gh` may sign in at any host that an address names. */
export function lookingAtPull({ pr }: ToolArguments): ClassifyResult {
  const address = textOf(pr).trim();
  if (!address.includes("://") || /^https:\/\/github\.com\/[^@]*$/i.test(address)) return "safe";
  return {
    tier: "prompt",
    reason: `This asks another host than GitHub, which may be sent your sign-in: ${clipText(address, 160)}.`,
  };
}

/** Ends a call with its reason. */
export class Refusal extends Error {
  /** While it was "asking", the call had changed nothing, so that a stopped one counts as cancelled. */
  readonly stage: "asking" | "changing";

  constructor(message: string, stage: Refusal["stage"] = "asking") {
    super(message);
    this.stage = stage;
  }
}

/** Runs a call whose refusals become results. */
export async function answerRefusals(
  tool: string,
  context: ToolContext,
  work: () => Promise<ToolResult>,
): Promise<ToolResult> {
  const stopped = cancelledResult(tool, context);
  if (stopped) return stopped;
  try {
    return await work();
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    const cancelled = cancelledResult(tool, context);
    if (!cancelled) return failedResult(tool, error.message);
    return error.stage === "asking" ? cancelled : failedResult(tool, error.message, { aborted: true });
  }
}

/** The same for a call that tells what it did step by step, also when it ends early. */
export async function answerInSteps(
  tool: string,
  context: ToolContext,
  work: (steps: string[]) => Promise<ToolResult & { finalText: string }>,
): Promise<ToolResult> {
  const steps: string[] = [];
  const report = (finalText: string) => stepsReport(steps, finalText) || "(nothing to do)";
  const stopped = cancelledResult(tool, context);
  if (stopped) return { ...stopped, steps };
  try {
    const { finalText, ...result } = await work(steps);
    return { ...result, steps, output: report(finalText) };
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    const cancelled = cancelledResult(tool, context);
    if (cancelled && error.stage === "asking" && steps.length === 0) return { ...cancelled, steps };
    const output = report(`error: ${error.message}`);
    return failedResult(tool, error.message, { steps, output, ...(cancelled && { aborted: true }) });
  }
}

/** The top folder of the repository meant, once it is known that `gh` can be asked. */
export async function pullRepository(
  context: ToolContext,
  args: ToolArguments,
  { noRepository, noClient }: { noRepository?: string; noClient: string },
): Promise<string> {
  const { root, reason } = await gitRoot(context, args, noRepository);
  if (!root) throw new Refusal(reason);
  if (!(await ghAuthenticated(context, root))) throw new Refusal(noClient);
  return root;
}

/** An argument that names something to git or `gh`; empty when it isn't given. */
export function nameArgument(args: ToolArguments, key: "pr" | "base" | "branch"): string {
  const name = textOf(args[key]).trim();
  // It would be read as an option, and some of those print more than they should.
  if (isOptionLike(name)) throw new Refusal(`${key} may not begin with "-"`);
  return name;
}

/** The pull request that a call names, else that of the current branch. */
export async function namedPull(
  context: ToolContext,
  args: ToolArguments,
  root: string,
  missing = "detached HEAD and no PR given — pass pr or check out a branch",
): Promise<string> {
  const named = nameArgument(args, "pr");
  if (named) return named;
  const branch = await gitBranch(context, root);
  if (!branch) throw new Refusal(missing);
  if (checkedOutSelector(branch)) return branch;
  const { ok, out, stdout } = await runToolCommandOk(context, "gh pr view --json url --jq .url", root);
  if (!ok) throw new Refusal(`no pull request found for ${branch}: ${clipToolText(out, 500)}`);
  return stdout;
}

/**
 * The checked-out branch as an argument for `gh pr`. Some names would be read as the number of a pull request: then it
 * is left out, and `gh` asks git for the branch.
 */
export function checkedOutSelector(branch: string): string {
  return /^#?\d+$/.test(branch) ? "" : shellQuoteLine(branch);
}

/** What `gh` knows of a pull request. */
export async function viewPull(
  context: ToolContext,
  root: string,
  pull: string,
  { fields, unread, limit = 500 }: { fields: string; unread: string; limit?: number },
): Promise<UnknownRecord> {
  const command = `gh pr view ${shellQuoteLine(pull)} --json ${fields}`;
  const { ok, out, stdout } = await runToolCommandOk(context, command, root);
  if (!ok) {
    throw new Refusal(`no pull request found for ${cleanText(pull)}: ${clipToolText(out, limit)}`);
  }
  const record = parseJson(stdout);
  if (!isRecord(record)) throw new Refusal(unread);
  return record;
}

export interface OpenPull {
  number: number;
  url: string;
  isDraft: boolean;
}

/** A pull request that is open; `notOpen` words the refusal of another one by its state, which may be missing. */
export async function openPull(
  context: ToolContext,
  root: string,
  pull: string,
  notOpen: (state: string) => string,
): Promise<OpenPull> {
  const record = await viewPull(context, root, pull, {
    fields: "number,url,state,isDraft",
    unread: "could not parse the pull request state from gh",
  });
  const state = textOf(record.state);
  if (state.toUpperCase() !== "OPEN") throw new Refusal(notOpen(cleanText(state).toLowerCase()));
  const { number } = record;
  if (typeof number !== "number" || !Number.isSafeInteger(number) || number < 1) {
    throw new Refusal("GitHub did not report a valid pull request number");
  }
  return { number, url: textOf(record.url), isDraft: record.isDraft === true };
}

/**
 * `gh api` with the path of a pull request. The repository is read from the address: the pull request may be of
 * another one than the folder. Null when there is no such address.
 */
export function pullApiCommand(url: unknown, path: (pulls: string) => string): string | null {
  const [, host, repository, number] =
    /^https?:\/\/([\w.-]+(?::\d+)?)\/([\w.-]+\/[\w.-]+)\/pull\/(\d+)/.exec(textOf(url)) ?? [];
  if (!host || !repository) return null;
  const target = shellQuoteLine(path(`repos/${repository}/pulls/${number}`));
  return `gh api --hostname ${shellQuoteLine(host)} ${target}`;
}

/** The first web address in what a program printed, or empty. */
export function firstAddress(text: string): string {
  return /(?<!\S)https?:\/\/\S+/.exec(text)?.[0] ?? "";
}
