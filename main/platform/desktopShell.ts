/**
 * All that the program asks of the desktop it runs on. A host stands behind this interface; callers never
 * know which one. Members that answer at once must stay synchronous in every host; the others are awaited. A
 * listener that fails is told of on the console, and neither other listeners nor the host take harm.
 */

/** Ends what the call that returned it began; a second call does nothing. */
export type Unsubscribe = () => void;

export interface DesktopShell {
  readonly app: ShellApp;
  readonly windows: ShellWindows;
  readonly channels: ShellChannels;
  readonly menus: ShellMenus;
  readonly tray: ShellTrays;
  readonly shortcuts: ShellShortcuts;
  readonly dialogs: ShellDialogs;
  readonly desktop: ShellDesktop;
  readonly privacy: ShellPrivacy;
  readonly secureStorage: ShellSecureStorage;
  readonly clipboard: ShellClipboard;
  readonly images: ShellImages;
  readonly displays: ShellDisplays;
  readonly capture: ShellCapture;
  readonly power: ShellPower;
  readonly notices: ShellNotices;
  readonly updater: ShellUpdater;
}

/** A desktop that is still to be started. */
export interface DesktopHost extends DesktopShell {
  /**
   * Reports `ready`, unless the program was told to quit before. Where another copy runs on the same user-data folder,
   * that one hears `secondInstance`, and this one ends.
   */
  start(): Promise<void>;
}

export type ShellFolder = "userData" | "sessionData" | "logs" | "home" | "documents" | "downloads" | "temp";

export interface ShellApp {
  /** The command line, the executable first. */
  readonly argv: readonly string[];
  readonly execPath: string;
  /** The program that runs a Node script given as its first argument, with nothing else to be set. */
  readonly scriptRuntime: string;
  /** The runtime's name of the operating system: "darwin", "win32", "linux". */
  readonly platform: NodeJS.Platform;
  readonly arch: string;
  /** Whether an installed build runs, not a development tree. */
  readonly isPackaged: boolean;
  readonly version: string;
  readonly name: string;
  /** The names under which the desktop lists the program's own windows, and those of no other program. */
  readonly windowNames: readonly string[];
  /** The absolute path of a folder; it may not exist yet. */
  folder(name: ShellFolder): string;
  /** Moves a folder of the program. Only before anything has read it. */
  setFolder(name: "userData" | "sessionData", path: string): void;
  /** The identity under which Windows groups windows and notices; elsewhere without effect. */
  setWindowsAppId(id: string): void;
  /**
   * True when this is the only running copy on its user-data folder. When false, the copy that holds the
   * lock gets `secondInstance` with this one's command line. To be asked from `ready` on.
   */
  takeSingleInstanceLock(): boolean;
  /** Makes the program the handler of a URL scheme; false where the host can't. */
  registerUrlScheme(scheme: string, options?: UrlSchemeOptions): boolean;
  /** Ends the program: beforeQuit, the windows close, willQuit. Called before `ready` it also suppresses `ready`. */
  quit(): void;
  on<E extends keyof AppEvents>(event: E, listener: (...values: AppEvents[E]) => void): Unsubscribe;
}

export interface UrlSchemeOptions {
  /** The program to start for a link and the arguments before it, when not the running executable alone. */
  execPath?: string;
  args?: readonly string[];
}

export interface AppEvents {
  /** The program can begin its work; once. What needs the desktop may still have to wait for it. */
  ready: [];
  /** The displays are known, so that windows find their places; once, after `ready`. */
  displaysKnown: [];
  /** The user asked for the program again, such as by its dock icon. */
  activate: [];
  /** The last window has closed. The program goes on. */
  allWindowsClosed: [];
  beforeQuit: [];
  /** All windows are closed and the program is about to end. */
  willQuit: [];
  /** A link of a registered scheme was opened. */
  openUrl: [url: string];
  /** Another copy was started on the same user-data folder and gave up the lock. It hands over what it was given. */
  secondInstance: [argv: readonly string[], variables: Readonly<Record<string, string>>];
  pageProcessGone: [reason: string, exitCode: number];
  helperProcessGone: [type: string, reason: string, exitCode: number];
  /** An uncaught failure, with which the main process ends. That waits for what is given here, at most 3 seconds. */
  uncaughtError: [error: unknown, waitFor: (work: Promise<unknown>) => void];
}

export interface Point {
  x: number;
  y: number;
}

export interface Size {
  width: number;
  height: number;
}

export interface Rect extends Point, Size {}

export type TitleBar = "normal" | "hidden" | "hiddenInset";

export interface WindowOptions extends Size {
  /** Left out, the desktop places the window. */
  x?: number;
  y?: number;
  minWidth?: number;
  minHeight?: number;
  title?: string;
  /** Whether the window shows itself at once; default true. */
  visible?: boolean;
  /** Whether the desktop draws a frame; default true. */
  frame?: boolean;
  titleBar?: TitleBar;
  /** Where macOS draws the window buttons under a hidden title bar. */
  buttonPosition?: Point;
  resizable?: boolean;
  maximizable?: boolean;
  fullScreenable?: boolean;
  alwaysOnTop?: boolean;
  inTaskbar?: boolean;
  transparent?: boolean;
  focusable?: boolean;
  shadow?: boolean;
  /** A CSS colour shown before the page has drawn. */
  background?: string;
  /**
   * Whether the page gets the bridge to the main process; default false. Such a window shows the program's own pages
   * only, wherever they try to lead.
   */
  bridge?: boolean;
}

export interface ShellWindow {
  readonly id: number;
  /** The window can no longer be used; every command on it does nothing. */
  readonly destroyed: boolean;
  readonly visible: boolean;
  readonly focused: boolean;
  readonly minimized: boolean;
  readonly maximized: boolean;
  readonly pageLoading: boolean;
  /** Those of the normal state, also while the window is maximised or minimised. */
  readonly bounds: Rect;

  /** Loads one of the program's own pages, such as "chat"; completes when it can be told things, hidden or not. */
  loadPage(name: string): Promise<void>;
  /** Loads a foreign address; refused in a window that has the bridge. */
  loadUrl(url: string): Promise<void>;
  /** A picture of the page; empty when there is none. */
  capturePage(): Promise<ShellImage>;

  show(): void;
  /** Brings the window to the front, also from the task bar, where that can leave the focus to whoever has it. */
  showWithoutFocus(): void;
  hide(): void;
  focus(): void;
  minimize(): void;
  maximize(): void;
  /** Back from minimised or maximised. */
  restore(): void;
  /** Asks the window to close: closing, then closed. */
  close(): void;
  /** Ends the window at once, without `closing`. */
  destroy(): void;
  /** A maximised window becomes a normal one. */
  setBounds(bounds: Partial<Rect>): void;
  /** Shows the window on every workspace and, where the desktop can, also over full-screen apps. */
  onAllWorkspaces(on: boolean, options?: { overFullScreen?: boolean }): void;
  /** Lets the pointer through to what lies below; with forwardMoves the page still sees it move. */
  passPointer(on: boolean, options?: { forwardMoves?: boolean }): void;
  /**
   * Sends one event to the page. Kept in order; dropped when the window is destroyed or its page not loaded.
   * Throws for a payload that is no plain value.
   */
  send(channel: string, payload?: unknown): void;
  on<E extends keyof WindowEvents>(event: E, listener: (...values: WindowEvents[E]) => void): Unsubscribe;
}

export interface WindowEvents {
  /** The first page can be shown without a flash. */
  readyToShow: [];
  /** What the page held and was doing is lost: another one loads, or it crashed. */
  pageGone: [];
  pageLoaded: [];
  moved: [];
  resized: [];
  maximized: [];
  restored: [];
  blurred: [];
  /** The window is about to close; its bounds can still be read. */
  closing: [];
  closed: [];
}

/** The window page that a message came from. */
export interface Sender {
  readonly windowId: number;
}

export interface ShellWindows {
  create(options: WindowOptions): ShellWindow;
  /** Every window that is not destroyed, oldest first. */
  all(): ShellWindow[];
  focusedWindow(): ShellWindow | null;
  /** Whether what a transparent window doesn't draw shows what lies below it. */
  canSeeThrough(): Promise<boolean>;
  /** The window whose page sent a message, or null when it is gone. */
  ofSender(sender: Sender): ShellWindow | null;
}

/**
 * Messages between the program's own pages and the main process. Order is kept, bytes are carried as
 * `Uint8Array`, and a failure crosses as its message. Messages of foreign pages are dropped.
 */
export interface ShellChannels {
  /** Answers a request channel. One handler a channel; a second one throws. */
  handle(channel: string, handler: (sender: Sender, ...args: unknown[]) => unknown): Unsubscribe;
  /** Hears a one-way channel. */
  listen(channel: string, listener: (sender: Sender, ...args: unknown[]) => void): Unsubscribe;
}

/** A standard item with the desktop's own label, accelerator and action. */
export type MenuRole =
  | "about"
  | "hide"
  | "hideOthers"
  | "unhide"
  | "quit"
  | "close"
  | "undo"
  | "redo"
  | "cut"
  | "copy"
  | "paste"
  | "selectAll"
  | "reload"
  | "toggleDevTools"
  | "resetZoom"
  | "zoomIn"
  | "zoomOut"
  | "toggleFullScreen"
  | "minimize"
  | "zoom"
  | "front"
  | "window"
  | "help";

export type MenuItem =
  | { type: "separator" }
  | {
      type?: "item";
      label?: string;
      role?: MenuRole;
      accelerator?: string;
      enabled?: boolean;
      run?: () => void;
    }
  | { type: "submenu"; label?: string; role?: MenuRole; items: MenuItem[] };

export interface ShellMenus {
  setApplicationMenu(items: MenuItem[]): void;
  /** Opens the application menu over a window, at the pointer where no position is given; without a menu nothing. */
  popUpApplicationMenu(window: ShellWindow, position?: Partial<Point>): void;
  popUp(window: ShellWindow, items: MenuItem[], position?: Partial<Point>): void;
}

export interface ShellTray {
  setMenu(items: MenuItem[]): void;
  remove(): void;
}

export interface ShellTrays {
  /** Fails where the desktop has no tray. */
  create(options: { icon: ShellImage; tip: string; onClick(): void }): Promise<ShellTray>;
}

export interface ShortcutTerms {
  /** What it does, for desktops that ask the user about it. */
  label?: string;
  /** The desktop gives no key after all: the user may take a while to answer. */
  onRefused?(): void;
}

export interface ShellShortcuts {
  /**
   * Runs an action whatever program has the focus, once for each press. False, never a failure, for a chord that is
   * malformed, taken or can't be had.
   */
  register(accelerator: string, action: () => void, terms?: ShortcutTerms): Promise<boolean>;
  unregisterAll(): void;
}

export interface MessageOptions {
  type?: "info" | "warning" | "error" | "question";
  title?: string;
  message: string;
  detail?: string;
  buttons?: string[];
  defaultButton?: number;
  /** The button that Escape and the close button stand for; default the last. */
  cancelButton?: number;
  /**
   * For what the user can't expect, since they didn't cause it: it takes no focus, and stands over the given window or
   * in one of its own. Nothing that they press counts before they can have read it.
   */
  quiet?: boolean;
}

export interface ShellDialogs {
  /** The index of the chosen button. */
  message(options: MessageOptions, parent?: ShellWindow): Promise<number>;
  /** The chosen path, or null when cancelled. The user has agreed to replace a file that is there. */
  saveFile(options: SaveFileOptions, parent?: ShellWindow): Promise<string | null>;
  /** The chosen folder, or null when cancelled. */
  chooseFolder(options: { title?: string; startIn?: string }, parent?: ShellWindow): Promise<string | null>;
}

export interface SaveFileOptions {
  title?: string;
  /** The suggested path or file name. */
  suggested?: string;
  filters?: { name: string; extensions: string[] }[];
}

export type PrivacyPane = "screenRecording" | "microphone" | "accessibility";

export interface ShellDesktop {
  /** Opens a web address with the user's browser; fails for any other address. */
  openInBrowser(url: string): Promise<void>;
  /** Opens the system's privacy settings at a pane; false where there are none. */
  openPrivacyPane(pane: PrivacyPane): Promise<boolean>;
  /** Shows a file in the file manager. */
  revealFile(path: string): Promise<void>;
}

export type MediaStatus = "granted" | "denied" | "restricted" | "notDetermined" | "unknown";

/**
 * The program's own pages may use microphone, clipboard and notices without a question, and no other page may. They
 * play sound without a click, too.
 */
export interface ShellPrivacy {
  mediaStatus(kind: "microphone" | "screen"): MediaStatus;
  accessibilityTrusted(): boolean;
  /** Asks for the microphone where the system asks; whether it may be used. */
  askMicrophone(): Promise<boolean>;
}

export interface ShellSecureStorage {
  /** Null until the system has answered, false where it keeps no secrets. Only when it is true don't seal and open throw. */
  readonly available: boolean | null;
  /** Asks the system, once. It may answer only when the user has unlocked their keyring. */
  ask(): Promise<boolean>;
  seal(text: string): Uint8Array;
  /** Throws when the bytes were not sealed here. */
  open(sealed: Uint8Array): string;
}

export interface ShellClipboard {
  /** "" where there is no text or it can't be read. */
  readText(): Promise<string>;
  /** Fails when the text didn't reach the clipboard. */
  writeText(text: string): Promise<void>;
}

/** A decoded picture; only the host that made it looks inside. */
export interface ShellImage {
  readonly isEmpty: boolean;
  readonly size: Size;
}

/** Pictures are decoded in threads of their own: a photo takes half a second. */
export interface ShellImages {
  /** An empty image when the file is missing or no picture. */
  fromFile(path: string): Promise<ShellImage>;
  fromPng(bytes: Uint8Array): Promise<ShellImage>;
  /** With only one side given, the other follows in proportion. */
  resize(image: ShellImage, size: Partial<Size>): Promise<ShellImage>;
  crop(image: ShellImage, area: Rect): Promise<ShellImage>;
  toPng(image: ShellImage): Promise<Uint8Array>;
  /** Quality 0 to 100. */
  toJpeg(image: ShellImage, quality: number): Promise<Uint8Array>;
}

export interface Display {
  id: number;
  bounds: Rect;
  /** The bounds without task bars and docks. */
  workArea: Rect;
  scale: number;
}

export interface ShellDisplays {
  primary(): Display;
  all(): Display[];
  nearestTo(point: Point): Display;
  /** The display that shows the most of an area. */
  matching(area: Rect): Display;
  /** Where the pointer is; where the desktop doesn't tell, in the middle of the window last used. */
  cursor(): Promise<Point>;
}

export interface CaptureSource {
  id: string;
  /** The window's title or the screen's name. */
  name: string;
  /** Taken when it is asked for, since a picture of each window would take long. */
  thumbnail(): Promise<ShellImage>;
}

export interface ShellCapture {
  /**
   * Thumbnails fit into the given size; that of a window that can't be seen is empty. The windows in front come first,
   * without the program's own. Nothing where the host can't capture; fails with a `DesktopRefusal` where the desktop
   * doesn't allow it.
   */
  sources(kind: "screen" | "window", size: Size): Promise<CaptureSource[]>;
}

export interface PowerEvents {
  screenLocked: [];
  screenUnlocked: [];
}

export interface ShellPower {
  /** Keeps the system from suspending the program; the handle ends it. */
  blockSuspension(): number;
  isBlocking(handle: number): boolean;
  release(handle: number): void;
  /** Whether the user has been away for at least `idleSeconds`, as far as it was known when this was last asked. */
  idleState(idleSeconds: number): "active" | "idle" | "locked" | "unknown";
  on<E extends keyof PowerEvents>(event: E, listener: (...values: PowerEvents[E]) => void): Unsubscribe;
}

export interface ShellNotices {
  supported(): boolean;
  show(notice: { title: string; body: string }, onClick?: () => void): void;
}

export interface UpdaterEvents {
  downloaded: [version: string];
  /** The check found nothing to install. */
  upToDate: [];
  error: [error: unknown];
}

export interface ShellUpdater {
  /** Throws where the host can't update the program. */
  setFeed(url: string): void;
  /** Comes to one of the events, whatever happens. */
  check(): void;
  quitAndInstall(): void;
  on<E extends keyof UpdaterEvents>(event: E, listener: (...values: UpdaterEvents[E]) => void): Unsubscribe;
}
