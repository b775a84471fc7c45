/** What the browser host and the script that it puts into each page say to each other, besides page channels. */

export type FromPage =
  | { type: "request"; id: number; channel: string; args: unknown[] }
  | { type: "send"; channel: string; args: unknown[] }
  /** The window was moved, resized, focused or left. */
  | { type: "window"; focused: boolean }
  /** An area that moves the window was pressed. */
  | { type: "drag" }
  /** The page may look different now. */
  | { type: "drawn" }
  | { type: "open"; url: string }
  | { type: "accelerator"; accelerator: string }
  | { type: "noticeClicked"; id: number };

export type ToPage =
  | { type: "reply"; id: number; value: unknown }
  | { type: "failure"; id: number; message: string }
  | { type: "event"; channel: string; payload: unknown }
  | { type: "accelerators"; chords: KeyChord[] }
  | { type: "zoom"; change: Zoom }
  /** From now on the script says when the page may look different. */
  | { type: "watchDrawing" }
  | { type: "notice"; id: number; title: string; body: string };

/** Said to the script that draws over the page, which hears and answers nothing but this. */
export interface OverlayQuestion {
  id: number;
  overlay: Overlay;
}

export interface OverlayAnswer {
  id: number;
  answer: unknown;
}

/** A key with exactly these modifiers. */
export interface KeyChord {
  accelerator: string;
  /** `KeyboardEvent.key` in lower case. */
  key: string;
  /** `KeyboardEvent.code`, where the modifiers make another character of the key. */
  code?: string;
  ctrl: boolean;
  meta: boolean;
  alt: boolean;
  /** Left out where it doesn't matter. */
  shift?: boolean;
}

export type Zoom = "resetZoom" | "zoomIn" | "zoomOut";

/** Something that the host shows over a page and that the user answers. */
export type Overlay =
  | { type: "menu"; x?: number; y?: number; entries: MenuEntry[] }
  | {
      type: "message";
      title: string;
      message: string;
      detail: string;
      buttons: string[];
      defaultButton: number;
      cancelButton: number;
      /** A press doesn't count when it may have been meant for something else. */
      quiet: boolean;
    }
  | {
      type: "path";
      title: string;
      confirm: string;
      folder: string;
      folders: string[];
      parent: string;
      fileName?: string;
    };

export type MenuEntry =
  | { type: "separator" }
  | { type: "item"; label: string; keys: string; enabled: boolean; path: number[] }
  | { type: "submenu"; label: string; entries: MenuEntry[] };
