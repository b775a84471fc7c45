/** Runs a turn with what the settings and the session add to it. Every turn of the main process goes through here. */
import { randomUUID } from "node:crypto";
import { errorText } from "../../../common/records.ts";
import type { SessionEvent } from "../../../common/sessions/sessionEvent.ts";
import { turnMaxTokens } from "../../core/model/requestBudget.ts";
import type { TurnSnapshot } from "../../core/sessions/snapshots/fileSnapshots.ts";
import { runTurnAtEffort } from "../loop/effortTurn.ts";
import { attempt } from "../state/attempt.ts";
import type { TurnRequest, TurnResult } from "../state/turnRequest.ts";
import { windowOfTurn } from "../state/turnScope.ts";
import type { TurnServices } from "./turnServices.ts";

/**
 * The session id is taken off before the request goes on to the loop, which sees it only as part
 * of the work's origin.
 */
export type AppTurnRequest = TurnRequest & { sessionId?: string };

export async function runAppTurn(services: TurnServices, request: AppTurnRequest): Promise<TurnResult> {
  const { sessionId } = request;
  // Without a session there is nothing to begin or end.
  const end = sessionId ? services.beginTurn?.(sessionId) : undefined;
  try {
    // The await matters: with a bare return the finally block would end the session's turn while
    // it was still running.
    return await runWithSettings(services, request);
  } finally {
    end?.();
  }
}

/**
 * The order of the fields below decides who wins. Those before the spread request are defaults
 * that the request can replace; those after it are worked out here, mostly with the request's own
 * value first and the setting as the fallback.
 */
async function runWithSettings(
  services: TurnServices,
  { sessionId, ...request }: AppTurnRequest,
): Promise<TurnResult> {
  const settings = services.settings();
  const { connectors, log } = services;
  const { rules } = request;
  // Has to exist before the turn starts, so that the first change to a file already passes through
  // it.
  const snapshot = sessionId ? await beginSnapshot(services, sessionId) : null;
  // Asks whether the field is there, not whether it has a value: a caller that passes undefined on
  // purpose gets no folder, while one that leaves the field out gets the session's.
  const workspaceDir =
    "workspaceDir" in request || !sessionId
      ? request.workspaceDir
      : services.sessions.workspaceDir(sessionId);
  try {
    return await runTurnAtEffort({
      customInstructions: settings.customInstructions,
      offerCatalog: attempt(log, "no connectors to offer", () => connectors?.catalog(), undefined),
      workOrigin: { surface: "chat", sessionId },
      ...request,
      inference: { max_tokens: turnMaxTokens(windowOfTurn(request)), ...request.inference },
      toolsEnabled: request.toolsEnabled ?? settings.toolsEnabled !== false,
      workspaceDir,
      mcpPrompts: attempt(log, "no prompts of connectors", () => connectors?.prompts(), undefined),
      rules: {
        ...rules,
        lifecycleChecks: rules.lifecycleChecks ?? settings.lifecycleChecks,
        commandSandboxEnabled: rules.commandSandboxEnabled ?? settings.commandSandboxEnabled,
        commandSandboxExcludedCommands:
          rules.commandSandboxExcludedCommands ?? settings.commandSandboxExcludedCommands,
        // The two hooks run one after the other, the snapshot's first, and the request's own hook
        // is kept rather than replaced.
        async beforeFileMutation(path) {
          // Neither a snapshot nor a watcher may keep a tool from its work.
          await snapshot?.beforeFileMutation(path).catch(() => {});
          await rules.beforeFileMutation?.(path).catch(() => {});
        },
        // The files are looked at while the model already thinks.
        ready: Promise.all([snapshot?.ready, rules.ready]),
      },
    });
  } finally {
    // Runs after a failed turn too, since files may have changed before the failure. It catches
    // its own errors, so it can't hide the turn's result or error behind another.
    await tellChanges(snapshot, request.onEvent, services);
  }
}

/**
 * A failure is logged and gives null, and the turn goes on without a report of its file changes.
 */
async function beginSnapshot(
  { snapshots, log }: TurnServices,
  sessionId: string,
): Promise<TurnSnapshot | null> {
  try {
    return (await snapshots?.beginTurn(sessionId, randomUUID())) ?? null;
  } catch (error) {
    log(`morvane-mivo: no file snapshot for this turn: ${errorText(error)}`);
    return null;
  }
}

async function tellChanges(
  snapshot: TurnSnapshot | null,
  onEvent: ((event: SessionEvent) => void) | undefined,
  { log }: TurnServices,
): Promise<void> {
  try {
    const changes = await snapshot?.finish();
    // A turn that changed no file sends no event. An error thrown by the listener ends up in the
    // catch below as well.
    if (changes && Array.isArray(changes.files) && changes.files.length > 0) onEvent?.(changes);
  } catch (error) {
    log(`morvane-mivo: file changes unknown: ${errorText(error)}`);
  }
}
