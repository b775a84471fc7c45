/** Keeps the learned preferences in step with the user's account, so that they are the same on every machine. */
import { isRecord, type UnknownRecord } from "../../../common/records.ts";
import { type HttpFetch, pooledFetch, safeHeaders } from "../../core/http/httpPool.ts";
import {
  type LearnedPreferences,
  mergeLearnedPreferences,
  normalizeLearnedPreferences,
} from "./learnedPreferences.ts";

/** What the account keeps for the agent; only `settings.learnedPreferences` is changed here. */
export interface AgentState {
  settings: UnknownRecord;
  tools: UnknownRecord;
  connectors: UnknownRecord;
  triggers: UnknownRecord;
}

export interface ConsoleAccess {
  /** The console's address. */
  base: string;
  managementToken: string;
  fetchFn?: HttpFetch;
}

export interface PreferenceSyncResult {
  status: "synced" | "unchanged" | "unavailable";
  preferences: LearnedPreferences;
}

const requestTimeoutMs = 30_000;
const strongTag = /^"[^"\\]+"$/;

/** Null when the console doesn't tell the whole state, or not of which version it is. */
export async function fetchAgentState(
  access: ConsoleAccess,
): Promise<{ etag: string; state: AgentState } | null> {
  const response = await askConsole(access, {});
  const etag = response.headers.get("etag") ?? "";
  if (!response.ok || !strongTag.test(etag)) return null;
  const answer: unknown = await response.json();
  const state = isRecord(answer) && isRecord(answer.state) ? answer.state : {};
  const { settings, tools, connectors, triggers } = state;
  if (!isRecord(settings) || !isRecord(tools) || !isRecord(connectors) || !isRecord(triggers)) return null;
  return { etag, state: { settings, tools, connectors, triggers } };
}

/** Replaces the state, unless somebody changed it since it was fetched. */
export async function putAgentState({
  etag,
  state,
  ...access
}: ConsoleAccess & { etag: string; state: AgentState }): Promise<"written" | "conflict" | "unavailable"> {
  const { ok, status } = await askConsole(access, {
    method: "PUT",
    headers: { "Content-Type": "application/json", "If-Match": etag },
    body: JSON.stringify({ state }),
  });
  if (ok) return "written";
  return status === 409 ? "conflict" : "unavailable";
}

function askConsole(
  { base, managementToken, fetchFn = pooledFetch }: ConsoleAccess,
  request: { method?: string; headers?: Record<string, string>; body?: string },
): Promise<Response> {
  const headers = {
    Authorization: `Bearer ${managementToken}`,
    Accept: "application/json",
    ...request.headers,
  };
  return fetchFn(`${base}/api/agent/state`, {
    ...request,
    headers: safeHeaders(headers),
    signal: AbortSignal.timeout(requestTimeoutMs),
  });
}

export interface PreferenceSyncOptions {
  consoleUrl: string;
  managementToken: string;
  load(): unknown;
  save(preferences: LearnedPreferences): unknown;
  fetchFn?: HttpFetch;
}

/** Never fails. What was learned here is saved before it is sent. */
export async function syncLearnedPreferences(options: PreferenceSyncOptions): Promise<PreferenceSyncResult> {
  const { consoleUrl, managementToken, fetchFn } = options;
  const local = normalizeLearnedPreferences(options.load());
  const unavailable: PreferenceSyncResult = { status: "unavailable", preferences: local };
  const base = consoleUrl.trim().replace(/(?<!\/)\/+$/, "");
  if (!base || !managementToken) return unavailable;
  const access = { base, managementToken, fetchFn };
  try {
    // Once more after another machine was faster.
    for (let attempt = 0; attempt < 2; attempt++) {
      const found = await fetchAgentState(access);
      if (!found) return unavailable;
      const { etag, state } = found;
      const remote = normalizeLearnedPreferences(state.settings.learnedPreferences);
      const preferences = mergeLearnedPreferences(local, remote);
      if (!isSame(preferences, local)) await options.save(preferences);
      if (isSame(preferences, remote)) return { status: "unchanged", preferences };
      const settings = { ...state.settings, learnedPreferences: preferences };
      const written = await putAgentState({ ...access, etag, state: { ...state, settings } });
      if (written === "written") return { status: "synced", preferences };
      if (written === "unavailable") return unavailable;
    }
  } catch {
    // Without the console, every machine goes on with what it has.
  }
  return unavailable;
}

function isSame(one: LearnedPreferences, other: LearnedPreferences): boolean {
  return JSON.stringify(one) === JSON.stringify(other);
}
