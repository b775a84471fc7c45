/** Triggers, hooks, routines and jobs. */

import type { UnknownRecord } from "../../records.ts";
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
  listHooks: request<[]>("mivo:hooks-list"),
  getHook: request<[id: string]>("mivo:hooks-get"),
  createHook: request<[input: UnknownRecord]>("mivo:hooks-create"),
  updateHook: shaped<unknown>()(
    (id: string, input: UnknownRecord) => [{ id, ...input }],
    "mivo:hooks-update",
  ),
  pauseHook: request<[id: string]>("mivo:hooks-pause"),
  resumeHook: request<[id: string]>("mivo:hooks-resume"),
  deleteHook: request<[choice: UnknownRecord]>("mivo:hooks-delete"),
  hookInvocations: request<[id: string]>(),
  alwaysApproveHook: shaped<unknown>()(
    (id: string, rule: UnknownRecord) => [{ id, ...rule }],
    "mivo:hook-always-approve",
  ),
  revokeHookApproval: shaped<unknown>()(
    (id: string, rule: UnknownRecord) => [{ id, ...rule }],
    "mivo:hook-revoke-approval",
  ),
  setHookVisibility: shaped<unknown>()(
    (id: string, visible: boolean) => [{ id, visible }],
    "mivo:hook-visibility",
  ),
  getHooksSettings: request<[]>("mivo:hooks-settings-get"),
  saveHooksSettings: request<[patch: UnknownRecord]>("mivo:hooks-settings-save"),
  testHookEvent: request<[id: string, event: unknown]>("mivo:hook-test-event"),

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
  hookChanged: event<{
    kind: "hook" | "invocation";
    hookId: string;
    invocationId?: string;
    action?: string;
  }>(),
  routineCatalogChanged: event<{ catalog: unknown }>(),
};
