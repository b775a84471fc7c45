/**
 * Everything that pages and the main process say to each other. The `mivo` object of the pages, its type and the
 * registration of handlers all come from these tables: a new channel is one line here.
 */

import type { UnknownRecord } from "../records.ts";
import type {
  FileRewindResult,
  GitContext,
  SessionListRow,
  SessionLoadView,
  SessionModelView,
  SessionSearchBatch,
  SessionSearchSummary,
  TurnDebugView,
} from "../sessions/sessionRecords.ts";
import type { WorkingFolderView } from "../sessions/workingFolder.ts";
import type { SettingsSnapshot } from "../settings/settingsSnapshot.ts";
import type {
  ApprovalRequest,
  ApprovalResolvedMessage,
  BusyState,
  ImageAttachment,
  JobsSnapshot,
  MiniBootstrap,
  OkOrError,
  PagePoint,
  PendingApprovalsView,
  PrefillMessage,
  RenderErrorReport,
  SessionApprovalChange,
  SessionApprovalView,
  SessionEventMessage,
} from "./pageRecords.ts";

/** One operation: what a page passes, what the handler receives, and what it answers. */
export interface PageOperation<Args extends unknown[], Sent extends unknown[], Reply> {
  /** Only where the name of the operation doesn't give it. */
  channel?: string;
  /**
   * Turns the arguments of the page into the list that is sent. `renameSession("a", "b")` becomes
   * `[{ id: "a", title: "b" }]`, so its handler receives one object instead of two texts. The
   * result has to be a list even when it holds one value, because its elements are the handler's
   * arguments. `shaped` sets this and `request` leaves it out, in which case `Args` and `Sent` are
   * the same type.
   */
  shape?: (...args: Args) => Sent;
  /** A failed call completes with null. */
  nullOnFailure?: boolean;
  /** Never set; carries the type. */
  reply?: Reply;
}

/**
 * `keyof` may also yield numbers and symbols. Keeping only the strings lets the names go into
 * `Capitalize` and the template type that builds the `on…` methods of `PageApi`.
 */
type Names<Table> = Extract<keyof Table, string>;

/** A request whose arguments reach the handler as they are. */
function request<Args extends unknown[], Reply = unknown>(
  channel?: string,
): PageOperation<Args, Args, Reply> {
  // The type arguments vanish at run time, so most entries of the tables are just an empty object
  // and differ by their key alone. Without a channel the property is left out, and `channelOf`
  // then derives the channel from the key. An empty text counts as no channel.
  return channel ? { channel } : {};
}

/** A request whose arguments are put into another shape before they are sent. */
function shaped<Reply>() {
  // Two calls are needed because TypeScript can't take one type argument from the caller and infer
  // the others in the same call. The first call fixes `Reply`; the second infers `Args` and `Sent`
  // from the function. In `shaped<boolean>()((id: string) => [{ id }])` they become `[id: string]`
  // and `[{ id: string }]`. The spread in `[...Sent]` makes the compiler infer a tuple; with a
  // plain `Sent` it would infer an array of any length, and the handler's arguments would lose
  // their positions.
  return <Args extends unknown[], Sent extends unknown[]>(
    shape: (...args: Args) => [...Sent],
    channel?: string,
  ): PageOperation<Args, Sent, Reply> => (channel ? { shape, channel } : { shape });
}

/** An event with what comes along; with some there is nothing. */
interface PageEvent<Payload> {
  /** Never set; carries the type. */
  payload?: Payload;
}

/**
 * Without a type argument the payload is undefined, as for `newChat` and `liveCutSpeech`; a
 * listener for these may simply take no parameter.
 */
function event<Payload = undefined>(): PageEvent<Payload> {
  // Nothing about the payload exists at run time, so it isn't checked here. What counts is the key
  // in `pageEvents`, and the type is read back by `PayloadOf`.
  return {};
}

/** A new chat has no id yet and is named by the empty text. */
type OptionalId = string | null | undefined;

/**
 * A key is both the method name on `PageApi` and, where no channel is given, the source of the
 * channel, so renaming it changes both. `sessionApproval` derives `mivo:session-approval`, which
 * `setSessionApproval` names outright: both reach one channel, and only the presence of `mode`
 * tells reading from setting. The shapes treat missing values differently. `sessionModel` sends an
 * empty text for null and for undefined, while `setWorkingDirectory` does so only for an undefined
 * path and passes null on. `devData` and `devGlobalData` are written as casts because `request`
 * has no parameter for `nullOnFailure`.
 */
export const pageRequests = {
  // Windows
  windowIsMaximized: request<[], boolean>(),
  openExternal: request<[url: string], unknown>(),

  // Captures, turns and mini mode
  bootstrapOverlay: request<[], UnknownRecord>(),
  submit: request<[prompt: string, options?: { voice?: boolean }], true>(),
  cancel: request<[], true>(),
  followUp: request<[prompt: string, sessionId?: string | null, attachments?: ImageAttachment[]], boolean>(),
  startChat: request<
    [prompt: string, destination?: unknown, prefillKey?: string, attachments?: ImageAttachment[]],
    OkOrError
  >(),
  followUpSession: shaped<boolean>()((id: string, prompt: string, attachments?: ImageAttachment[]) => [
    { id, prompt, attachments },
  ]),
  captureAndChat: request<[prefill?: string]>(),
  startInvestigation: request<[incident: string], OkOrError>(),
  askAboutConnectorError: request<[connectorId: string], OkOrError>(),
  enterMini: request<[], true>(),
  exitMini: request<[], true>(),
  closeMini: request<[prefillKey?: string], true>(),
  clearTriggerOpener: request<[prefillKey: string], boolean>(),
  miniBootstrap: request<[], MiniBootstrap>(),
  triggerDraftBootstrap: request<[], PrefillMessage | null>(),
  pendingApprovals: request<[], PendingApprovalsView>(),
  miniSubmit: request<
    [prompt: string, prefillKey?: string],
    { ok: boolean; busy: boolean; error?: string }
  >(),
  warm: request<[], true>(),
  /** The task works where the next message of that session would; null stands for a new chat. */
  startBackground: request<
    [prompt: string, prefillKey?: string, attachments?: ImageAttachment[], sessionId?: string | null],
    OkOrError
  >(),
  stopJob: request<[id: string], true>(),
  answerAgentQuestion: request<[{ jobId: string; requestId: string; answer: unknown }], boolean>(),
  stop: request<[], true>(),

  // Approvals
  approve: shaped<boolean>()((id: string, always?: boolean) => [{ id, always }]),
  deny: shaped<boolean>()((id: string) => [{ id }]),
  report: shaped<boolean>()((id: string, aspect?: string | null) => [{ id, aspect }]),

  // Feedback and ratings
  openFeedback: request<[context?: UnknownRecord], true>(),
  submitFeedback: request<[report: UnknownRecord], UnknownRecord>(),
  reportRenderError: request<[report: RenderErrorReport]>(),
  sendToolFeedback: request<[rating: UnknownRecord], { ok: boolean }>("mivo:tool-feedback"),
  sendResponseFeedback: request<[rating: UnknownRecord], { ok: boolean }>("mivo:response-feedback"),

  // Sessions
  listSessions: request<[], SessionListRow[]>(),
  loadSession: request<[id: string], SessionLoadView>(),
  rewindFileChanges: shaped<FileRewindResult>()((id: string, turnId: string) => [{ id, turnId }]),
  sessionScreenshot: request<[id: string], { dataUrl: string | null }>(),
  inspectSession: request<[id: string]>(),
  exportSessionTrajectory: shaped<UnknownRecord>()((id: string, includeArtifacts?: boolean) => [
    { id, includeArtifacts },
  ]),
  turnDebug: shaped<TurnDebugView>()((id: string, kind: string, key: unknown) => [{ id, kind, key }]),
  renameSession: shaped<SessionListRow[]>()((id: string, title: string) => [{ id, title }]),
  archiveSession: request<[id: string], SessionListRow[]>(),
  unarchiveSession: request<[id: string], { sessions: SessionListRow[]; archived: SessionListRow[] }>(),
  listArchivedSessions: request<[], SessionListRow[]>(),
  searchSessions: request<
    [search: { query: string; requestId: string; limit?: number }],
    SessionSearchSummary
  >(),
  cancelSessionSearch: request<[requestId?: unknown], { ok: true }>(),
  deleteSession: request<[id: string]>(),
  triggerFromSession: request<[id: string]>(),

  // Triggers
  listTriggers: request<[]>(),
  saveTrigger: request<[trigger: UnknownRecord]>(),
  deleteTrigger: request<[id: string]>(),
  setTriggerBarHidden: request<[hidden: boolean]>(),
  pullTrigger: request<[id: string]>(),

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

  // Dictation, spoken replies and Live
  dictationPrepare: request<[]>(),
  dictationStart: request<[options?: UnknownRecord]>(),
  dictationStop: request<[], boolean>(),
  speakPlan: request<[text: string]>(),
  speakChunk: request<[payload: UnknownRecord]>(),
  liveStart: request<[]>(),
  liveEnd: request<[]>(),
  liveResume: request<[]>(),
  liveState: request<[]>(),
  liveSpoken: shaped<boolean>()((id: string) => [{ id }]),

  // Settings, account, remote devices, updates and feeds
  getSettings: request<[], SettingsSnapshot>(),
  saveSettings: request<[patch: UnknownRecord], SettingsSnapshot>(),
  setPrivacy: request<[choice: unknown], SettingsSnapshot>(),
  completeOnboarding: request<[answers?: UnknownRecord]>(),
  getCredit: request<[]>(),
  remoteStatus: request<[]>(),
  setRemote: request<[patch: UnknownRecord]>(),
  stopIncoming: request<[id?: unknown]>("mivo:remote-stop-incoming"),
  activityHistoryStatus: request<[]>(),
  activityHistoryPause: request<[choice?: unknown]>(),
  activityHistoryResume: request<[]>(),
  activityHistoryClear: request<[choice?: unknown]>(),
  installUpdate: request<[]>(),
  feedsStatus: request<[]>(),
  checkFeeds: request<[]>("mivo:feeds-check"),
  updateFeedItem: request<[key: string]>("mivo:feeds-update"),
  systemScan: request<[]>(),

  // Model, effort, approval mode and working folder
  sessionModel: shaped<SessionModelView>()((id?: OptionalId) => [id ?? ""]),
  setSessionModel: shaped<SessionModelView>()((id: OptionalId, model: string) => [{ id, model }]),
  setSessionEffort: shaped<SessionModelView>()((id: OptionalId, effort: string) => [{ id, effort }]),
  sessionApproval: shaped<SessionApprovalView>()((id?: OptionalId): [{ id: string; mode?: string }] => [
    { id: id ?? "" },
  ]),
  setSessionApproval: shaped<SessionApprovalChange>()(
    (id: OptionalId, mode: string) => [{ id, mode }],
    "mivo:session-approval",
  ),
  workingDirectory: shaped<WorkingFolderView>()((options?: UnknownRecord | null) => [options ?? {}]),
  setWorkingDirectory: shaped<WorkingFolderView>()((path?: string | null, options?: UnknownRecord | null) => [
    path === undefined ? "" : path,
    options ?? {},
  ]),
  gitContext: request<[folder?: string], GitContext | null>(),
  detectHarnesses: request<[]>(),

  // Tools, connectors and catalogs
  listTools: request<[], UnknownRecord[]>(),
  toolPredictions: request<[]>(),
  tryTool: request<[entry: UnknownRecord]>(),
  listConnectors: request<[]>(),
  runtimeComposition: request<[]>(),
  refreshConnectors: request<[]>(),
  connectConnector: request<[id: string]>(),
  disconnectConnector: request<[id: string]>(),
  setConnectorClient: request<[id: string, clientId: string, clientSecret?: string]>(),
  setConnectorConfig: request<[id: string, values: UnknownRecord]>(),
  catalogList: request<[query?: UnknownRecord]>(),
  catalogSync: request<[]>(),
  catalogAdd: request<[source: { label: string; url: string }]>(),
  catalogRemove: request<[sourceId: string]>(),
  catalogPlanInstall: request<[ref: unknown]>(),
  catalogInstall: request<[plan: unknown]>(),
  catalogPlanRemove: request<[ref: unknown]>(),
  catalogUninstall: request<[plan: unknown]>(),
  catalogGrantConfinementOverride: request<[keyId: string]>(),
  catalogRevokeConfinementOverride: request<[keyId: string]>(),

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

  // Toolbelts
  listToolbelts: request<[]>("mivo:toolbelts-list"),
  createToolbelt: request<[input: UnknownRecord]>("mivo:toolbelt-create"),
  renameToolbelt: request<[input: UnknownRecord]>("mivo:toolbelt-rename"),
  deleteToolbelt: request<[input: unknown]>("mivo:toolbelt-delete"),
  addToolbeltTool: request<[input: UnknownRecord]>("mivo:toolbelt-add-tool"),
  removeToolbeltTool: request<[input: UnknownRecord]>("mivo:toolbelt-remove-tool"),
  reorderToolbeltTools: request<[input: UnknownRecord]>("mivo:toolbelt-reorder"),
  setToolbeltAskOnInstall: request<[input: unknown]>("mivo:toolbelt-set-ask-on-install"),
  resolveToolbeltInstallPrompt: request<[input: unknown]>("mivo:toolbelt-resolve-install-prompt"),

  // Jobs, home, usage and developer data
  listJobs: request<[]>("mivo:jobs-list"),
  suggestionFeed: request<[]>(),
  suggestionOutcome: request<[id: string, accepted: boolean], boolean>(),
  trending: request<[]>(),
  toolUsage: request<[]>(),
  usageSummary: request<[range: { days: number }]>(),
  devData: { nullOnFailure: true } as PageOperation<[], [], unknown>,
  devGlobalData: { nullOnFailure: true } as PageOperation<[], [], unknown>,

  // Notifications
  notificationsFeed: request<[]>(),
  markNotificationsSeen: request<[through: unknown]>("mivo:notifications-seen"),

  // Sign-in
  login: request<[]>("mivo:login-start"),
  cancelLogin: request<[], true>("mivo:login-cancel"),
  logout: request<[], SettingsSnapshot>(),

  // Ambient overlay
  ambientRun: request<[prompt: string, destination?: unknown], boolean>(),
  ambientSuggestions: request<[]>(),
  setAmbient: request<[enabled: boolean], boolean>(),
  ambientInteractive: request<[interactive: boolean], boolean>(),
};

/** Messages of a page that nobody answers. */
export const pageMessages = {
  windowMinimize: request<[], void>(),
  windowMaximizeToggle: request<[], void>(),
  windowClose: request<[], void>(),
  popupAppMenu: request<[position?: Partial<PagePoint>], void>(),
  dictationAudio: request<[chunk: Uint8Array], void>(),
};

/** What the main process answers although the `mivo` object has no operation for it. */
export const hiddenRequests = {
  hookApprovals: request<[id: string]>(),
};

/** What the main process hears only from tests. */
export const testMessages = {
  liveUtterance: request<[text: string], void>(),
  testWindowRect: request<[area: PagePoint & { width: number; height: number }], void>(),
};

/** What the main process tells the windows; a page hears `busy` with `onBusy`. */
export const pageEvents = {
  event: event<SessionEventMessage>(),
  miniError: event<{ text: string }>(),
  busy: event<BusyState>(),
  approval: event<ApprovalRequest>(),
  approvalResolved: event<ApprovalResolvedMessage>(),
  jobs: event<JobsSnapshot>(),
  suggestions: event<{ suggestions: unknown[]; feed: unknown[] }>(),
  settingsChanged: event<SettingsSnapshot>(),
  sessionsChanged: event<{ sessions: SessionListRow[] }>(),
  sessionSearchResults: event<SessionSearchBatch>(),
  sessionApprovalChanged: event<SessionApprovalView & { id: string }>(),
  triggersChanged: event<{ triggers: UnknownRecord[] }>(),
  triggerDraftResolved: event<{ token: string; status: string }>(),
  composerPrefill: event<PrefillMessage>(),
  miniPrefill: event<PrefillMessage>(),
  showSettings: event(),
  showTools: event(),
  newChat: event(),
  showFeedback: event<UnknownRecord>(),
  windowMaximized: event<boolean>(),
  ambient: event<{ suggestions: unknown[]; layout: unknown }>(),
  connectorsChanged: event<unknown>(),
  toolbeltsChanged: event<unknown>(),
  toolbeltInstallPrompt: event<{ tools: unknown[] }>(),
  hookChanged: event<{
    /**
     * Tells whether the hook itself or one of its runs changed. The type doesn't tie the other
     * fields to it: checking for "invocation" doesn't make `invocationId` certain for the
     * compiler, so a listener has to test that too.
     */
    kind: "hook" | "invocation";
    /**
     * Present for both kinds, so a listener can find the hook concerned without looking at `kind`
     * first.
     */
    hookId: string;
    invocationId?: string;
    action?: string;
  }>(),
  routineCatalogChanged: event<{ catalog: unknown }>(),
  feedsChanged: event<unknown>(),
  notifications: event<unknown>(),
  updateAvailable: event<unknown>(),
  loginPending: event<{
    /**
     * Shown to the user together with `verificationUri`, as in a sign-in where a code is entered
     * on a web page. This event comes while that is still open; the result follows in `loginDone`.
     */
    userCode: string;
    verificationUri: string;
    expiresIn: number;
    /**
     * Milliseconds, as the name says. `expiresIn` beside it names no unit, so don't assume that
     * they share one.
     */
    handoffDelayMs: number;
  }>(),
  loginDone: event<UnknownRecord>(),
  remotePresence: event<UnknownRecord>(),
  liveState: event<unknown>(),
  liveSpeak: event<unknown>(),
  liveCutSpeech: event(),
  dictation: event<unknown>(),
};

/**
 * Taken from the table, so a new entry there adds its method to `PageApi` at once. Entries of
 * `hiddenRequests` stay out, which is why pages get no method for `hookApprovals`.
 */
export type RequestName = Names<typeof pageRequests>;
/**
 * Kept apart from the requests because `PageApi` gives these methods no promise. Moving an entry
 * from one table to the other changes what its callers get back.
 */
export type MessageName = Names<typeof pageMessages>;
/**
 * The bare names, without the `on` that pages see: `settingsChanged` is heard with
 * `onSettingsChanged`. `channelOf` takes the bare name as well.
 */
export type EventName = Names<typeof pageEvents>;
/** What can have a handler in the main process. */
export type HandledName = RequestName | Names<typeof hiddenRequests>;
/** What can have a listener there. */
export type HeardName = MessageName | Names<typeof testMessages>;

/**
 * Joins the four tables so that one lookup serves requests, messages, hidden requests and test
 * messages. A name should stand in only one of them, since a shared key would get the intersection
 * of both entries as its type. `pageEvents` stays out: `liveState` is both a request and an event,
 * and the two entries carry different types.
 */
type Operations = typeof pageRequests & typeof pageMessages & typeof hiddenRequests & typeof testMessages;
/**
 * The condition is what allows `Name` to be unconstrained: the compiler accepts the index only
 * after it knows that the name is a key. A union of names gives the union of their operations.
 */
type OperationOf<Name> = Name extends keyof Operations ? Operations[Name] : never;

/** What a page passes to an operation. */
export type PageArgs<Name> =
  OperationOf<Name> extends PageOperation<infer Args, infer _Sent, infer _R> ? Args : never;
/** What reaches the operation's handler. */
export type SentArgs<Name> =
  OperationOf<Name> extends PageOperation<infer _Args, infer Sent, infer _R> ? Sent : never;
/**
 * Reads the type that `reply` carries, before `PageApi` wraps it in a promise: for `renameSession`
 * it is `SessionListRow[]`. Entries that name no reply, such as `listTriggers`, give `unknown`, so
 * a page must check the value before using it. `nullOnFailure` adds no null to the type; the two
 * entries that set it answer `unknown`, which covers null.
 */
export type ReplyOf<Name> =
  OperationOf<Name> extends PageOperation<infer _Args, infer _Sent, infer R> ? R : never;

/**
 * The constraint makes the compiler reject a name that isn't in `pageEvents`.
 * `PayloadOf<"windowMaximized">` is `boolean`, and `PayloadOf<"showSettings">` is `undefined`.
 */
export type PayloadOf<Name extends EventName> =
  (typeof pageEvents)[Name] extends PageEvent<infer Payload> ? Payload : never;

/** The one object through which a page reaches the main process. */
export type PageApi = {
  /** The operating system, as "darwin", "win32" or "linux". */
  readonly platform: string;
} & { readonly [N in RequestName]: (...args: PageArgs<N>) => Promise<ReplyOf<N>> } & {
  /**
   * Returns nothing, so a caller can't wait for the message to arrive or learn that it failed.
   * Something that needs an answer belongs in `pageRequests`.
   */
  readonly [N in MessageName]: (...args: PageArgs<N>) => void;
} & {
  /** Hears an event until the returned function is called. */
  readonly [N in EventName as `on${Capitalize<N>}`]: (handler: (payload: PayloadOf<N>) => void) => () => void;
};

/**
 * Only these two tables are searched for a given channel. `hiddenRequests` and `testMessages` name
 * none, so theirs are derived; a channel written there would have no effect in `channelOf`. The
 * loose type allows a lookup with names that aren't keys here, such as those of events.
 */
const operations: Record<string, { channel?: string }> = { ...pageRequests, ...pageMessages };

/** The channel of a request, a message or an event. */
export function channelOf(name: HandledName | HeardName | EventName): string {
  // The test for an own property keeps names that every object inherits, such as `constructor`,
  // from being taken for an entry. Most event names aren't found and leave `given` undefined.
  // `liveState` is found, as the request of that name, but has no channel there, so request and
  // event share `mivo:live-state`. An event named like a request with its own channel would take
  // over that channel.
  const given = Object.hasOwn(operations, name) ? operations[name]?.channel : undefined;
  // A given channel wins; otherwise a hyphen and the small letter replace each capital. `stopJob`
  // becomes `mivo:stop-job`, `busy` becomes `mivo:busy`, and `checkFeeds` keeps its given
  // `mivo:feeds-check` instead of `mivo:check-feeds`. Two capitals in a row would get a hyphen
  // each, and a leading capital would put one right after the colon, so keys begin with a small
  // letter.
  return given ?? `mivo:${name.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`)}`;
}
