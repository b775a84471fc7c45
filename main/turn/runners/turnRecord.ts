/** Has memory keep what a finished turn did. */

import type { UsageMeter } from "../state/usageMeter.ts";
import { lastSuccessfulCwd, type ToolCallRecorder } from "./toolCallRecorder.ts";
import type { MemorySignature, TurnEpisode, TurnMemory } from "./turnMemory.ts";
import { remembered } from "./turnRecall.ts";
import type { TurnServices } from "./turnServices.ts";

export interface FinishedTurn
  extends Pick<TurnEpisode, "outcome" | "context" | "origin" | "unattended" | "effort"> {
  sessionId: string;
  signature: MemorySignature | null;
  recorder: ToolCallRecorder;
  usage: UsageMeter;
  turnMs: number;
  /** Where the turn worked when no command tells it. */
  folder?: string;
}

export function rememberTurn(
  services: TurnServices,
  { sessionId, signature, recorder, usage, turnMs, folder = "", ...episode }: FinishedTurn,
): void {
  // A turn without a signature, or in an ephemeral session, is not recorded.
  if (!signature || services.sessions.isEphemeral(sessionId)) return;
  const tools = recorder.tools();
  const observations = recorder.observations();
  // The given folder steps in only when no successful command names one.
  const worked = lastSuccessfulCwd(observations) ?? folder;
  const record = (memory: TurnMemory) => {
    // This runs inside the guard of `remembered`, so a throw is logged and the turn goes on, but
    // then nothing is recorded.
    const skill = services.routineSkill?.(tools);
    // A folder is kept only if the turn used `run_command` and worked somewhere other than the
    // home folder; otherwise `cwd` is null, also when the folder is empty.
    memory.record({
      ...episode,
      signature,
      tools: [...tools],
      cwd: (tools.has("run_command") && worked !== services.home && worked) || null,
      observations,
      usage: { ...usage.snapshot(), turnMs },
      ...(skill && { skill }),
    });
  };
  remembered(services, record, undefined);
}
