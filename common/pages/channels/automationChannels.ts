/** Triggers, hooks, routines and jobs. */

import type {
  HookApprovalKey,
  HookChangeEvent,
  HookDeletion,
  HookDetail,
  HookInput,
  HookInvocationView,
  HookSummary,
  HooksSettings,
} from "../../hooks/hookViews.ts";
import type {
  CatalogRoutine,
  ImportedRoutine,
  ListedRoutine,
  Routine,
  RoutineAttempt,
  RoutineAttemptRequest,
  RoutineBundle,
  RoutineDraftNote,
  RoutineLists,
  RoutineReply,
} from "../../routines/routine.ts";
import type { HistoryRow } from "../../sessions/sessionRecords.ts";
import type { HookDeletionDisposition } from "../../settings/settings.ts";
import type { PulledTrigger, Trigger, TriggerDeletion, TriggerSave } from "../../triggers/trigger.ts";
import type { JobsSnapshot } from "../pageRecords.ts";
import { event, request, shaped } from "./pageOperation.ts";

/**
 * A row without a channel gets one from its key through `channelOf`: `listTriggers` becomes
 * "mivo:list-triggers". `listHooks` would become "mivo:list-hooks", so it must state
 * "mivo:hooks-list"; renaming a key is harmless to the channel only where one is stated. `request`
 * passes arguments on as they are, while `shaped` packs them into one object:
 * `setHookVisibility("h1", true)` sends `{ id: "h1", visible: true }`. Its extra pair of brackets
 * lets the reply type be given while the argument types are inferred. The two approval rows pick
 * their fields by name, so a further field of the key stays behind until it is listed.
 */
export const automationRequests = {
  // Triggers
  listTriggers: request<[], { triggers: Trigger[]; barHidden: boolean }>(),
  saveTrigger: request<[trigger: Partial<Trigger>], TriggerSave>(),
  deleteTrigger: request<[id: string], TriggerDeletion>(),
  setTriggerBarHidden: request<[hidden: boolean], boolean>(),
  pullTrigger: request<[id: string], PulledTrigger>(),

  // Hooks
  listHooks: request<[], HookSummary[]>("mivo:hooks-list"),
  getHook: request<[id: string], HookDetail>("mivo:hooks-get"),
  createHook: request<[input: HookInput], HookDetail>("mivo:hooks-create"),
  updateHook: shaped<HookDetail>()(
    (id: string, input: Partial<HookInput>) => [{ id, ...input }],
    "mivo:hooks-update",
  ),
  pauseHook: request<[id: string], HookDetail>("mivo:hooks-pause"),
  resumeHook: request<[id: string], HookDetail>("mivo:hooks-resume"),
  deleteHook: request<
    [choice: { id: string; sessionDisposition?: HookDeletionDisposition; rememberDisposition?: boolean }],
    HookDeletion<HistoryRow>
  >("mivo:hooks-delete"),
  hookInvocations: request<[id: string], HookInvocationView[]>(),
  alwaysApproveHook: shaped<unknown>()(
    (id: string, { shape, tool, version }: HookApprovalKey) => [{ id, shape, tool, version }],
    "mivo:hook-always-approve",
  ),
  revokeHookApproval: shaped<unknown>()(
    (id: string, { shape, tool, version }: HookApprovalKey) => [{ id, shape, tool, version }],
    "mivo:hook-revoke-approval",
  ),
  setHookVisibility: shaped<HookDetail>()(
    (id: string, visible: boolean) => [{ id, visible }],
    "mivo:hook-visibility",
  ),
  getHooksSettings: request<[], HooksSettings>("mivo:hooks-settings-get"),
  saveHooksSettings: request<[patch: Partial<HooksSettings>], HooksSettings>("mivo:hooks-settings-save"),
  testHookEvent: request<
    [id: string, event?: unknown],
    { ok: true; invocationId: string } | { ok: false; reason: string }
  >("mivo:hook-test-event"),

  // Routines
  listRoutines: request<[], RoutineLists>("mivo:routines-list"),
  saveRoutine: request<[input: object, id?: string], RoutineReply<{ routine: Routine }>>("mivo:routine-save"),
  deleteRoutine: request<[id: string], { ok: boolean; routines: ListedRoutine[] }>("mivo:routine-delete"),
  attemptRoutine: request<[attempt: RoutineAttemptRequest], RoutineReply<RoutineAttempt>>(
    "mivo:routine-attempt",
  ),
  patchRoutine: request<
    [patch: { id: string; stepId: string; candidateId: string }],
    RoutineReply<{ routine: Routine }>
  >("mivo:routine-patch"),
  draftRoutine: request<
    [source: { sessionId: string; name: string; description: string }],
    RoutineReply<{ routine: Routine; notes: RoutineDraftNote[] }>
  >("mivo:routine-draft"),
  draftRoutineFromSentence: request<
    [source: { sentence: string; name?: string; description?: string; cwd?: string }],
    RoutineReply<RoutineAttempt & { source: string; notes: RoutineDraftNote[] }>
  >("mivo:routine-draft-sentence"),
  exportRoutine: request<[id: string], { ok: true; bundle: RoutineBundle } | { ok: false; error: string }>(
    "mivo:routine-export",
  ),
  importRoutine: request<[bundle: unknown], RoutineReply<ImportedRoutine>>("mivo:routine-import"),
  routineCatalog: request<[], { catalog: CatalogRoutine[] }>(),
  installCatalogRoutine: request<[id: string], RoutineReply<ImportedRoutine> & { catalog: CatalogRoutine[] }>(
    "mivo:routine-catalog-install",
  ),
};

/**
 * No row names a window, so `event` sets `to` to "all". The payload exists as a type only; at run
 * time a row holds nothing else. `channelOf` looks up stated channels among requests and messages,
 * not events, so an event's channel follows from its key: `triggerDraftResolved` travels on
 * "mivo:trigger-draft-resolved" and a page hears it with `onTriggerDraftResolved`. Renaming a key
 * therefore changes both. Keys must also differ from those of the other event tables, because
 * `pageEvents` spreads them all into one object, where a later row replaces an earlier one of the
 * same name.
 */
export const automationEvents = {
  jobs: event<JobsSnapshot>(),
  triggersChanged: event<{ triggers: Trigger[] }>(),
  triggerDraftResolved: event<{ token: string; status: string }>(),
  hookChanged: event<HookChangeEvent>(),
  routineCatalogChanged: event<{ catalog: CatalogRoutine[] }>(),
};
