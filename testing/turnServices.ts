/** What runners of turns use of the program: sessions in a folder, a model service, and the decider of the desktop. */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { StoredEvent } from "../common/sessions/sessionEvent.ts";
import { settingsStoreDefaults } from "../common/settings/settingDefaults.ts";
import type { StoredSettings } from "../common/settings/settings.ts";
import type { ToolRegistry } from "../common/tools/toolRegistry.ts";
import { ModelClient } from "../main/core/model/modelClient.ts";
import { SessionStore } from "../main/core/sessions/sessionStore.ts";
import { buildToolRegistry } from "../main/tools/registry/toolAssembly.ts";
import { type ApprovalDeciderService, createApprovalDecider } from "../main/turn/approval/approvalDecider.ts";
import { DenialMemory } from "../main/turn/approval/denialMemory.ts";
import type { ApprovalDecision, ApprovalFields } from "../main/turn/approval/pendingApprovals.ts";
import type { TurnEpisode, TurnMemory } from "../main/turn/runners/turnMemory.ts";
import type { MemoryHooks, TurnServices } from "../main/turn/runners/turnServices.ts";

/**
 * A service given here replaces the default one of the same name; the fields below shape the
 * defaults instead.
 */
export interface TestTurnOptions extends Partial<TurnServices> {
  /** The user's home, in which the sessions are kept too. Another start on the same folder finds them again. */
  home: string;
  baseUrl: string;
  tools?: ToolRegistry;
  changes?: Partial<StoredSettings>;
  /** The user's word on a call. */
  answer?: (asked: ApprovalFields) => ApprovalDecision;
}

/**
 * The arrays asked and logged are live: they go on filling as turns run, so read them after the
 * turn in question.
 */
export interface TestTurns {
  services: TurnServices;
  decider: ApprovalDeciderService;
  /** What the user was asked, oldest first. */
  asked: ApprovalFields[];
  logged: string[];
  events(sessionId: string, type?: string): StoredEvent[];
}

/**
 * Builds the services first and the decider from them, so that a replaced registry, settings or
 * record reaches the decider too. The default services and the decider share one settings object
 * and one session store.
 */
export function testTurns({
  home,
  baseUrl,
  tools = buildToolRegistry(),
  changes = {},
  answer = () => ({ verdict: "run" }),
  ...others
}: TestTurnOptions): TestTurns {
  // The allowlist needs a new array, because saveAllowlist pushes into it. Without one, a rule
  // saved in one test would land in the shared defaults and show up in the next.
  const settings: StoredSettings = { ...settingsStoreDefaults, allowlist: [], ...changes };
  const sessions = new SessionStore(join(home, ".sessions"));
  const client = new ModelClient({ baseUrl, apiKey: "key", sleepFn: async () => {} });
  const asked: ApprovalFields[] = [];
  const logged: string[] = [];
  const log = (text: string) => void logged.push(text);
  const services: TurnServices = {
    settings: () => settings,
    client: () => client,
    registry: () => tools,
    sessions,
    home,
    userDataDir: home,
    capabilities: {},
    baseContext: () => ({ platform: "linux", home, frontApp: "", windowTitle: "" }),
    createSession: ({ meta }) => sessions.create(meta),
    appendEvent: (id, event) => void sessions.append(id, event),
    traceModel: () => false,
    log,
    record: () => {},
    // Failures of turns end up among the logged lines: new Error("x") is kept as "Error: x".
    recordTurnException: (error) => log(String(error)),
    ...others,
  };
  const decider = createApprovalDecider({
    registry: services.registry,
    loadSettings: services.settings,
    // Changes the settings in place. The default settings() hands out this same object, so a rule
    // saved during one call is there when the next is decided.
    saveAllowlist: (rules) => void settings.allowlist.push(...rules),
    envAuto: () => false,
    log,
    record: services.record,
    denials: new DenialMemory(),
    // Denied approvals are read from and written to the session store, under the session's id,
    // whereas the DenialMemory above is new with each start.
    deniedApprovals: (id) => sessions.deniedApprovals(id),
    rememberDeniedApproval: (id, key) => void sessions.rememberDeniedApproval(id, key),
    showApprovalSurface: () => {},
    // The question is noted before it is answered, so it stays in asked even if answer throws,
    // which then rejects the promise.
    async requestApproval(fields) {
      asked.push(fields);
      return answer(fields);
    },
  });
  return {
    services,
    decider,
    asked,
    logged,
    // Reads the transcript from disk at each call, one JSON event per line. A line break at the
    // end leaves an empty last piece, which JSON.parse would refuse, so empty pieces are dropped
    // first. Without a type, all events are given.
    events: (id, type) =>
      readFileSync(sessions.transcriptPath(id) ?? "", "utf8")
        .split("\n")
        .filter(Boolean)
        .map((line): StoredEvent => JSON.parse(line))
        .filter((event) => !type || event.type === type),
  };
}

/** A memory that knows nothing and keeps what finished turns did. */
export function episodeMemory(): { episodes: TurnEpisode[]; memory: MemoryHooks } {
  const episodes: TurnEpisode[] = [];
  // Only these two members exist, which is why the cast has to go through unknown; code that uses
  // more of the memory needs them added here.
  const known = { signatureFor: () => ({}), record: (episode: TurnEpisode) => episodes.push(episode) };
  return { episodes, memory: { sessions: known as unknown as TurnMemory } };
}
