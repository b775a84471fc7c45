/*
 * Brings the user's own command tools into the registry, along with one that is on trial. The
 * trial is a single state shared by everything here: trying a tool arms it, and a chat's session
 * id claims or releases it. Each replacement goes through one function, which rebuilds the
 * registry when the tools on trial differ. The registry's source reads settings and trial afresh
 * at each rebuild, and the tool list shown to pages marks which tools are on trial and which are
 * the user's own.
 */
import type { TriedTool } from "../../../common/pages/pageRecords.ts";
import { isRecord, textOf } from "../../../common/records.ts";
import type { UserToolDefinition } from "../../../common/tools/services.ts";
import { reservedToolNames } from "../../../common/tools/toolNames.ts";
import { parseUserTools } from "../../connectors/userTools.ts";
import { changeUserTools } from "../../connectors/userToolsChange.ts";
import {
  armTool,
  claimArmedTools,
  releaseArmedTools,
  type TrialTools,
  withTrialTools,
} from "../../tools/registry/trialTools.ts";
import type { Program } from "../process/programFrame.ts";
import type { SettingsArea } from "../settings/startSettings.ts";
import type { TelemetryArea } from "../telemetry/startTelemetry.ts";
import { toolMachine } from "./toolMachine.ts";
import type { ToolRegistryService } from "./toolRegistryService.ts";
import { buildToolList } from "./toolRows.ts";

export interface UserToolsOptions {
  settings: SettingsArea;
  telemetry: Pick<TelemetryArea, "record">;
  tools: ToolRegistryService;
}

/** Keeps a tool that is tried out to one chat. */
export interface ToolTrials {
  /** A new chat takes what waits for it, and ends the trial of the one before. */
  claim(sessionId: string): void;
  release(sessionId: string): void;
  /** Of what is tried out. */
  names(): string[];
}

/** The tools that the user makes of commands: those of the settings, and one that is tried out. */
export function startUserTools(
  program: Program,
  { settings, telemetry, tools }: UserToolsOptions,
): ToolTrials {
  const { pages } = program;
  let trial: TrialTools<UserToolDefinition> = armTool<UserToolDefinition>(null);
  const parse = (value: unknown) => parseUserTools(value, { reserved: reservedToolNames });
  const namesOf = (known: readonly UserToolDefinition[]) => known.map(({ name }) => name);
  // The new state must be in place before the rebuild, because the source fed below reads `trial`.
  // Claiming or releasing can leave the same `tools` list; the state is then still replaced, but a
  // rebuild, which would run all followers again, is spared.
  function change(next: typeof trial): void {
    const isSame = next.tools === trial.tools;
    trial = next;
    if (!isSame) tools.rebuildToolRegistry();
  }

  // A record is taken as a change to the user's own tools as stored now, while another value is
  // parsed as it stands.
  settings.checks.userTools = (value) =>
    isRecord(value) ? changeUserTools(settings.store.ownUserTools(), value, parse) : parse(value);
  tools.feed(() => ({
    userTools: withTrialTools(parse(settings.store.load().userTools).tools, trial.tools),
  }));
  tools.rebuildToolRegistry();

  // What is removable is judged by `ownUserTools`, not by the loaded settings that feed the
  // registry, so a tool that is only in the latter isn't marked as the user's own.
  pages.handle("listTools", () =>
    buildToolList(tools.current(), toolMachine(program), {
      trial: namesOf(trial.tools),
      own: namesOf(parse(settings.store.ownUserTools()).tools),
    }),
  );
  pages.handle("tryTool", (_, given) => handleTryTool(given));

  function handleTryTool(given: unknown): TriedTool {
    const { name, examplePrompt, proactive } = isRecord(given) ? given : {};
    const { tools: parsed, errors } = parse(given);
    // Only the first parsed tool goes on trial. Errors found beside it don't stop the trial and
    // are returned as warnings.
    const [tool] = parsed;
    if (!tool) {
      // A refusal gives at least one warning, even when parsing found no tool and named no error.
      const warnings = errors.length > 0 ? errors : ["That tool couldn't be installed for a trial."];
      return { ok: false, name: textOf(name), examplePrompt: "", warnings };
    }
    change(armTool(tool));
    const warnings = [...errors];
    if (proactive === true && !settings.store.load().speculation) {
      warnings.push("Fires proactively, but proactive suggestions are turned off in Settings.");
    }
    // Recorded after the last warning is added, so `warned` also covers the one about proactive
    // suggestions.
    telemetry.record("tool_try", { tool: tool.name, warned: warnings.length > 0 });
    return { ok: true, name: tool.name, examplePrompt: textOf(examplePrompt), warnings };
  }

  return {
    claim: (sessionId) => change(claimArmedTools(trial, sessionId)),
    release: (sessionId) => change(releaseArmedTools(trial, sessionId)),
    names: () => namesOf(trial.tools),
  };
}
