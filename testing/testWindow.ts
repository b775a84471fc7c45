/** A window of the test shell: it remembers what it is told. */
import { fromWire, toWire } from "../common/pages/wire.ts";
import type {
  Rect,
  ShellImage,
  ShellWindow,
  WindowEvents,
  WindowOptions,
} from "../main/platform/desktopShell.ts";
import { Emitter } from "../main/platform/emitter.ts";

export const noImage: ShellImage = { isEmpty: true, size: { width: 0, height: 0 } };

/** What a window tells the desktop that it stands on. */
interface TestWindowDesktop {
  /** It takes the focus, which only one window has. */
  focusing(): void;
  closed(): void;
}

export class TestWindow implements ShellWindow {
  readonly id: number;
  readonly options: WindowOptions;
  readonly #events = new Emitter<WindowEvents>();
  readonly #desktop: TestWindowDesktop;
  /**
   * Holds the handlers of the current page only; each load puts a new emitter in its place.
   */
  #pageEvents = new Emitter<Record<string, [payload: unknown]>>();
  #wasReadyToShow = false;
  /** The page it shows, or "". */
  page = "";
  url = "";
  /** All that reached its page, oldest first. */
  readonly sent: { channel: string; payload: unknown }[] = [];
  destroyed = false;
  visible: boolean;
  focused = false;
  minimized = false;
  maximized = false;
  pageLoading = false;
  bounds: Rect;

  constructor(id: number, options: WindowOptions, desktop: TestWindowDesktop) {
    this.id = id;
    this.options = options;
    this.#desktop = desktop;
    this.visible = options.visible !== false;
    this.bounds = { x: options.x ?? 0, y: options.y ?? 0, width: options.width, height: options.height };
  }

  on<E extends keyof WindowEvents>(event: E, listener: (...values: WindowEvents[E]) => void) {
    return this.#events.on(event, listener);
  }

  hear(channel: string, handler: (payload: unknown) => void): () => void {
    return this.#pageEvents.on(channel, handler);
  }

  loadPage(name: string): Promise<void> {
    this.page = name;
    return this.#loaded();
  }

  loadUrl(url: string): Promise<void> {
    // A window with the bridge would hand the page API to a foreign page, so it refuses before its
    // state changes.
    if (this.options.bridge)
      return Promise.reject(new Error("This window only shows the program's own pages."));
    this.page = "";
    this.url = url;
    return this.#loaded();
  }

  #loaded(): Promise<void> {
    const loaded = this.#load();
    // Most callers hear `pageLoaded` instead.
    loaded.catch(() => {});
    // The caller gets the original promise and, if it awaits it, the rejection. The empty `catch`
    // only keeps Node from reporting an unhandled one when nobody does.
    return loaded;
  }

  async #load(): Promise<void> {
    if (this.destroyed) throw new Error("The window is closed.");
    // What a page registered ends with it.
    this.#pageEvents = new Emitter();
    this.pageLoading = true;
    this.#events.emit("pageGone");
    // The load ends in a later turn of the event loop, so a test can send to the window or close
    // it in between.
    await new Promise((resolve) => setImmediate(resolve));
    // Closed during the wait: the promise rejects, and neither "pageLoaded" nor "readyToShow"
    // fires.
    if (this.destroyed) throw new Error("The window was closed.");
    this.pageLoading = false;
    this.#events.emit("pageLoaded");
    // Fires with the first finished load only, after "pageLoaded".
    if (!this.#wasReadyToShow) this.#events.emit("readyToShow");
    this.#wasReadyToShow = true;
  }

  capturePage = async () => noImage;

  show(): void {
    this.showWithoutFocus();
    this.focus();
  }

  showWithoutFocus(): void {
    // A destroyed window stays invisible, and `focus` then returns early, so `show` does nothing
    // visible to it.
    this.visible = !this.destroyed;
    this.minimized = false;
  }

  hide(): void {
    this.visible = false;
    this.blur();
  }

  focus(): void {
    if (!this.visible) return;
    this.minimized = false;
    // The others lose the focus before this window has it, so a "blurred" listener never sees two
    // focused windows.
    this.#desktop.focusing();
    this.focused = true;
  }

  blur(): void {
    if (!this.focused) return;
    this.focused = false;
    this.#events.emit("blurred");
  }

  minimize(): void {
    this.minimized = true;
    this.blur();
  }

  maximize(): void {
    this.minimized = false;
    if (this.maximized) return;
    this.maximized = true;
    this.#events.emit("maximized");
  }

  restore(): void {
    // A window minimised while maximised needs two calls: the first brings it back maximised
    // without an event, the second fires "restored".
    if (this.minimized) {
      this.minimized = false;
      return;
    }
    if (!this.maximized) return;
    this.maximized = false;
    this.#events.emit("restored");
  }

  close(): void {
    if (this.destroyed) return;
    // Listeners still find a living window with its bounds here. `destroy` called directly skips
    // this event.
    this.#events.emit("closing");
    this.destroy();
  }

  destroy(): void {
    if (this.destroyed) return;
    this.destroyed = true;
    this.visible = false;
    this.focused = false;
    this.#events.emit("closed");
    // Comes last, when the window already counts as destroyed and its own listeners have heard
    // "closed".
    this.#desktop.closed();
  }

  setBounds(bounds: Partial<Rect>): void {
    // `bounds` isn't touched by `maximize`, so it still holds the normal place that a partial
    // change builds on.
    if (this.maximized) this.#events.emit("restored");
    this.maximized = false;
    const before = this.bounds;
    // Fields left out keep their value. From 720 by 520 at 30, 40, `{ width: 640 }` fires
    // "resized" but not "moved"; the same bounds again fire neither.
    this.bounds = { ...before, ...bounds };
    if (before.x !== this.bounds.x || before.y !== this.bounds.y) this.#events.emit("moved");
    if (before.width !== this.bounds.width || before.height !== this.bounds.height)
      this.#events.emit("resized");
  }

  onAllWorkspaces(): void {}
  passPointer(): void {}

  send(channel: string, payload?: unknown): void {
    // Converted before the check below, so a payload that can't be carried, such as 1n, throws
    // even when the message would be dropped.
    const arrived = acrossTheWire(payload);
    if (this.destroyed || this.pageLoading || !this.page) return;
    this.sent.push({ channel, payload: arrived });
    this.#pageEvents.emit(channel, arrived);
  }
}

/** There and back as between a page and the main process, so that a test notices what would be lost. */
export function acrossTheWire(value: unknown): unknown {
  return fromWire(toWire(value));
}
