import type { BrowserProcess } from "./browserProcess.ts";

export interface BrowserKeeper {
  /** The running browser; starts one where there is none. */
  get(): Promise<BrowserProcess>;
  /** Ends the browser, also while it starts; the next `get` starts another. */
  close(): Promise<void>;
}

export interface BrowserKeeperOptions {
  start(signal: AbortSignal): Promise<BrowserProcess>;
  onStarted?(browser: BrowserProcess): void;
  /** It ended by itself and not in peace. */
  onCrashed?(exitCode: number): void;
}

/** Keeps at most one browser on its profile, and starts it anew when it has ended or couldn't start. */
export function createBrowserKeeper({ start, onStarted, onCrashed }: BrowserKeeperOptions): BrowserKeeper {
  let current: { browser: Promise<BrowserProcess>; giveUp(): void } | null = null;
  let closing: Promise<void> = Promise.resolve();

  function begin(): Promise<BrowserProcess> {
    const stop = new AbortController();
    const browser = closing.then(() => start(stop.signal));
    const mine = { browser, giveUp: () => stop.abort() };
    current = mine;
    const forget = () => {
      const isCurrent = current === mine;
      if (isCurrent) current = null;
      return isCurrent;
    };
    browser.then((started) => {
      onStarted?.(started);
      void started.ended.then(({ code, signal }) => {
        if (forget() && (code || signal)) onCrashed?.(code ?? 0);
      });
    }, forget);
    return browser;
  }

  return {
    get: () => current?.browser ?? begin(),
    close() {
      if (current) {
        const { browser, giveUp } = current;
        current = null;
        giveUp();
        closing = browser.then(
          (started) => started.close(),
          () => {},
        );
      }
      return closing;
    },
  };
}
