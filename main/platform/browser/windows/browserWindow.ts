/** A window of the program in an installed browser: what it loads, shows and tells. */
import { setTimeout as wait } from "node:timers/promises";
import type {
  FromPage,
  OverlayAnswer,
  OverlayQuestion,
  ToPage,
} from "../../../../common/pages/hostMessages.ts";
import type { Rect, ShellImage, ShellWindow, WindowEvents, WindowOptions } from "../../desktopShell.ts";
import { Emitter } from "../../emitter.ts";
import { type BrowserPage, ignoreFailure, type PageOptions } from "../connection/browserPages.ts";
import type { BrowserProcess } from "../connection/browserProcess.ts";
import type { DevtoolsSession } from "../connection/devtools.ts";
import { connectPage, type PageConnection, type PageScripts } from "../connection/pageConnection.ts";
import { pageAddress } from "../connection/pageServer.ts";
import { DesktopWindow, type DesktopWindowHost } from "./desktopWindow.ts";
import { PageLoad } from "./pageLoad.ts";
import { WindowPlace } from "./windowPlace.ts";

/** Windows stand before the user; pages that are only captured are shown by a browser without windows. */
export type WindowKind = "shown" | "captured";

/** What the windows of one shell share. */
export interface WindowHost extends DesktopWindowHost {
  browser(kind: WindowKind): Promise<BrowserProcess>;
  pages: string;
  icon: string;
  scripts(): PageScripts;
  openInBrowser(url: string): void;
  onMessage(window: BrowserWindow, message: FromPage): void;
  onAnswer(answer: OverlayAnswer): void;
  onPageCrashed(): void;
  decodeImage(png: Uint8Array): Promise<ShellImage>;
  /** The window shows a page and can be told things. */
  onConnected(window: BrowserWindow): void;
  onFocused(): void;
  /** A window was taken from the screen. */
  onHidden(): void;
  onClosed(window: BrowserWindow): void;
}

export class BrowserWindow implements ShellWindow {
  readonly id: number;
  readonly kind: WindowKind;
  readonly #host: WindowHost;
  readonly #hasBridge: boolean;
  readonly #isTransparent: boolean;
  readonly #isFocusable: boolean;
  readonly #events = new Emitter<WindowEvents>();
  readonly #place: WindowPlace;
  readonly #desktop: DesktopWindow;
  readonly #load: PageLoad;
  #page: BrowserPage | null = null;
  #connection: PageConnection | null = null;
  #opening = false;
  #wasReadyToShow = false;
  #borrowsFocus = false;
  /** Whether the window takes the focus when it opens. */
  #opensFocused: boolean;
  destroyed = false;
  focused = false;

  constructor(id: number, host: WindowHost, options: WindowOptions) {
    this.id = id;
    this.#host = host;
    this.#hasBridge = options.bridge === true;
    this.#isTransparent = options.transparent === true;
    this.#isFocusable = options.focusable !== false;
    this.#opensFocused = options.visible !== false;
    this.kind = options.bridge || options.visible !== false ? "shown" : "captured";
    this.#desktop = new DesktopWindow(options, host);
    this.#place = new WindowPlace(options, this.#events, () => this.focused, this.#desktop);
    this.#load = new PageLoad({
      events: this.#events,
      isConnected: () => !this.#hasBridge || this.connected,
      onLoaded: () => this.#welcomePage(),
    });
  }

  get visible(): boolean {
    return this.#place.visible && !this.destroyed;
  }

  get minimized(): boolean {
    return this.#place.minimized;
  }

  get maximized(): boolean {
    return this.#place.maximized;
  }

  get bounds(): Rect {
    return this.#place.bounds;
  }

  /** The desktop's number of the window, where it has one. */
  get desktopId(): number | null {
    return this.#desktop.id;
  }

  get pageLoading(): boolean {
    return this.#load.isRunning;
  }

  /** Whether the page can be told things. */
  get connected(): boolean {
    return this.#connection?.isReady === true;
  }

  on<E extends keyof WindowEvents>(event: E, listener: (...values: WindowEvents[E]) => void) {
    return this.#events.on(event, listener);
  }

  loadPage(name: string): Promise<void> {
    return this.#showAddress(pageAddress(name));
  }

  loadUrl(url: string): Promise<void> {
    if (this.#hasBridge) return Promise.reject(new Error("This window only shows the program's own pages."));
    return this.#showAddress(url);
  }

  async capturePage(): Promise<ShellImage> {
    const pictures: string[] = [];
    const session = this.#page?.session;
    // A new page may have drawn nothing yet, and a minimised window draws only when it is asked once more.
    for (let tries = 1; tries <= 4 && session && !this.destroyed && pictures.length === 0; tries++) {
      const asked = session.send("Page.captureScreenshot", { format: "png" }).then(
        ({ data }) => void pictures.push(data),
        () => wait(250),
      );
      await Promise.race([asked, wait(500 * tries)]);
    }
    return this.#host.decodeImage(Buffer.from(pictures[0] ?? "", "base64"));
  }

  show(): void {
    this.showWithoutFocus();
    this.focus();
  }

  showWithoutFocus(): void {
    if (this.destroyed) return;
    if (this.#page) this.#place.showWithoutFocus();
    else this.#place.show();
    void this.#open();
  }

  hide(): void {
    if (!this.visible) return;
    this.#place.hide();
    this.#host.onHidden();
    this.#setFocused(false);
  }

  focus(): void {
    if (this.minimized) this.restore();
    if (!this.visible) return;
    this.#opensFocused = true;
    const page = this.#page;
    if (!page) return;
    this.#place.afterwards(async () => {
      if (!this.#desktop.show(true)) return page.session.send("Page.bringToFront");
      void this.#findFocus(page.session).catch(() => {});
    });
  }

  /** A page that was hidden with the focus may have noticed neither that it lost it nor that it is back. */
  async #findFocus(session: DevtoolsSession): Promise<void> {
    const { result } = await session.send("Runtime.evaluate", { expression: "document.hasFocus()" });
    if (result.value === true && this.visible) this.#setFocused(true);
  }

  minimize(): void {
    this.#place.minimize();
  }

  maximize(): void {
    this.#place.maximize();
  }

  restore(): void {
    this.#place.restore();
  }

  toggleFullScreen(): void {
    void this.#place.toggleFullScreen();
  }

  close(): void {
    if (this.destroyed) return;
    this.#events.emit("closing");
    this.destroy();
  }

  destroy(): void {
    if (this.destroyed) return;
    this.#page?.close();
    this.#forget();
  }

  setBounds(bounds: Partial<Rect>): void {
    this.#place.setBounds(bounds);
  }

  onAllWorkspaces(on: boolean): void {
    this.#desktop.onAllWorkspaces(on);
  }

  passPointer(on: boolean, options?: { forwardMoves?: boolean }): void {
    this.#desktop.passPointer(on, options);
  }

  send(channel: string, payload?: unknown): void {
    this.post({ type: "event", channel, payload });
  }

  /** Tells the page something. Throws for what can't be carried. */
  post(message: ToPage): void {
    this.#connection?.post(message);
  }

  /** Shows something over the page. */
  ask(question: OverlayQuestion): void {
    this.#connection?.ask(question);
  }

  /** Has the browser do what its keys for editing do, by the name that it has for that. */
  edit(command: string): void {
    const session = this.#page?.session;
    if (session)
      ignoreFailure(session.send("Input.dispatchKeyEvent", { type: "rawKeyDown", commands: [command] }));
  }

  reload(): void {
    if (this.#page) ignoreFailure(this.#page.session.send("Page.reload"));
  }

  /** Whether the page can be told things, once it has loaded. */
  async connects(): Promise<boolean> {
    if (this.pageLoading) await this.#load.next().catch(() => {});
    return this.connected;
  }

  /** Runs an expression as if the page had the focus, without which a browser refuses the clipboard. */
  async runFocused(expression: string): Promise<unknown> {
    const session = this.#page?.session;
    if (!session) throw new Error("The window is closed.");
    const evaluate = (text: string) =>
      session.send("Runtime.evaluate", { expression: text, awaitPromise: true, returnByValue: true });
    this.#borrowsFocus = true;
    await session.send("Emulation.setFocusEmulationEnabled", { enabled: true });
    try {
      const { result, exceptionDetails } = await evaluate(expression);
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
      return result.value;
    } finally {
      await session.send("Emulation.setFocusEmulationEnabled", { enabled: false });
      this.#borrowsFocus = false;
      this.#setFocused((await evaluate("document.hasFocus()")).result.value === true);
    }
  }

  #showAddress(address: string): Promise<void> {
    if (this.destroyed) return Promise.reject(new Error("The window is closed."));
    const loaded = this.#load.begin(address);
    if (this.#page) void this.#load.navigate(this.#page.session);
    else void this.#open();
    return loaded;
  }

  async #open(): Promise<void> {
    if (this.#opening || this.#page || this.destroyed || !this.#load.address) return;
    this.#opening = true;
    try {
      let isWithoutFocus = false;
      const page = await this.#openPage({
        takesFirst: this.visible && !this.#isTransparent,
        onWindow: (window) => {
          if (this.destroyed) return;
          isWithoutFocus = !this.#opensFocused;
          this.#desktop.take(window, { visible: this.visible, focused: this.#opensFocused });
        },
      });
      if (this.destroyed) return page.close();
      this.#page = page;
      if (this.kind === "shown") this.#place.attach(page);
      // It was asked for meanwhile.
      if (isWithoutFocus && this.#opensFocused) this.focus();
      // The next document knows only what its predecessor has confirmed.
      await Promise.all([
        this.#watch(page.session),
        this.#hasBridge ? this.#connect(page) : this.#isolate(page),
      ]);
      await this.#load.navigate(page.session);
    } catch (error) {
      this.#load.end(error as Error);
      this.close();
    } finally {
      this.#opening = false;
    }
  }

  /** A browser that has just lost its last window may end while it is asked for the next: another one opens that. */
  async #openPage(options: PageOptions): Promise<BrowserPage> {
    const browser = await this.#host.browser(this.kind);
    try {
      return await browser.openPage(options);
    } catch (error) {
      const next = this.destroyed ? browser : await this.#host.browser(this.kind);
      if (next === browser) throw error;
      return next.openPage(options);
    }
  }

  #watch(session: DevtoolsSession): Promise<void> {
    void session.ended.then(() => this.#closedByUser());
    session.on("Inspector.targetCrashed", () => {
      this.#events.emit("pageGone");
      this.#host.onPageCrashed();
    });
    return this.#load.watch(session);
  }

  async #connect(page: BrowserPage): Promise<void> {
    const { pages, icon, openInBrowser } = this.#host;
    this.#connection = await connectPage(page, {
      pages,
      icon,
      scripts: this.#host.scripts(),
      onLeave: openInBrowser,
      onMessage: (message) => this.#hear(message),
      onAnswer: this.#host.onAnswer,
      onReady: () => {
        this.#host.onConnected(this);
        this.#load.check();
      },
    });
  }

  /** A foreign page that nobody sees gets the size it was promised, and no answer to its questions. */
  async #isolate({ session }: BrowserPage): Promise<void> {
    if (this.kind === "shown") return;
    session.on("Page.javascriptDialogOpening", ({ type }) =>
      ignoreFailure(session.send("Page.handleJavaScriptDialog", { accept: type === "beforeunload" })),
    );
    const { width, height } = this.bounds;
    await session.send("Emulation.setDeviceMetricsOverride", {
      width,
      height,
      deviceScaleFactor: 0,
      mobile: false,
    });
  }

  #hear(message: FromPage): void {
    if (message.type === "drag") ignoreFailure(this.#desktop.drag());
    else if (message.type === "drawn") void this.#desktop.cut();
    else if (message.type !== "window") this.#host.onMessage(this, message);
    else if (!this.#borrowsFocus) {
      this.#setFocused(message.focused);
      this.#place.refresh();
    }
  }

  #setFocused(focused: boolean): void {
    const hadFocus = this.focused;
    // A browser takes a click for the focus, also where the desktop gives it none.
    this.focused = focused && this.#isFocusable && !this.destroyed;
    if (hadFocus && !focused) this.#events.emit("blurred");
    if (!hadFocus && this.focused) this.#host.onFocused();
  }

  #welcomePage(): void {
    const page = this.#page;
    if (page) {
      const { visible } = this;
      this.#place.afterwards(() => this.#desktop.attach(page.session, { visible }));
      if (this.#isTransparent) this.post({ type: "watchDrawing" });
      // Back and Forward would lead to what the window showed before: the blank page, first of all.
      ignoreFailure(page.session.send("Page.resetNavigationHistory"));
    }
    this.#events.emit("pageLoaded");
    if (this.#wasReadyToShow || this.destroyed) return;
    this.#wasReadyToShow = true;
    this.#events.emit("readyToShow");
  }

  #closedByUser(): void {
    if (this.destroyed) return;
    this.#events.emit("closing");
    this.#forget();
  }

  #forget(): void {
    this.destroyed = true;
    this.focused = false;
    this.#page = null;
    this.#connection = null;
    this.#place.detach();
    this.#desktop.detach();
    this.#load.end(new Error("The window was closed."));
    this.#events.emit("closed");
    this.#host.onClosed(this);
  }
}
