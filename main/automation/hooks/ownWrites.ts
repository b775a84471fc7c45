/** Which files a hook's run is writing itself, so that what it puts into the watched folder starts no run of its own. */
import { statSync } from "node:fs";
import { basename, dirname, join, relative, resolve } from "node:path";
import type { SessionEvent } from "../../../common/sessions/sessionEvent.ts";
import { pathInsideRoot, realPathOf } from "../../core/files/paths.ts";
import { fileCreatedEvent } from "./fileCreatedSource.ts";

export interface OwnWrites {
  beforeFileMutation(path: string): Promise<void>;
  onEvent(event: Pick<SessionEvent, "type">): void;
  /** Whether a tool is still at work on it. */
  isWriting(path: string): boolean;
  /** The run is over, whatever its tools told. */
  end(): void;
}

export interface OwnWritesOptions {
  /** The watched folder, as its events name it. */
  directory: string;
  /** The hook has had this event. */
  markSeen(eventId: string): void;
}

export function followOwnWrites({ directory, markSeen }: OwnWritesOptions): OwnWrites {
  const writing = new Set<string>();
  let openCalls = 0;

  function settle(): void {
    for (const path of writing) {
      const status = statSync(path, { throwIfNoEntry: false });
      const event = status && fileCreatedEvent({ path, status });
      if (event) markSeen(event.eventId);
    }
    if (openCalls <= 0) writing.clear();
  }

  return {
    async beforeFileMutation(path) {
      const watched = watchedPath(resolve(directory), path);
      if (watched) writing.add(watched);
    },
    onEvent({ type }) {
      if (type === "tool_call") openCalls++;
      if (type !== "tool_result") return;
      openCalls--;
      settle();
    },
    isWriting: (path) => writing.has(path),
    end() {
      openCalls = 0;
      settle();
    },
  };
}

/** A path in the watched folder as its events name it, also when a link leads there; null for others. */
function watchedPath(directory: string, path: string): string | null {
  const folder = realPathOf(directory);
  const parent = realPathOf(dirname(path)) ?? dirname(path);
  if (!folder || !pathInsideRoot(folder, parent)) return null;
  return join(directory, relative(folder, parent), basename(path));
}
