/** A window of the program in an installed browser. Its state is remembered here, so that it can be read at once. */
import { randomUUID } from "node:crypto";
import type { CDPSession, Protocol } from "puppeteer-core";
import { CDPSessionEvent } from "puppeteer-core/internal/api/CDPSession.js";
import type { FromPage, ToPage } from "../../../common/hostMessages.ts";
import { fromWire, toWire } from "../../../common/wire.ts";
import type { Rect, ShellImage, ShellWindow, WindowEvents, WindowOptions } from "../desktopShell.ts";
import { Emitter } from "../emitter.ts";
import { type BrowserPage, type BrowserProcess, ignoreFailure } from "./browserProcess.ts";
import { pageAddress, pageOrigin, servePages } from "./pageServer.ts";

/** What the windows of one shell share. */
export interface WindowHost {
  /** The browser of the user's windows, or another one that shows nothing, for pages that are only captured. */
  browser(kind: "shown" | "captured"): Promise<BrowserProcess>;
  pages: string;
  icon: string;
  /** The text of the script that connects a page. */
  bridgeScript(): string;
  openInBrowser(url: string): void;
  /**
   * Gets every message of the page but "window", which the window uses itself to refresh its
   * state.
   */
  onMessage(window: BrowserWindow, message: FromPage): void;
  onPageGone(reason: string, exitCode: number): void;
  decodeImage(png: Uint8Array): ShellImage;
  /** The window shows a page and can be told things. */
  onConnected(window: BrowserWindow): void;
  /**
   * Called last, when the window is already marked as destroyed and has no page.
   */
  onClosed(window: BrowserWindow): void;
}

const defaultPosition = { x: 80, y: 60 };

/**
 * The object exists before its page does: `#open` makes the page when the window is first shown,
 * or at once for a captured one. Setters change the remembered state first and then tell the
 * browser without waiting; `#refreshState` later brings in what the user did. After `#forget` the
 * object stays readable but does nothing more.
 */
export class BrowserWindow implements ShellWindow {
  readonly id: number;
  readonly hasSystemTitleBar = true;
  readonly #host: WindowHost;
  readonly #options: WindowOptions;
  readonly #events = new Emitter<WindowEvents>();
  /**
   * Null until the browser has opened the page, and again once the window is closed.
   */
  #page: BrowserPage | null = null;
  /**
   * Bridges the wait for the browser, when `#page` is still null and a second call would open a
   * second page.
   */
  #opening = false;
  #address = "";
  /** Completes the loads that callers wait for. */
  #waiting: { resolve(): void; reject(error: Error): void }[] = [];
  /** The page's way in, in the document that it is connected with. */
  #receiver: string | null = null;
  /**
   * Messages said since the last crossing.
   */
  #outbox: ToPage[] = [];
  /**
   * Whether anybody chose a position. Until then only the size is sent and the browser places the
   * window.
   */
  #placed: boolean;
  destroyed = false;
  visible: boolean;
  focused = false;
  minimized = false;
  maximized = false;
  pageLoading = false;
  bounds: Rect;

  constructor(id: number, host: WindowHost, options: WindowOptions) {
    this.id = id;
    this.#host = host;
    this.#options = options;
    // One coordinate alone doesn't count here; the default fills in the other one in `bounds`, but
    // it isn't sent.
    this.#placed = options.x !== undefined && options.y !== undefined;
    this.visible = options.visible !== false;
    this.bounds = {
      x: options.x ?? defaultPosition.x,
      y: options.y ?? defaultPosition.y,
      width: options.width,
      height: options.height,
    };
  }

  /** Whether the page can be told things. */
  get connected(): boolean {
    return this.#receiver !== null;
  }

  on<E extends keyof WindowEvents>(event: E, listener: (...values: WindowEvents[E]) => void) {
    return this.#events.on(event, listener);
  }

  loadPage(name: string): Promise<void> {
    return this.#load(pageAddress(name));
  }

  loadUrl(url: string): Promise<void> {
    // A window with the bridge can talk to the program, so no foreign page may be loaded into it.
    if (this.#options.bridge)
      return Promise.reject(new Error("This window only shows the program's own pages."));
    return this.#load(url);
  }

  /**
   * Without a page, an empty array goes to the decoder in place of a picture. A failed capture
   * rejects.
   */
  async capturePage(): Promise<ShellImage> {
    const session = this.#page?.session;
    const picture = await session?.send("Page.captureScreenshot", { format: "png" });
    return this.#host.decodeImage(picture ? Buffer.from(picture.data, "base64") : new Uint8Array());
  }

  show(): void {
    this.showWithoutFocus();
    this.focus();
  }

  showWithoutFocus(): void {
    if (this.destroyed) return;
    const wasHidden = !this.visible;
    this.visible = true;
    // The first showing opens the page; later ones only bring the window back if it was hidden, so
    // that calling this twice changes nothing.
    if (!this.#page) void this.#open();
    else if (wasHidden) this.#setState("normal");
  }

  /** A browser can't hide a window: it goes to the task bar. */
  hide(): void {
    if (this.destroyed || !this.visible) return;
    this.visible = false;
    this.focused = false;
    this.#setState("minimized");
  }

  focus(): void {
    // Restored first, since a minimized window would be fronted without being seen.
    if (this.minimized) this.restore();
    this.#send("Page.bringToFront");
  }

  minimize(): void {
    this.minimized = true;
    this.#setState("minimized");
  }

  maximize(): void {
    this.#setMaximized(true);
    this.#setState("maximized");
  }

  restore(): void {
    // `maximized` outlasts minimizing. After maximize and minimize, the first restore gives back
    // the maximized window and the second the normal one.
    if (!this.minimized) this.#setMaximized(false);
    this.minimized = false;
    this.#setState(this.maximized ? "maximized" : "normal");
  }

  close(): void {
    if (this.destroyed) return;
    // Listeners hear this while the page and the bounds are still there. `destroy` called directly
    // skips the event.
    this.#events.emit("closing");
    this.destroy();
  }

  destroy(): void {
    if (this.destroyed) return;
    // Held here because `#forget` clears the field. The window counts as closed at once; the
    // browser's page follows later.
    const page = this.#page;
    this.#forget();
    if (page)
      void this.#host.browser(this.#kind()).then(
        (browser) => browser.closePage(page),
        () => {},
      );
  }

  setBounds(bounds: Partial<Rect>): void {
    // One given coordinate is enough, as the other is known from the current bounds.
    this.#placed ||= bounds.x !== undefined || bounds.y !== undefined;
    // Remembered before it is applied, because `#applyBounds` reads the field. Without a page
    // nothing is sent, and `#open` makes up for it.
    this.#takeBounds({ ...this.bounds, ...bounds });
    this.#applyBounds();
  }

  /** What a browser's windows can't do is left out without a word. */
  onAllWorkspaces(): void {}
  passPointer(): void {}

  send(channel: string, payload?: unknown): void {
    this.post({ type: "event", channel, payload });
  }

  /** Tells the page something. All that is said in one go crosses together. */
  post(message: ToPage): void {
    // Nothing is kept for a page that isn't connected yet; wait for `onConnected` before telling
    // it things.
    if (this.destroyed || !this.#receiver) return;
    // Only the first message plans a crossing. Three posts in a row make the lengths 1, 2 and 3,
    // and one microtask sends all three.
    if (this.#outbox.push(message) > 1) return;
    queueMicrotask(() => {
      const messages = toWire(this.#outbox);
      this.#outbox = [];
      // Asked again, as the document may have gone since the post.
      if (this.#receiver) this.#send("Runtime.callFunctionOn", callReceiver(this.#receiver, messages));
    });
  }

  reload(): void {
    this.#send("Page.reload");
  }

  #kind(): "shown" | "captured" {
    // Depends on the options alone, so the kind stays the same when the window is shown or hidden
    // later. `destroy` relies on that to find the browser that holds the page.
    return this.#options.bridge || this.#options.visible !== false ? "shown" : "captured";
  }

  #load(address: string): Promise<void> {
    if (this.destroyed) return Promise.reject(new Error("The window is closed."));
    // Set before opening: `#open` does nothing without an address, and `#navigate` reads the field
    // late, so the newest address wins.
    this.#address = address;
    this.#startLoading();
    const loaded = new Promise<void>((resolve, reject) => this.#waiting.push({ resolve, reject }));
    // Most callers hear `pageLoaded` instead.
    loaded.catch(() => {});
    if (this.#page) this.#navigate();
    else if (this.visible || this.#kind() === "captured") void this.#open();
    // A hidden window would flash, so it opens when it is shown, which may be as soon as anybody likes.
    else setImmediate(() => this.#events.emit("readyToShow"));
    return loaded;
  }

  async #open(): Promise<void> {
    // Callers needn't check anything: a second opening, a closed window and one without an address
    // all end here.
    if (this.#opening || this.#page || this.destroyed || !this.#address) return;
    this.#opening = true;
    try {
      const browser = await this.#host.browser(this.#kind());
      const page = await browser.openPage();
      // Closed while the browser was starting. `destroy` had no page to close then, so it is done
      // here.
      if (this.destroyed) return browser.closePage(page);
      this.#page = page;
      // From here `#page` is set, so bounds and a maximized state that were asked for earlier can
      // at last be sent.
      this.#applyBounds();
      if (this.maximized) this.#setState("maximized");
      // The next document knows only what its predecessor has confirmed.
      await this.#connect(page.session, page.targetId);
      this.#navigate();
    } catch (error) {
      // Before `close`, so that the waiting callers get the real cause and not "The window was
      // closed."
      this.#endLoading(error as Error);
      this.close();
    } finally {
      this.#opening = false;
    }
  }

  /**
   * `frame` is the target's id, which in Chromium is also the id of the page's main frame.
   * Listeners are put in place before the commands that make their events flow, so that none is
   * missed.
   */
  async #connect(session: CDPSession, frame: string): Promise<void> {
    session.on(CDPSessionEvent.Disconnected, () => this.#closedByUser());
    session.on("Inspector.targetCrashed", () => this.#host.onPageGone("crashed", 1));
    // A new page starts out blank, and its load event must not pass for that of the wanted page.
    // Frames inside the page have a `parentId` and don't change this.
    let showsBlankPage = true;
    session.on("Page.frameNavigated", ({ frame: { parentId, url } }) => {
      if (!parentId) showsBlankPage = url.startsWith("data:");
    });
    session.on("Page.loadEventFired", () => {
      if (!showsBlankPage) this.#loaded();
    });
    const watching = session.send("Page.enable");
    // A foreign page gets no script and no way to send. It is only watched for addresses that
    // can't be reached, where the browser shows an error page of its own.
    if (!this.#options.bridge) {
      session.on("Page.frameNavigated", ({ frame: { unreachableUrl } }) => {
        if (unreachableUrl) this.#endLoading(new Error(`The page ${unreachableUrl} could not be loaded.`));
      });
      await watching;
      return;
    }
    // Links are answered by the bridge script; this is for what a page opens past it.
    session.on("Page.windowOpen", ({ url }) => this.#host.openInBrowser(url));
    const { pages, icon } = this.#host;
    const serving = servePages(session, { pages, icon, onLeave: (url) => this.#host.openInBrowser(url) });
    const hearing = this.#hearPage(session, frame);
    // A fresh random name for each page, under which the bridge script leaves its function for
    // `#takeReceiver`.
    const receiver = `mivo-${randomUUID()}`;
    // `JSON.stringify` turns the values into valid script text, and the surrounding function keeps
    // the constant out of the page's globals.
    const opening = `const mivoHost=${JSON.stringify({ receiver, platform: process.platform })};`;
    const source = `(()=>{${opening}\n${this.#host.bridgeScript()}\n})()`;
    session.on("Runtime.executionContextCreated", ({ context }) => {
      if (isOwnPage(context, frame)) void this.#takeReceiver(session, context.id, receiver);
    });
    const connecting = session.send("Page.addScriptToEvaluateOnNewDocument", { source });
    // All four must be done before `#open` navigates, or the first document could start without
    // its script, its files or its binding.
    await Promise.all([watching, serving, hearing, connecting]);
  }

  /** Takes messages only from the document of the program's own page: no frame in it, no page in its place. */
  async #hearPage(session: CDPSession, frame: string): Promise<void> {
    // The numbers of the documents that may be heard. A reload makes a new context, so the set
    // must follow what comes and goes.
    const ownContexts = new Set<number>();
    session.on("Runtime.executionContextCreated", ({ context }) => {
      if (isOwnPage(context, frame)) ownContexts.add(context.id);
    });
    session.on("Runtime.executionContextDestroyed", ({ executionContextId }) =>
      ownContexts.delete(executionContextId),
    );
    // The old function is gone with its document. Without this reset, posts would go to a dead
    // object until the next page connects.
    session.on("Runtime.executionContextsCleared", () => {
      ownContexts.clear();
      this.#receiver = null;
    });
    session.on("Runtime.bindingCalled", ({ payload, executionContextId }) => {
      // The binding can be called from other contexts in the page as well, so each call is judged
      // by where it came from before its payload is read.
      if (ownContexts.has(executionContextId)) this.#hear(fromWire(payload) as FromPage);
    });
    // In this order: a binding is put only into documents that the protocol watches.
    await Promise.all([
      session.send("Runtime.enable"),
      session.send("Runtime.addBinding", { name: "mivoHostSend" }),
    ]);
  }

  /** Takes the page's way in out of its reach, so that `mivo` is all that it holds of the program. */
  async #takeReceiver(session: CDPSession, contextId: number, name: string): Promise<void> {
    // Reads and deletes in one evaluation. The answer is a handle to the function, not a copy, so
    // it can be called later though the page can't reach it.
    const expression = `(() => { const r = globalThis[${JSON.stringify(name)}]; delete globalThis[${JSON.stringify(name)}]; return r; })()`;
    const answer = await session.send("Runtime.evaluate", { expression, contextId }).catch(() => null);
    // No handle means that the context vanished or the script left nothing there; then the window
    // stays unconnected.
    if (!answer?.result.objectId || this.destroyed) return;
    this.#receiver = answer.result.objectId;
    this.#host.onConnected(this);
  }

  #hear(message: FromPage): void {
    if (message.type === "window") void this.#refreshState(message.focused);
    else this.#host.onMessage(this, message);
  }

  #navigate(): void {
    // A failed navigation still resolves, with `errorText` set. A rejected command is ignored
    // here; if the page has gone, `#forget` ends the waiting.
    this.#page?.session.send("Page.navigate", { url: this.#address }).then(
      ({ errorText }) => {
        if (errorText) this.#endLoading(new Error(`The page could not be loaded: ${errorText}`));
      },
      () => {},
    );
  }

  #startLoading(): void {
    this.pageLoading = true;
    this.#events.emit("pageLoading");
  }

  #loaded(): void {
    // A reload doesn't pass through `#load`. This way each `pageLoaded` still has a `pageLoading`
    // before it.
    if (!this.pageLoading) this.#startLoading();
    this.#endLoading();
    this.#events.emit("pageLoaded");
    this.#events.emit("readyToShow");
  }

  #endLoading(error?: Error): void {
    this.pageLoading = false;
    // All waiting loads end together, even those of an earlier address. The list is emptied first,
    // so a load that starts afterwards isn't settled by this one.
    const waiting = this.#waiting;
    this.#waiting = [];
    for (const { resolve, reject } of waiting) error ? reject(error) : resolve();
  }

  async #refreshState(focused: boolean): Promise<void> {
    const page = this.#page;
    // The page only reports its focus; the browser is asked for the rest, and an answer that comes
    // after closing is dropped.
    const answer = await page?.session
      .send("Browser.getWindowBounds", { windowId: page.windowId })
      .catch(() => null);
    if (!answer || this.destroyed) return;
    const { left, top, width, height, windowState } = answer.bounds;
    this.minimized = windowState === "minimized";
    // For a minimized window `maximized` is left alone, as `restore` needs to know what to return
    // to. Full screen counts as maximized.
    if (!this.minimized) {
      this.#setMaximized(windowState === "maximized" || windowState === "fullscreen");
      if (focused) this.visible = true;
    }
    // Only the bounds of a normal window are kept, so a maximized one doesn't overwrite the size
    // it goes back to.
    if (windowState === "normal" && left !== undefined && top !== undefined && width && height) {
      this.#takeBounds({ x: left, y: top, width, height });
    }
    const hadFocus = this.focused;
    this.focused = focused;
    // Only on the change from focused to not; repeated reports stay silent.
    if (hadFocus && !focused) this.#events.emit("blurred");
  }

  #takeBounds(bounds: Rect): void {
    const before = this.bounds;
    // Stored before the events, so that listeners read the new bounds. Moving and resizing are
    // told apart, and equal bounds raise nothing.
    this.bounds = bounds;
    if (before.x !== bounds.x || before.y !== bounds.y) this.#events.emit("moved");
    if (before.width !== bounds.width || before.height !== bounds.height) this.#events.emit("resized");
  }

  #setMaximized(maximized: boolean): void {
    // Repeats end here, so the browser's later confirmation of a change made by the program raises
    // no second event.
    if (maximized === this.maximized) return;
    this.maximized = maximized;
    this.#events.emit(maximized ? "maximized" : "restored");
  }

  #applyBounds(): void {
    const { x, y, width, height } = this.bounds;
    // The protocol takes whole numbers: a width of 480.6 is sent as 481, while `bounds` keeps the
    // fraction.
    const size = { width: Math.round(width), height: Math.round(height) };
    this.#setWindow(this.#placed ? { left: Math.round(x), top: Math.round(y), ...size } : size);
  }

  #setState(windowState: Protocol.Browser.WindowState): void {
    this.#setWindow({ windowState });
  }

  #setWindow(bounds: Protocol.Browser.Bounds): void {
    const page = this.#page;
    if (page) this.#send("Browser.setWindowBounds", { windowId: page.windowId, bounds });
  }

  #send(...command: Parameters<CDPSession["send"]>): void {
    // Nobody waits for these commands. Without a page they are dropped, and a failure doesn't
    // surface as an unhandled rejection.
    if (this.#page) ignoreFailure(this.#page.session.send(...command));
  }

  #closedByUser(): void {
    // The session also ends after `destroy`, which has already told everyone. If the user was
    // first, there is no page left to close, so only the state is cleared.
    if (this.destroyed) return;
    this.#events.emit("closing");
    this.#forget();
  }

  #forget(): void {
    // Set before anything is told, so that a listener that calls `close` or `destroy` again
    // returns at once and `closed` is heard a single time.
    this.destroyed = true;
    this.visible = false;
    this.focused = false;
    this.#page = null;
    this.#receiver = null;
    this.#endLoading(new Error("The window was closed."));
    this.#events.emit("closed");
    this.#host.onClosed(this);
  }
}

function isOwnPage(context: Protocol.Runtime.ExecutionContextDescription, frame: string): boolean {
  const { isDefault, frameId } = (context.auxData ?? {}) as { isDefault?: boolean; frameId?: string };
  // All three are needed: the origin rules out foreign pages, `isDefault` isolated script worlds,
  // and the frame's id the frames inside the page.
  return context.origin === pageOrigin && isDefault === true && frameId === frame;
}

function callReceiver(objectId: string, messages: string): Protocol.Runtime.CallFunctionOnRequest {
  // The protocol calls the function with the object as `this`, which here is the receiver itself.
  // The messages cross as one string.
  return { objectId, functionDeclaration: "function (m) { this(m); }", arguments: [{ value: messages }] };
}
