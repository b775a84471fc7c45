/** What the program knows of the user's work besides the present chat. */
import { lastTurnOutcome, unblockSuggestions } from "../../context/suggestions/unblockSuggestions.ts";
import type { RetentionPolicy } from "../../core/sessions/retentionPolicy.ts";
import type { TurnServices } from "../../turn/runners/turnServices.ts";
import type { Program } from "../process/programFrame.ts";
import type { SettingsArea } from "../settings/startSettings.ts";
import type { TelemetryArea } from "../telemetry/startTelemetry.ts";
import { registerActivityHistoryHandlers } from "./activityHistoryHandlers.ts";
import { startActivityHistory } from "./startActivityHistory.ts";
import { startInstincts } from "./startInstincts.ts";
import { startMachineScan } from "./startMachineScan.ts";
import { startMemory } from "./startMemory.ts";

export type ContextArea = Pick<TurnServices, "memory" | "suggestions" | "installed">;

/** Whatever of it can't start is missing, and turns go on without. */
export function startContext(
  program: Program,
  {
    settings,
    telemetry,
    retention,
  }: { settings: SettingsArea; telemetry: TelemetryArea; retention: RetentionPolicy },
): ContextArea {
  const sessions = program.attempt("memory", () => startMemory(program, retention));
  const activity = program.attempt("activity history", () => startActivityHistory(program, settings));
  registerActivityHistoryHandlers(program.pages, () => activity ?? null);
  const machine = program.attempt("machine scan", () => startMachineScan(program, sessions));
  return {
    memory: { sessions, instincts: startInstincts(settings, telemetry), activityText: activity?.text },
    suggestions: { nextActions: (events) => unblockSuggestions(lastTurnOutcome(events)) },
    installed: () => machine?.().tools ?? [],
  };
}
