/** Listens for the events of all hooks that are on. */
import { setTimeout } from "node:timers/promises";
import { isDeepStrictEqual } from "node:util";
import type { HookSource } from "../../../common/hooks/hookSource.ts";
import { errorText } from "../../../common/records.ts";
import { attempt } from "../../turn/state/attempt.ts";
import { type CloseOptions, openFileCreatedSource } from "./fileCreatedSource.ts";
import { folderIdentity } from "./folderIdentity.ts";
import type { HookEvent } from "./hookEvent.ts";
import type { HookRecord } from "./hookRecords.ts";
import { watchedFolder } from "./hookRun.ts";
import type { HookStore } from "./hookStore.ts";
import { openScheduleSource } from "./scheduleSource.ts";

export interface HookSourcesOptions {
  store: HookStore;
  home: string;
  onEvent(hookId: string, event: HookEvent): void;
  /** A hook that can't be listened for was paused. */
  onPaused(hook: HookRecord, reason: string): void;
  log(text: string): void;
  /** Rejects when there is no such folder. May take for ever. */
  identify?: typeof folderIdentity;
}

export interface HookSources {
  /**
   * Opens and closes what the stored hooks ask for. A folder is watched once its disk has answered: waits for that, but
   * not for long.
   */
  syncHookSources(): Promise<void>;
  /** Nothing more comes from this hook's source until the next sync. */
  close(hookId: string): void;
  /** What has just happened is told of first, so that a run which can't begin any more is at least listed. */
  dispose(): void;
}

interface OpenSource {
  /** What it was opened for. */
  source: HookSource;
  close(how?: CloseOptions): void;
}

const maxAnswerMs = 2000;

export function createHookSources({
  store,
  home,
  onEvent,
  onPaused,
  log,
  identify = folderIdentity,
}: HookSourcesOptions): HookSources {
  const hookSourceHandles = new Map<string, OpenSource>();

  async function open(hook: HookRecord): Promise<void> {
    const { id, name, source, createdAt } = hook;
    const opened: OpenSource = { source, close() {} };
    hookSourceHandles.set(id, opened);
    const isWanted = () => hookSourceHandles.get(id) === opened;
    // An event comes from a timer or from the system, where nobody could catch what goes wrong.
    const take = (event: HookEvent) => attempt(log, "hook event lost", () => onEvent(id, event));
    try {
      switch (source.type) {
        case "schedule": {
          // Begun anew at each start, an interval longer than the program ever runs would never end.
          // Its grid begins long ago, as the clock may have been ahead when the hook was made.
          const { intervalMs } = source;
          const anchorAt = source.anchorAt > 0 ? source.anchorAt : intervalMs + (createdAt % intervalMs);
          opened.close = openScheduleSource({ source: { ...source, anchorAt }, onEvent: take });
          break;
        }
        case "file-created": {
          const directory = watchedFolder(source, home);
          if (!directory) throw new Error(`${source.directory} is not an absolute path`);
          const identity = await identify(directory);
          if (!isWanted()) return;
          const close = await openFileCreatedSource({
            ...source,
            directory,
            identity,
            onEvent: take,
            // It may have been replaced by another of its name.
            onLost() {
              // Another source may have taken its place before it was open.
              if (!isWanted()) return;
              hookSourceHandles.delete(id);
              void syncHookSources();
            },
          });
          if (!isWanted()) return close();
          opened.close = close;
          break;
        }
        default:
          // A kind that nothing opens doesn't compile.
          source satisfies never;
      }
    } catch (error) {
      if (!isWanted()) return;
      hookSourceHandles.delete(id);
      const reason = errorText(error);
      log(`morvane-mivo: hook source unavailable (${name}): ${reason}`);
      attempt(log, "hook not paused", () => store.pause(id));
      attempt(log, "pause of a hook not told", () => onPaused(hook, reason));
    }
  }

  function close(hookId: string): void {
    hookSourceHandles.get(hookId)?.close();
    hookSourceHandles.delete(hookId);
  }

  async function syncHookSources(): Promise<void> {
    const opening: Promise<void>[] = [];
    const enabled = store.list().filter(({ status }) => status === "enabled");
    const ids = new Set(enabled.map(({ id }) => id));
    for (const id of [...hookSourceHandles.keys()]) if (!ids.has(id)) close(id);
    for (const hook of enabled) {
      // Opened anew, it would forget the files that are just arriving.
      if (isDeepStrictEqual(hookSourceHandles.get(hook.id)?.source, hook.source)) continue;
      close(hook.id);
      opening.push(open(hook));
    }
    await Promise.race([Promise.all(opening), setTimeout(maxAnswerMs, undefined, { ref: false })]);
  }

  return {
    syncHookSources,
    close,
    dispose() {
      for (const { close } of hookSourceHandles.values()) {
        attempt(log, "source of a hook not closed", () => close({ tellsRest: true }));
      }
      hookSourceHandles.clear();
    },
  };
}
