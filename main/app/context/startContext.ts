/** What the program knows of the user's work besides the present chat. */

import type { JobRecord } from "../../../common/jobs/jobRecord.ts";
import type { UnknownRecord } from "../../../common/records.ts";
import { lastTurnOutcome, unblockSuggestions } from "../../context/suggestions/unblockSuggestions.ts";
import type { RetentionPolicy } from "../../core/sessions/retentionPolicy.ts";
import type { ChatState } from "../../turn/runners/chatSession.ts";
import type { TurnServices } from "../../turn/runners/turnServices.ts";
import { attempt } from "../../turn/state/attempt.ts";
import type { AccountArea } from "../account/startAccount.ts";
import type { OverlayCaptures } from "../captures/overlayCaptures.ts";
import type { NotificationsArea } from "../notifications/startNotifications.ts";
import type { Program } from "../process/programFrame.ts";
import type { SettingsArea } from "../settings/startSettings.ts";
import type { TelemetryArea } from "../telemetry/startTelemetry.ts";
import type { ToolRegistryService } from "../tools/toolRegistryService.ts";
import { registerActivityHistoryHandlers } from "./activityHistoryHandlers.ts";
import { createAskFields } from "./askFields.ts";
import { startActivityHistory } from "./startActivityHistory.ts";
import { startInstincts } from "./startInstincts.ts";
import { startMachineScan } from "./startMachineScan.ts";
import { startMemory } from "./startMemory.ts";
import { type SuggestionsArea, startSuggestions } from "./startSuggestions.ts";
import { registerUsageHandlers } from "./usageHandlers.ts";

export interface ContextArea {
  /** What turns use of it. */
  forTurns: Pick<TurnServices, "memory" | "suggestions" | "installed">;
  suggestions: SuggestionsArea;
  /** Whether a job works where the user did lately, so that it may speak up by itself; a watch always may. */
  destinationClearsBar(job: Pick<JobRecord, "kind" | "destination">): boolean;
  /** What memory keeps of the last turns; missing without a memory. */
  recentEpisodes?(limit: number): readonly UnknownRecord[];
  /** All that memory holds, with as many of the last turns. */
  memories(
    limit: number,
  ): Record<"workingDirectories" | "destinations" | "episodes" | "facts", readonly object[]>;
}

export interface ContextOptions {
  settings: SettingsArea;
  telemetry: TelemetryArea;
  account: AccountArea | null;
  notifications: NotificationsArea;
  retentionPolicy: RetentionPolicy;
  captures: OverlayCaptures;
  chat: ChatState;
  tools: ToolRegistryService;
}

/** Whatever of it can't start is missing, and turns go on without. */
export function startContext(program: Program, options: ContextOptions): ContextArea {
  const { settings, telemetry } = options;
  const crossSessionMemory = program.attempt("memory", () => startMemory(program, options));
  const activityHistory = program.attempt("activity history", () => startActivityHistory(program, settings));
  registerActivityHistoryHandlers(program.pages, () => activityHistory ?? null);
  const machine = program.attempt("machine scan", () => startMachineScan(program, crossSessionMemory));
  const instincts = startInstincts(settings, telemetry, options.notifications);
  program.pages.handle("trending", instincts.trending);
  const readRecentEpisodes = (limit: number) => crossSessionMemory?.recentEpisodes(limit) ?? [];
  registerUsageHandlers(program.pages, readRecentEpisodes);
  const suggestions = startSuggestions(program, {
    ...options,
    memory: crossSessionMemory,
    instincts,
    machine,
  });
  return {
    forTurns: {
      memory: {
        sessions: crossSessionMemory,
        instincts: instincts.communityInstinctsFor,
        askFields: createAskFields(settings.store),
        activityText: activityHistory?.text,
      },
      suggestions: {
        nextActions: (events) => unblockSuggestions(lastTurnOutcome(events)),
        outcome: suggestions.outcome,
        refresh: () => suggestions.mergePredictions(suggestions.sendSuggestions()),
      },
      installed: () => machine?.().tools ?? [],
    },
    suggestions,
    // A database that is locked must not keep a job from its end.
    destinationClearsBar: ({ kind, destination = "" }) =>
      kind === "watch" ||
      attempt(
        program.writeLog,
        "place of a job not looked up",
        () => crossSessionMemory?.isFamiliar(destination) ?? false,
        false,
      ),
    memories: (limit) => ({
      workingDirectories: crossSessionMemory?.workingFolders() ?? [],
      destinations: crossSessionMemory?.destinations() ?? [],
      episodes: readRecentEpisodes(limit),
      facts: crossSessionMemory?.facts() ?? [],
    }),
    recentEpisodes: crossSessionMemory ? readRecentEpisodes : undefined,
  };
}
