/*
 * Decides which coding agent larger work goes to and makes it available to the chat's tools. The
 * choice is worked out anew whenever it is asked for, from the settings and the agents installed,
 * and feeds the tool registry, which has to be rebuilt before a change shows. Dispatched work runs
 * as jobs in the shared registry of the jobs area, and pages can detect agents and answer their
 * questions.
 */
import type { FrontierConfig } from "../../../common/tools/services.ts";
import { cachedHarnessDetection } from "../../harness-detect/harnessDetection.ts";
import { type AgentJobs, agentModel, createAgentJobs } from "../../jobs/agents/agentJobs.ts";
import { type AgentQuery, createAgentSdkRuntime } from "../../jobs/agents/agentRuntime.ts";
import { runFrontierCli } from "../../jobs/agents/frontierLaunch.ts";
import { installedFrontierAgents } from "../../safety/agents/agentPermissionFlags.ts";
import { availableTargets, chooseDelegationTarget } from "../../safety/agents/delegationTargets.ts";
import { createTestFrontierRunner } from "../doubles/testFrontier.ts";
import { testHarnessList } from "../doubles/testMode.ts";
import type { Program } from "../process/programFrame.ts";
import type { SettingsArea } from "../settings/startSettings.ts";
import type { ToolRegistryService } from "../tools/toolRegistryService.ts";
import type { JobsArea } from "./startJobs.ts";

export interface DelegationOptions {
  settings: Pick<SettingsArea, "store">;
  jobs: JobsArea;
  tools: ToolRegistryService;
  /** In place of the agents' library. */
  agentQuery?: AgentQuery;
}

export interface DelegationArea extends Pick<AgentJobs, "answerJobQuestion"> {
  /** The agent that the user chose, with how it is run once. */
  chosen(): FrontierConfig | undefined;
}

/** The coding agents of this machine, to which larger work is handed. */
export function startDelegation(
  { env, pages, atQuit }: Program,
  { settings, jobs, tools, agentQuery }: DelegationOptions,
): DelegationArea {
  const load = () => settings.store.load();
  // Only this exact value turns the library runtime on; with anything else the agent jobs get null
  // as their runtime.
  const hasRuntime = env.MORVANE_MIVO_FRONTIER_RUNTIME === "claude-sdk";
  const agents = createAgentJobs({
    jobs: jobs.registry,
    settings: load,
    env,
    runtime: hasRuntime ? createAgentSdkRuntime({ query: agentQuery }) : null,
  });
  // Lets the jobs area stop an agent's work, which it can't reach by itself.
  jobs.stoppedBy(agents.stop);
  const double = createTestFrontierRunner(env);
  const chosen = (): FrontierConfig | undefined => {
    // A test runner given by the environment wins over the user's choice and what is installed.
    if (double) return double;
    // With no suitable agent the result is undefined, and the tools then get neither a frontier
    // nor a way to dispatch.
    const target = chooseDelegationTarget(load().frontier, availableTargets(installedFrontierAgents()));
    return target ? { target, runner: runFrontierCli, ...agentModel(target, load()) } : undefined;
  };
  // Given as a function, so the agent is chosen when the registry asks and not once at the start.
  // Dispatching also needs a target, so a runner without one can be used only directly.
  tools.feed(() => {
    const frontier = chosen();
    return {
      ...(frontier && { frontier }),
      ...(frontier?.target && { dispatchAgent: agents.launchAgentJob }),
    };
  });
  // Comes after the feed is added, so that the rebuilt registry takes it in.
  tools.rebuildToolRegistry();
  const detect = cachedHarnessDetection();
  pages.handle("detectHarnesses", async (_, refresh) => {
    // The page's argument is untyped, so only a real true asks for a new detection. A list from
    // the test environment replaces detection altogether.
    const found = testHarnessList(env) ?? (await detect({ refresh: refresh === true }));
    // An agent that the user has just installed is there for the next turn.
    if (refresh) tools.rebuildToolRegistry();
    return found;
  });
  pages.handle("answerAgentQuestion", (_, answer) => agents.answerJobQuestion(answer));
  // Agents still at work are stopped when the program quits.
  atQuit("coding agents", agents.stopAll);
  return { answerJobQuestion: agents.answerJobQuestion, chosen };
}
