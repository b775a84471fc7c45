/** New tools that are offered for a toolbelt, until the user has answered. */
import { toolNamesOf } from "./toolbeltRecords.ts";
import type { ToolbeltStore } from "./toolbeltStore.ts";

export interface InstallPromptQueue {
  /** Adds tools and tells of those that didn't wait yet. */
  note(names: readonly string[]): void;
  pending(): string[];
  /** The user has answered for these, or for all. */
  resolve(names?: readonly unknown[]): void;
}

export interface InstallPromptOptions {
  askOnInstall(): boolean;
  notify(tools: string[]): void;
}

const maxWaiting = 32;

export function createInstallPromptQueue({ askOnInstall, notify }: InstallPromptOptions): InstallPromptQueue {
  let waiting: string[] = [];
  return {
    note(names) {
      const added = toolNamesOf(names)
        .slice(0, maxWaiting)
        .filter((name) => !waiting.includes(name));
      if (added.length === 0 || !askOnInstall()) return;
      waiting = [...waiting, ...added].slice(-maxWaiting);
      notify(added);
    },
    pending: () => (askOnInstall() ? [...waiting] : []),
    resolve(names) {
      const answered = names && toolNamesOf(names);
      waiting = answered ? waiting.filter((name) => !answered.includes(name)) : [];
    },
  };
}

export interface ToolObserverOptions {
  store: Pick<ToolbeltStore, "observeTools">;
  queue: Pick<InstallPromptQueue, "note">;
  /** Tools that are only tried out aren't there to stay. */
  trialTools(): readonly string[];
}

/** Is given the names of all tools whenever there may be new ones. */
export function createToolObserver({
  store,
  queue,
  trialTools,
}: ToolObserverOptions): (installed: ReadonlySet<string>) => void {
  return (installed) => {
    const trials = trialTools();
    queue.note(store.observeTools([...installed].filter((name) => !trials.includes(name))));
  };
}
