/**
 * What a browser can't do with its window, but the desktop can. All is remembered until the desktop has found the
 * window, and again when it is another one; where there is no such desktop, nothing happens.
 */
import type { Point, WindowOptions } from "../../desktopShell.ts";
import { drawnParts } from "../../native/drawnParts.ts";
import type { NativeDesktop, NativeWindow, Pointer } from "../../nativeDesktop.ts";
import { decodePicture } from "../../pictures.ts";
import { ignoreFailure } from "../connection/browserPages.ts";
import type { DevtoolsSession } from "../connection/devtools.ts";

export interface DesktopWindowHost {
  desktop(): Promise<NativeDesktop>;
  /** Real pixels for each of a page. */
  scale(): number;
}

/** How often to look where the pointer is while it passes through a window or moves one. */
const pointerIntervalMs = { passing: 50, dragging: 12 };

export class DesktopWindow {
  readonly #host: DesktopWindowHost;
  readonly #options: WindowOptions;
  #window: NativeWindow | null = null;
  #session: DevtoolsSession | null = null;
  #onAllWorkspaces = false;
  #passing: { forwardMoves: boolean } | null = null;
  #forwarding: NodeJS.Timeout | undefined;
  #isCutting = false;
  #mustCutAgain = false;

  constructor(options: WindowOptions, host: DesktopWindowHost) {
    this.#options = options;
    this.#host = host;
  }

  /** The desktop's number of the window, once it is found. */
  get id(): number | null {
    return this.#window?.id ?? null;
  }

  /** The window is about to appear, and it appears as it was asked for. */
  take(window: NativeWindow, { visible, focused }: { visible: boolean; focused: boolean }): void {
    this.#window = window;
    const { frame = true, alwaysOnTop = false, inTaskbar = true, focusable = true } = this.#options;
    const { minWidth = 0, minHeight = 0, transparent } = this.#options;
    const scale = this.#host.scale();
    if (!frame) window.frame(false);
    if (alwaysOnTop) window.onTop(true);
    if (!inTaskbar) window.inTaskbar(false);
    if (!focusable || !focused) window.focusable(false);
    if (minWidth || minHeight) {
      window.minSize({ width: Math.round(minWidth * scale), height: Math.round(minHeight * scale) });
    }
    // One that isn't to be seen yet takes part in all but the picture: hidden for real, its page would not load.
    if (transparent || !visible) window.shape([]);
    if (this.#onAllWorkspaces) window.onAllWorkspaces(true);
    if (this.#passing) this.passPointer(true, this.#passing);
  }

  /** Its page can be told things. Completes once a window that isn't to be seen is hidden for real. */
  async attach(session: DevtoolsSession, { visible }: { visible: boolean }): Promise<void> {
    this.#session = session;
    // It gets its shape only then, or it would be seen for a moment.
    if (!visible) await this.hide();
    if (this.#options.focusable !== false) this.#window?.focusable(true);
    if (!this.#options.transparent) {
      this.#window?.shape(null);
      return;
    }
    const color = { r: 0, g: 0, b: 0, a: 0 };
    ignoreFailure(session.send("Emulation.setDefaultBackgroundColorOverride", { color }));
    void this.cut();
  }

  detach(): void {
    this.#window = null;
    this.#session = null;
    clearInterval(this.#forwarding);
  }

  /** Whether the desktop did it. */
  show(withFocus: boolean): boolean {
    const canFocus = withFocus && this.#options.focusable !== false;
    if (canFocus) this.#window?.focusable(true);
    this.#window?.show(canFocus);
    return this.#window !== null;
  }

  async hide(): Promise<void> {
    await this.#window?.hide();
  }

  onAllWorkspaces(on: boolean): void {
    this.#onAllWorkspaces = on;
    this.#window?.onAllWorkspaces(on);
  }

  passPointer(on: boolean, { forwardMoves = false } = {}): void {
    this.#passing = on ? { forwardMoves } : null;
    this.#window?.passPointer(on);
    clearInterval(this.#forwarding);
    if (!on || !forwardMoves || !this.#window) return;
    let last = "";
    this.#forwarding = setInterval(async () => {
      const place = await this.#pointerInPage();
      if (!place || last === `${place.x},${place.y}`) return;
      last = `${place.x},${place.y}`;
      if (this.#session) {
        ignoreFailure(this.#session.send("Input.dispatchMouseEvent", { type: "mouseMoved", ...place }));
      }
    }, pointerIntervalMs.passing);
  }

  /** Moves a window without a frame with the pointer, until its button is released. */
  async drag(): Promise<void> {
    const { pointer } = await this.#host.desktop();
    const window = this.#window;
    if (!pointer || !window || this.#options.frame !== false) return;
    const [from, start] = await Promise.all([pointer(), window.place()]);
    if (!from) return;
    for (let now: Pointer | null = from; now?.isPressed; now = await pointer()) {
      window.moveTo({ x: start.x + now.x - from.x, y: start.y + now.y - from.y });
      await new Promise((resolve) => setTimeout(resolve, pointerIntervalMs.dragging));
    }
  }

  /** Cuts a see-through window to what its page draws now. */
  async cut(): Promise<void> {
    this.#mustCutAgain = true;
    if (this.#isCutting || !this.#options.transparent) return;
    this.#isCutting = true;
    while (this.#mustCutAgain && this.#session && this.#window) {
      this.#mustCutAgain = false;
      const picture = await this.#session
        .send("Page.captureScreenshot", { format: "png" })
        .then(({ data }) => decodePicture(Buffer.from(data, "base64")))
        .catch(() => null);
      if (picture) this.#window?.shape(drawnParts(picture));
    }
    this.#isCutting = false;
  }

  async #pointerInPage(): Promise<Point | null> {
    const { pointer } = await this.#host.desktop();
    const window = this.#window;
    if (!pointer || !window) return null;
    const [at, place] = await Promise.all([pointer(), window.place()]).catch(() => []);
    const scale = this.#host.scale();
    return at && place ? { x: (at.x - place.x) / scale, y: (at.y - place.y) / scale } : null;
  }
}
