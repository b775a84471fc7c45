/**
 * What the runners of turns use of the rest of the program. The settings, the model client and the tools are replaced
 * while the program runs, so that all three are asked for each time. What a program doesn't have is left out; every
 * hook may fail, and turns go on without it.
 */

import type { UnknownRecord } from "../../../common/records.ts";
import type { DesktopContext } from "../../../common/sessions/desktopContext.ts";
import type { SessionEvent, StoredEvent } from "../../../common/sessions/sessionEvent.ts";
import type { SessionStart } from "../../../common/sessions/sessionRows.ts";
import type { StoredSettings } from "../../../common/settings/settings.ts";
import type { ToolRegistry } from "../../../common/tools/toolRegistry.ts";
import type { ModelClient } from "../../core/model/modelClient.ts";
import type { SessionStore } from "../../core/sessions/sessionStore.ts";
import type { FileSnapshotStore } from "../../core/sessions/snapshots/fileSnapshots.ts";
import type { Instincts } from "../../tools/registry/toolRanking.ts";
import type { McpPromptTemplate } from "../prompt/promptTemplates.ts";
import type { OfferedConnector } from "../state/connectorOffers.ts";
import type { TurnCapabilities } from "../state/turnRequest.ts";
import type { ChatSession } from "./chatSession.ts";
import type { MemorySignature, TurnMemory } from "./turnMemory.ts";

/** A picture of the screen with the window that was in front. */
export interface TurnCapture {
  context: DesktopContext;
  dataUrl: string;
  png?: Uint8Array | null;
  thumbnail?: string;
}

export interface NewSession {
  capture?: TurnCapture | null;
  context: DesktopContext;
  meta?: SessionStart;
  model?: string;
  ephemeral?: boolean;
  /** Tells the chat window that the session began. */
  announce?: boolean;
}

export interface TurnServices {
  settings(): StoredSettings;
  client(): ModelClient;
  registry(): ToolRegistry;
  sessions: SessionStore;
  snapshots?: FileSnapshotStore;
  home: string;
  userDataDir: string;
  capabilities: TurnCapabilities;
  /** The desktop without a capture. */
  baseContext(): DesktopContext;
  createSession(session: NewSession): string;
  /** Stores a row and shows it. Rows of a chat's own turns name the chat; it hears of others before its next prompt. */
  appendEvent(sessionId: string, event: SessionEvent, session?: ChatSession): void;
  /** A turn begins in a session; answers how to end it. Throws when one runs there already, as for another device. */
  beginTurn?(sessionId: string): () => void;
  /** Whether one runs there now. */
  isWorking?(sessionId: string): boolean;
  traceModel(): boolean;
  log(text: string): void;
  /** Telemetry; never fails. */
  record(event: string, fields?: UnknownRecord): void;
  recordTurnException(error: unknown, place: string): void;
  /** Watches the events of one turn for the tools that it runs; telemetry as well. */
  toolInvocationRecorder?(): (event: SessionEvent) => void;

  memory?: MemoryHooks;
  connectors?: ConnectorHooks;
  suggestions?: SuggestionHooks;
  /** The programs that were found on this machine. */
  installed?(): string[];
  routineSkill?(tools: ReadonlySet<string>): UnknownRecord | null;
}

/** What is known from before. */
export interface MemoryHooks {
  /** Null when it can't be opened. */
  sessions: TurnMemory | null;
  instincts?(signature: MemorySignature | null, precedents: unknown[]): Instincts | null;
  /** What telemetry may tell of an ask with the decisions on its calls. */
  askFields?(signature: MemorySignature | null, context: DesktopContext): UnknownRecord;
  /** What the user did lately that has to do with the prompt; empty when nobody keeps that. */
  activityText?(prompt: string): string;
}

export interface ConnectorHooks {
  /** The prompt templates of those that are connected. */
  prompts(): McpPromptTemplate[];
  /** All that the user could connect. */
  catalog(): readonly OfferedConnector[];
  /** Tries to connect those again that found no network. */
  retryUnreached?(): void;
}

/** What is proposed to the user before and after a turn. */
export interface SuggestionHooks {
  /** Whether what a place last showed was taken; for telemetry. */
  outcome?(surface: string, prompt: string): UnknownRecord | null;
  /** What could come next after a session's last turn. */
  nextActions(events: StoredEvent[]): unknown[];
  refresh?(): void;
}
