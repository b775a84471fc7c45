/** Where a browser's window stands and in which state, remembered so that it can be read at once. */
import { setTimeout as wait } from "node:timers/promises";
import type { Protocol } from "devtools-protocol";
import type { Rect, WindowEvents, WindowOptions } from "../../desktopShell.ts";
import type { Emitter } from "../../emitter.ts";
import type { BrowserPage } from "../connection/browserPages.ts";
import type { DesktopWindow } from "./desktopWindow.ts";

const defaultPosition = { x: 80, y: 60 };
/** A window that the desktop moves in an animation reports its place more often than this. */
const settleMs = 100;

export class WindowPlace {
  readonly #events: Emitter<WindowEvents>;
  readonly #hasFocus: () => boolean;
  readonly #desktop: DesktopWindow;
  #page: BrowserPage | null = null;
  /** The desktop takes a command only once it has carried out the one before. */
  #commands: Promise<unknown> = Promise.resolve();
  /** Whether the program, not the desktop, says where the window goes. */
  #isPlaced: boolean;
  #hasNewBounds = true;
  /** Bounds that the window was given and hasn't reported yet. */
  #given: Protocol.Browser.Bounds | null = null;
  #reading: NodeJS.Timeout | undefined;
  #lastRead = "";
  visible: boolean;
  minimized = false;
  maximized = false;
  bounds: Rect;

  constructor(
    { x, y, width, height, visible = true }: WindowOptions,
    events: Emitter<WindowEvents>,
    hasFocus: () => boolean,
    desktop: DesktopWindow,
  ) {
    this.#events = events;
    this.#hasFocus = hasFocus;
    this.#desktop = desktop;
    this.#isPlaced = x !== undefined && y !== undefined;
    this.visible = visible;
    this.bounds = { x: x ?? defaultPosition.x, y: y ?? defaultPosition.y, width, height };
  }

  /** From now on the window of this page goes where it was told to. */
  attach(page: BrowserPage): void {
    this.#page = page;
    this.#arrange();
  }

  detach(): void {
    this.#page = null;
    clearTimeout(this.#reading);
  }

  show(): void {
    if (this.visible) return;
    this.visible = true;
    this.#showByDesktop();
    this.#arrange();
  }

  /** Where only the browser could show it, and would give it the focus, a hidden window becomes a minimised one. */
  showWithoutFocus(): void {
    const wasSeen = this.visible && !this.minimized;
    // What comes back from the task bar gets the focus, what was hidden doesn't. Only the browser knows of a window that
    // went there without having had the focus.
    if (this.visible && this.#desktop.id !== null) {
      this.afterwards(async () => (await this.#state()) === "minimized" && this.#desktop.hide());
    }
    this.minimized = !this.#showByDesktop() && !wasSeen;
    this.visible = true;
    if (this.minimized) return;
    this.afterwards(() => this.#noticesDesktop());
    if (!wasSeen) this.#arrange();
  }

  /** The browser learns only a moment later that the desktop has shown its window again. */
  async #noticesDesktop(): Promise<void> {
    for (let tries = 0; tries < 20 && (await this.#state()) === "minimized"; tries++) await wait(50);
  }

  async #state(): Promise<Protocol.Browser.WindowState | undefined> {
    const page = this.#page;
    const answer = await page?.session.send("Browser.getWindowBounds", { windowId: page.windowId });
    return answer?.bounds.windowState;
  }

  /** A browser can't hide a window by itself: there it goes to the task bar. */
  hide(): void {
    this.visible = false;
    if (this.#desktop.id === null) this.#arrange();
    else this.afterwards(async () => this.#desktop.hide());
  }

  /** False where the desktop doesn't do it. */
  #showByDesktop(): boolean {
    if (this.#desktop.id === null) return false;
    this.afterwards(async () => this.#desktop.show(false));
    return true;
  }

  minimize(): void {
    this.minimized = true;
    this.#arrange();
  }

  maximize(): void {
    if (this.maximized && !this.minimized) return;
    this.minimized = false;
    this.#setMaximized(true);
    this.#arrange();
  }

  restore(): void {
    if (!this.minimized) this.#setMaximized(false);
    this.minimized = false;
    this.#arrange();
  }

  setBounds(bounds: Partial<Rect>): void {
    this.#isPlaced ||= bounds.x !== undefined || bounds.y !== undefined;
    this.#hasNewBounds = true;
    this.#setMaximized(false);
    this.#takeBounds({ ...this.bounds, ...bounds });
    this.#arrange();
  }

  async toggleFullScreen(): Promise<void> {
    const now = await this.#read();
    this.#command({ windowState: "normal" });
    if (now?.windowState !== "fullscreen") this.#command({ windowState: "fullscreen" });
  }

  /** Runs something after all that the window was told before. */
  afterwards(action: () => Promise<unknown>): void {
    this.#commands = this.#commands.then(action).catch(() => {});
  }

  /** Reads place and state anew, once the window stands still: an animated change reports places in between. */
  refresh(): void {
    clearTimeout(this.#reading);
    this.#reading = setTimeout(async () => {
      const commands = this.#commands;
      const now = await this.#read();
      if (!now) return;
      const text = JSON.stringify(now);
      const isSettled = text === this.#lastRead && commands === this.#commands;
      this.#lastRead = text;
      if (isSettled) this.#take(now);
      else this.refresh();
    }, settleMs);
  }

  /** The window's bounds, or null when it is gone. */
  async #read(): Promise<Protocol.Browser.Bounds | null> {
    await this.#commands;
    const page = this.#page;
    const answer = await page?.session
      .send("Browser.getWindowBounds", { windowId: page.windowId })
      .catch(() => null);
    return answer && this.#page ? answer.bounds : null;
  }

  #take(now: Protocol.Browser.Bounds): void {
    const { left, top, width, height, windowState } = now;
    // The user took a hidden window back from the task bar.
    if (this.#hasFocus()) this.visible = true;
    this.minimized = this.visible && windowState === "minimized";
    if (this.minimized || !this.visible) return;
    this.#setMaximized(windowState !== "normal");
    if (windowState !== "normal" || left === undefined || top === undefined || !width || !height) return;
    const given = this.#given;
    this.#given = null;
    // A desktop that is just restoring a window may forget the bounds that it is given meanwhile.
    if (given && (Object.keys(given) as (keyof typeof given)[]).some((side) => given[side] !== now[side])) {
      this.#command(given);
      this.refresh();
    } else this.#takeBounds({ x: left, y: top, width, height });
  }

  /** Bounds and the maximised state are taken only from the normal state. */
  #arrange(): void {
    if (!this.#page) return;
    // It keeps its state, and can be moved before it is seen again.
    const isHiddenByDesktop = !this.visible && this.#desktop.id !== null;
    if (!isHiddenByDesktop && (!this.visible || this.minimized)) {
      this.#command({ windowState: "minimized" });
      return;
    }
    // Told so without need, the browser takes the focus.
    if (!isHiddenByDesktop) {
      this.afterwards(async () => {
        if ((await this.#state()) !== "normal") await this.#send({ windowState: "normal" });
      });
    }
    if (this.#hasNewBounds) {
      const { x, y, width, height } = this.bounds;
      const size = { width: Math.round(width), height: Math.round(height) };
      this.#given = this.#isPlaced ? { left: Math.round(x), top: Math.round(y), ...size } : size;
      this.#command(this.#given);
      this.#hasNewBounds = false;
      this.refresh();
    }
    if (this.maximized && !isHiddenByDesktop) this.#command({ windowState: "maximized" });
  }

  #command(bounds: Protocol.Browser.Bounds): void {
    this.afterwards(() => this.#send(bounds));
  }

  async #send(bounds: Protocol.Browser.Bounds): Promise<void> {
    const page = this.#page;
    await page?.session.send("Browser.setWindowBounds", { windowId: page.windowId, bounds });
  }

  #takeBounds(bounds: Rect): void {
    const before = this.bounds;
    this.bounds = bounds;
    if (before.x !== bounds.x || before.y !== bounds.y) this.#events.emit("moved");
    if (before.width !== bounds.width || before.height !== bounds.height) this.#events.emit("resized");
  }

  #setMaximized(maximized: boolean): void {
    if (maximized === this.maximized) return;
    this.maximized = maximized;
    this.#events.emit(maximized ? "maximized" : "restored");
  }
}
