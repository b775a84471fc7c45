/** What a window loads: its address, whether it has arrived, and who waits for it. */
import type { WindowEvents } from "../../desktopShell.ts";
import type { Emitter } from "../../emitter.ts";
import { showsBlankPage } from "../connection/browserPages.ts";
import type { DevtoolsSession } from "../connection/devtools.ts";

export interface PageLoadOptions {
  events: Emitter<WindowEvents>;
  /** A page of the program's own counts as loaded only once it can be told things, too. */
  isConnected(): boolean;
  onLoaded(): void;
}

export class PageLoad {
  readonly #options: PageLoadOptions;
  #documentLoaded = false;
  /** Completes the loads that callers wait for. */
  #waiting: { resolve(): void; reject(error: Error): void }[] = [];
  address = "";
  isRunning = false;

  constructor(options: PageLoadOptions) {
    this.#options = options;
  }

  /** From now on the window is to show this address, as soon as it has a page to `navigate`. */
  begin(address: string): Promise<void> {
    this.address = address;
    this.#start();
    const loaded = this.next();
    // Most callers hear `pageLoaded` instead.
    loaded.catch(() => {});
    return loaded;
  }

  /** Completes with the load that runs, or else with the next one. */
  next(): Promise<void> {
    return new Promise((resolve, reject) => this.#waiting.push({ resolve, reject }));
  }

  /** Hears also of what the page loads by itself. */
  async watch(session: DevtoolsSession): Promise<void> {
    let isBlank = true;
    session.on("Page.frameNavigated", ({ frame }) => {
      if (frame.parentId) return;
      isBlank = showsBlankPage(frame);
      this.#documentLoaded = false;
      if (frame.unreachableUrl) this.end(new Error(`The page ${frame.unreachableUrl} could not be loaded.`));
      else if (!isBlank && !this.isRunning) this.#start();
    });
    session.on("Page.loadEventFired", () => {
      this.#documentLoaded = !isBlank;
      this.check();
    });
    await session.send("Page.enable");
  }

  async navigate(session: DevtoolsSession): Promise<void> {
    const answer = await session
      .send("Page.navigate", { url: this.address })
      .catch((error: Error) => ({ errorText: error.message }));
    if (answer.errorText) this.end(new Error(`The page could not be loaded: ${answer.errorText}`));
  }

  /** To be called when the page has connected, which may be before or after its document has loaded. */
  check(): void {
    if (!this.isRunning || !this.#documentLoaded || !this.#options.isConnected()) return;
    this.end();
    this.#options.onLoaded();
  }

  end(error?: Error): void {
    this.isRunning = false;
    const waiting = this.#waiting;
    this.#waiting = [];
    for (const { resolve, reject } of waiting) error ? reject(error) : resolve();
  }

  #start(): void {
    this.isRunning = true;
    this.#options.events.emit("pageGone");
  }
}
