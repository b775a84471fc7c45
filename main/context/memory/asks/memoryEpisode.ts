/** What memory keeps of a finished turn. */
import { isRecord, textOf } from "../../../../common/records.ts";

export interface MemoryEpisode {
  /** When the turn ended. */
  ts: number;
  coarseKey: string;
  fullKey: string;
  keywords: string[];
  intent: string;
  /** Each once. */
  tools: string[];
  /** "accepted", "completed", "stopped", "rejected" or "error". */
  outcome: string;
  /** Where its commands ran. */
  cwd: string | null;
  /** The chat that the turn belongs to; older episodes don't tell. */
  sessionId?: string;
  origin?: unknown;
  usage?: unknown;
  skillId?: string;
  skillVersion?: string;
  /** Nobody watched the run. */
  unattended: boolean;
  [field: string]: unknown;
}

/** A stored episode, or null when the record is none. What isn't known is kept. */
export function normalizeEpisode(value: unknown): MemoryEpisode | null {
  if (!isRecord(value) || typeof value.ts !== "number") return null;
  return {
    ...value,
    ts: value.ts,
    coarseKey: textOf(value.coarseKey),
    fullKey: textOf(value.fullKey),
    keywords: texts(value.keywords),
    intent: textOf(value.intent),
    tools: texts(value.tools),
    outcome: textOf(value.outcome),
    cwd: typeof value.cwd === "string" ? value.cwd : null,
    sessionId: textOf(value.sessionId) || undefined,
    unattended: value.unattended === true,
  };
}

export function texts(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((entry) => typeof entry === "string") : [];
}

export function isSuccessful({ outcome }: Pick<MemoryEpisode, "outcome">): boolean {
  return outcome === "accepted" || outcome === "completed";
}

/** Whether somebody watched the run. Only such runs tell what the user does. */
export function isAttendedEpisode({ unattended, origin, surface }: Partial<MemoryEpisode>): boolean {
  if (unattended === true) return false;
  if (isRecord(origin) && origin.surface === "hook") return origin.attended === true;
  return surface !== "hook";
}
