/** What turns ask of the program's memory of earlier sessions. */

import type { UnknownRecord } from "../../../common/records.ts";
import type { DesktopContext } from "../../../common/sessions/desktopContext.ts";
import type { EffortMetadata } from "../loop/effortTurn.ts";
import type { UsageSnapshot } from "../state/usageMeter.ts";
import type { ToolCallObservation } from "./toolCallRecorder.ts";

/**
 * What an ask is about and where it was made, by which memory finds it again. All texts are folded and in lower case, and
 * hold no secrets.
 */
export interface MemorySignature {
  app: string;
  titlePattern: string;
  /** The ask without its closing punctuation. */
  intent: string;
  keywords: string[];
  /** Those of the ask's questions; all of them when it asks none. */
  questionKeywords: string[];
  /** The window that the ask was made in. */
  coarseKey: string;
  /** The same with the ask. */
  fullKey: string;
}

/** Where work like this is usually done. */
export type DestinationChoice =
  | { mode: "none" }
  | { mode: "preselect"; locator: string; path: string | null; record?: unknown }
  | { mode: "split"; candidates: { locator: string; share: number }[] };

export interface IntentReading {
  reading: string;
  tools: string[];
  weight: number;
}

export interface RetrievalOptions {
  /** Null: there is no choice. Left out: it is looked for. */
  preselect?: DestinationChoice | null;
  /** Where the turn works: of no other folder it is told that it works there. */
  folder?: string;
  /** Whether the turn has a tool. */
  offers?(tool: string): boolean;
}

export interface RetrievalSlice {
  text: string;
  /** Numbers of lines served. */
  served: { destinations: number; [kind: string]: number };
  /** Similar work, which the text tells of. */
  precedents: unknown[];
}

export interface TurnEpisode {
  sessionId: string;
  signature: MemorySignature;
  tools: string[];
  outcome: "completed" | "stopped" | "error";
  cwd: string | null;
  observations: ToolCallObservation[];
  context: DesktopContext;
  origin?: unknown;
  unattended?: boolean;
  usage: UsageSnapshot;
  effort?: EffortMetadata;
  skill?: UnknownRecord;
}

export interface TurnMemory {
  signatureFor(ask: { frontApp: string; windowTitle: string; intent: string; home: string }): MemorySignature;
  recall(signature: MemorySignature): { precedents: unknown[] };
  /** What a vague ask has always meant here; null when that isn't clear. */
  usualReading(signature: MemorySignature): string | null;
  /** What an ask may mean, when it could be several things. */
  ambiguity(signature: MemorySignature, precedents: unknown[]): IntentReading[];
  isVague(signature: MemorySignature): boolean;
  /** Nothing but greetings, thanks, yes or no. */
  isSmallTalk(signature: MemorySignature): boolean;
  /** Where something was done last in this window. */
  resolveCwd(signature: MemorySignature): string | null;
  /** The repository whose name stands in the ask, if it is the only one that the user works in. */
  namedRepository(signature: MemorySignature): string | null;
  destinationForIntent(signature: MemorySignature, options?: { isDraft?: boolean }): DestinationChoice;
  verifyDestination(locator: string): { locator: string } | null;
  retrieval(signature: MemorySignature, options: RetrievalOptions): RetrievalSlice;
  record(episode: TurnEpisode): unknown;
}
