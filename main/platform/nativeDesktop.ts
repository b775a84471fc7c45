/**
 * What an ordinary desktop lets any program do: to the windows of its browser, which are windows like others, and
 * for itself. A desktop leaves out what it lacks, and the host then does without. All places and sizes are in real
 * pixels of the screen.
 */
import type { ParsedChord } from "../../common/shortcuts/chords.ts";
import type { Point, Rect, ShortcutTerms, Size, Unsubscribe } from "./desktopShell.ts";

export interface NativeDesktop {
  /**
   * Finds the window that the browser with this process id opens for an address in which the token stands. To be called
   * before it does; answers just before the window appears, so that it appears as it was changed.
   */
  windowOf?(token: string, browserPid: number): Promise<NativeWindow>;
  /** Where the pointer is, and whether one of its buttons is pressed; null while the desktop doesn't tell. */
  pointer?(): Promise<Pointer | null>;
  /** How long nobody has touched keyboard or pointer; null where that isn't known. */
  idleMs?(): Promise<number | null>;
  /** Has a chord run an action whatever program has the focus; null when it is taken or no key has it. */
  grabKey?(chord: ParsedChord, action: () => void, terms?: ShortcutTerms): Promise<Unsubscribe | null>;
  /** Fails when the desktop takes no pictures. */
  readonly pictures?: NativePictures;
  /** One of the program's windows has got the focus, without which some desktops don't ask the user. */
  noteFocus?(): Promise<void>;
  /** Fails where the desktop has no place for it. */
  createTray?(options: NativeTrayOptions): Promise<NativeTray>;
  /** What shows notices without a window; fails where nobody does. */
  openNotices?(): Promise<NativeNotify>;
  /** Tells whenever the screen is locked or unlocked. */
  onLock?(listener: (locked: boolean) => void): Promise<Unsubscribe>;
  /** Completes once the service that keeps the user's secrets can answer; fails where there is none. */
  keychainReady?(): Promise<void>;
  /** Keeps the system from standby; left out where a program of the system does that. */
  keepAwake?(): Promise<Unsubscribe>;
  /** Gives back keys, tray icons and connections. */
  close(): Promise<void>;
}

export type NativeNotify = (notice: { title: string; body: string }, onClick: () => void) => Promise<void>;

export interface Pointer extends Point {
  isPressed: boolean;
}

/** A window of the browser. Every command on one that is gone does nothing. */
export interface NativeWindow {
  /** As in the list of windows to take a picture of. */
  readonly id: number;
  frame(on: boolean): void;
  onTop(on: boolean): void;
  inTaskbar(on: boolean): void;
  onAllWorkspaces(on: boolean): void;
  /** Whether the window can have the focus; off before it appears, it comes without. */
  focusable(on: boolean): void;
  minSize(size: Size): void;
  /** Shows the window, in front and with the focus, or leaves the focus where it is. */
  show(withFocus: boolean): void;
  /** Takes the window from the screen and the task bar. Completes once it can be shown again. */
  hide(): Promise<void>;
  place(): Promise<Rect>;
  moveTo(place: Point): void;
  /** Only these parts are drawn and can be hit; null is the whole window. */
  shape(parts: readonly Rect[] | null): void;
  /** Whether the pointer goes through to what lies below. */
  passPointer(on: boolean): void;
}

/** Four bytes for each pixel: red, green, blue and one that is always 255. */
export interface Picture extends Size {
  pixels: Uint8Array;
}

export interface NativePictures {
  screen(): Promise<Picture>;
  /** The windows that the user sees in the task bar, the one in front first. */
  windows(): Promise<{ id: number; title: string }[]>;
  /** A window also where others cover it, as far as the desktop can; null when it is gone or shows nothing. */
  window(id: number): Promise<Picture | null>;
}

export type NativeMenuItem =
  | { type: "separator" }
  | { type: "item"; label: string; enabled: boolean; run(): void }
  | { type: "submenu"; label: string; items: NativeMenuItem[] };

export interface NativeTrayOptions {
  icon: Picture;
  tip: string;
  onClick(): void;
}

export interface NativeTray {
  setMenu(items: NativeMenuItem[]): void;
  remove(): Promise<void>;
}
