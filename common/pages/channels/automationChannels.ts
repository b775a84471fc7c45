/** Triggers, hooks, routines and jobs. */

import type {
  HookApprovalKey,
  HookChange,
  HookDeletion,
  HookDetail,
  HookInput,
  HookInvocationView,
  HookSummary,
  HooksSettings,
} from "../../hooks/hookViews.ts";
import type { UnknownRecord } from "../../records.ts";
import type { HistoryRow } from "../../sessions/sessionRecords.ts";
import type { HookDeletionDisposition } from "../../settings/settings.ts";
import type { PulledTrigger, Trigger, TriggerDeletion, TriggerSave } from "../../triggers/trigger.ts";
import type { JobsSnapshot } from "../pageRecords.ts";
import { event, request, shaped } from "./pageOperation.ts";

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
  listRoutines: request<[]>("mivo:routines-list"),
  saveRoutine: request<[input: UnknownRecord, id?: string]>("mivo:routine-save"),
  deleteRoutine: request<[id: string]>("mivo:routine-delete"),
  attemptRoutine: request<[attempt: UnknownRecord]>("mivo:routine-attempt"),
  patchRoutine: request<[patch: UnknownRecord]>("mivo:routine-patch"),
  draftRoutine: request<[source: UnknownRecord]>("mivo:routine-draft"),
  draftRoutineFromSentence: request<[source: UnknownRecord]>("mivo:routine-draft-sentence"),
  exportRoutine: request<[id: string]>("mivo:routine-export"),
  importRoutine: request<[bundle: unknown]>("mivo:routine-import"),
  routineCatalog: request<[]>(),
  installCatalogRoutine: request<[id: string]>("mivo:routine-catalog-install"),
};

export const automationEvents = {
  jobs: event<JobsSnapshot>(),
  triggersChanged: event<{ triggers: Trigger[] }>(),
  triggerDraftResolved: event<{ token: string; status: string }>(),
  hookChanged: event<HookChange>(),
  routineCatalogChanged: event<{ catalog: unknown }>(),
};
