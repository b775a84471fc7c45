/**
 * The private record of which window was in front, on macOS and only while the user wants it. Nothing here fails: what
 * goes wrong is logged, and told where the user looks.
 */
import { errorText } from "../../../common/records.ts";
import type {
  ActivityHistoryCleared,
  ActivityHistoryStatus,
} from "../../../common/settings/activityHistory.ts";
import type { StoredSettings } from "../../../common/settings/settings.ts";
import { createActivityHistoryCollector, type Repeat, unrefInterval } from "./activityHistoryCollector.ts";
import { ActivityHistoryStore, type StoredActivity } from "./activityHistoryStore.ts";
import { activityRetrieval } from "./activityRetrieval.ts";
import type { FrontWindow } from "./recordedApps.ts";

export interface ActivityHistoryServiceOptions {
  rootDir: string;
  platform: NodeJS.Platform;
  power: ScreenLock;
  getSettings(): Pick<StoredSettings, "activityHistoryEnabled" | "activityHistoryApps">;
  /** The window in front; left out where nothing can tell it. */
  readContext?(): Promise<FrontWindow | null>;
  isMivoForeground(): boolean;
  log(text: string): void;
  now?: () => number;
  repeat?: Repeat;
}

/** What is asked of the desktop's power monitor. */
export interface ScreenLock {
  idleState(idleSeconds: number): string;
  on(event: "screenLocked" | "screenUnlocked", listener: () => void): () => void;
}

export interface ActivityHistoryService {
  /** Follows the settings. */
  sync(): void;
  pause(): ActivityHistoryStatus;
  resume(): ActivityHistoryStatus;
  clear(): ActivityHistoryCleared;
  status(): ActivityHistoryStatus;
  /** What of the record has to do with a prompt; empty when nothing does. */
  text(prompt: string): string;
  dispose(): void;
}

const hourMs = 3_600_000;
const maxPromptCharacters = 4096;
const unavailable = "Activity History is unavailable.";

export function createActivityHistoryService(options: ActivityHistoryServiceOptions): ActivityHistoryService {
  const { platform, getSettings, log, now = Date.now, repeat = unrefInterval } = options;
  const isMac = platform === "darwin";
  const enabled = () => isMac && getSettings().activityHistoryEnabled === true;
  const warn = (what: string, error: unknown) => log(`morvane-mivo: ${what}: ${errorText(error)}`);
  let isPaused = false;
  let parts = isMac ? setUp() : null;
  let prunedAt = Number.NEGATIVE_INFINITY;

  function setUp() {
    const { rootDir, power, readContext, isMivoForeground } = options;
    if (!readContext) return null;
    try {
      const store = new ActivityHistoryStore(rootDir);
      let isLocked = false;
      const collector = createActivityHistoryCollector({
        store,
        contextReader: readContext,
        isWanted: () => enabled() && !isPaused,
        isScreenLocked: () => isLocked || isScreenLocked(power),
        isMivoForeground,
        includeOnlyApps: () => getSettings().activityHistoryApps ?? [],
        now,
        repeat,
      });
      const ends = [
        power.on("screenLocked", () => {
          isLocked = true;
          collector.invalidatePolls();
        }),
        power.on("screenUnlocked", () => {
          isLocked = false;
        }),
        repeat(prune, hourMs),
        collector.stop,
      ];
      return { store, collector, end: () => ends.forEach((end) => void end()) };
    } catch (error) {
      warn("Activity History unavailable", error);
      return null;
    }
  }

  function prune(): void {
    if (now() - prunedAt < hourMs) return;
    prunedAt = now();
    parts?.store.prune({ now: now() });
  }

  function sync(): void {
    if (enabled() && !isPaused) {
      prune();
      parts?.collector.start();
    } else parts?.collector.stop();
  }

  function setPaused(paused: boolean): ActivityHistoryStatus {
    if (parts) isPaused = paused;
    sync();
    return status();
  }

  function status(): ActivityHistoryStatus {
    const flags = {
      available: parts !== null,
      enabled: enabled(),
      paused: isPaused,
      running: parts?.collector.running() ?? false,
    };
    const nothing: StoredActivity = { rowCount: 0, spanCount: 0, newestTs: null };
    if (!parts) {
      return {
        ...flags,
        ...nothing,
        reason: isMac ? unavailable : "Activity History is only available on macOS.",
      };
    }
    prune();
    try {
      return { ...flags, ...parts.store.status() };
    } catch {
      return { ...flags, ...nothing, reason: "Activity History status is unavailable." };
    }
  }

  function clear(): ActivityHistoryCleared {
    if (!parts) return { ok: false, status: status(), error: unavailable };
    parts.collector.invalidatePolls();
    const ok = parts.store.clear();
    return { ok, status: status(), ...(!ok && { error: "Activity History could not be cleared" }) };
  }

  function text(prompt: string): string {
    if (!parts || !enabled()) return "";
    try {
      prune();
      const extendCurrent = parts.collector.canExtendCurrentSpan();
      return activityRetrieval(parts.store, {
        prompt: prompt.slice(0, maxPromptCharacters),
        now: now(),
        extendCurrent,
      }).text;
    } catch (error) {
      warn("Activity History retrieval skipped", error);
      return "";
    }
  }

  prune();
  sync();
  return {
    sync,
    pause: () => setPaused(true),
    resume: () => setPaused(false),
    clear,
    status,
    text,
    dispose() {
      parts?.end();
      parts = null;
    },
  };
}

/** Somebody else may be at a locked machine, and what they do mustn't be recorded. */
function isScreenLocked(power: ScreenLock): boolean {
  try {
    return power.idleState(1) === "locked";
  } catch {
    return true;
  }
}
