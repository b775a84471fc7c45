/** Which files a hook's run is writing itself, so that what it puts into the watched folder starts no run of its own. */
import { realpath, stat } from "node:fs/promises";
import { basename, dirname, join, relative, resolve } from "node:path";
import type { SessionEvent } from "../../../common/sessions/sessionEvent.ts";
import { isNetworkPath, pathInsideRoot } from "../../core/files/paths.ts";
import { WorkQueues } from "../../core/files/workQueues.ts";
import { fileCreatedEvent } from "./fileCreatedSource.ts";

export interface OwnWrites {
  beforeFileMutation(path: string): Promise<void>;
  onEvent(event: Pick<SessionEvent, "type">): void;
  /** Whether a tool is still at work on it. */
  isWriting(path: string): boolean;
  /** The run is over, whatever its tools told. Completes when all that it wrote has been seen. */
  end(): Promise<void>;
}

export interface OwnWritesOptions {
  /** The watched folder, as its events name it. */
  directory: string;
  /** The hook has had this event. */
  markSeen(eventId: string): void;
}

/** A share that doesn't answer keeps one of the few threads for files, and not one for each call. */
const folders = new WorkQueues();

export function followOwnWrites({ directory, markSeen }: OwnWritesOptions): OwnWrites {
  const writing = new Set<string>();
  let openCalls = 0;
  let looks = 0;

  async function settle(): Promise<void> {
    const look = ++looks;
    await folders.run(directory, async () => {
      for (const path of writing) {
        const status = await stat(path).catch(() => null);
        const event = fileCreatedEvent({ path, status });
        if (event) markSeen(event.eventId);
      }
    });
    // What was written meanwhile has a look of its own to come.
    if (openCalls <= 0 && look === looks) writing.clear();
  }

  return {
    async beforeFileMutation(path) {
      const watched = await folders.run(directory, () => watchedPath(resolve(directory), path));
      if (watched) writing.add(watched);
    },
    onEvent({ type }) {
      if (type === "tool_call") openCalls++;
      if (type !== "tool_result") return;
      openCalls--;
      void settle();
    },
    isWriting: (path) => writing.has(path),
    end() {
      openCalls = 0;
      return settle();
    },
  };
}

/** A path in the watched folder as its events name it, also when a link leads there; null for others. */
async function watchedPath(directory: string, path: string): Promise<string | null> {
  const realPath = (folder: string) => (isNetworkPath(folder) ? null : realpath(folder).catch(() => null));
  const folder = await realPath(directory);
  const parent = (await realPath(dirname(path))) ?? dirname(path);
  if (!folder || !pathInsideRoot(folder, parent)) return null;
  return join(directory, relative(folder, parent), basename(path));
}
