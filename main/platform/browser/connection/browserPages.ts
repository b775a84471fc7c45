/** Opens pages in windows of their own, and closes all that a browser opens by itself. */
import type { Protocol } from "devtools-protocol";
import type { NativeWindow } from "../../nativeDesktop.ts";
import type { DevtoolsConnection, DevtoolsSession } from "./devtools.ts";

/** A new page in a window of its own, showing nothing yet. */
export interface BrowserPage {
  session: DevtoolsSession;
  targetId: string;
  windowId: number;
  close(): void;
}

export interface PageOpenerOptions {
  /** Has the browser show an address in a new window; fails when it can't. */
  show(url: string): Promise<unknown>;
  /** Finds the desktop's window for a page in whose address the token stands; may never complete. */
  findWindow(token: string): Promise<NativeWindow>;
  /** Completes when the browser has ended. */
  ended: Promise<unknown>;
  /** Whether the browser was started with the first page. */
  hasFirst: boolean;
}

export interface PageOptions {
  /** Hears of the desktop's window, where it has one, as a rule just before it appears. */
  onWindow?(window: NativeWindow): void;
  /** Whether it may be the window that the browser was started with, which is seen already. */
  takesFirst?: boolean;
}

export type PageOpener = (options?: PageOptions) => Promise<BrowserPage>;

const openTimeoutMs = 20_000;

/**
 * In the user's light or dark, so that a new window doesn't flash. Its token stands in the page itself, too: there it
 * becomes part of the name by which the desktop knows the window.
 */
function blankPage(token: string): string {
  // Windows knows a window only by its title.
  const title = process.platform === "win32" ? `${token}-` : "Morvane Mivo";
  return `data:text/html,<title>${title}</title><meta name=${token}-><meta name=color-scheme content='light dark'>#${token}`;
}

const blankToken = "mivo-new-window-";

/** What a browser is started with that has the first page from the start. */
export const firstPage = blankPage(`${blankToken}1`);

/** To be made before the browser is asked to report its pages. */
export function createPageOpener(
  connection: DevtoolsConnection,
  { show, findWindow, ended, hasFirst }: PageOpenerOptions,
): PageOpener {
  /** Who waits for a page, by the token in its address. */
  const expected = new Map<string, (page: BrowserPage) => void>();
  let count = 0;

  connection.on("Target.attachedToTarget", ({ sessionId, targetInfo }) => {
    const session = connection.session(sessionId);
    if (!session) return;
    const { targetId, type, url } = targetInfo;
    const goOn = () => ignoreFailure(session.send("Runtime.runIfWaitingForDebugger"));
    if (type !== "page") return goOn();
    const close = () => ignoreFailure(connection.send("Target.closeTarget", { targetId }));
    const token = url.split("#")[1] ?? "";
    const opened = expected.get(token);
    // Whatever the program didn't open itself, a page or a keyboard shortcut of the browser did.
    if (!opened) return close();
    goOn();
    expected.delete(token);
    connection.send("Browser.getWindowForTarget", { targetId }).then(
      ({ windowId }) => opened({ session, targetId, windowId, close }),
      () => {},
    );
  });

  function open(show: (url: string) => Promise<unknown>) {
    const token = `${blankToken}${++count}`;
    // With a character behind the number, or 1 would also find 10.
    const window = findWindow(`${token}-`);
    const page = new Promise<BrowserPage>((resolve, reject) => {
      const fail = (error: unknown) => {
        clearTimeout(timer);
        expected.delete(token);
        reject(error);
      };
      const timer = setTimeout(() => fail(new Error("The browser opened no window.")), openTimeoutMs);
      expected.set(token, (page) => {
        clearTimeout(timer);
        resolve(page);
      });
      void ended.then(() => fail(new Error("The browser has ended.")));
      show(blankPage(token)).catch(fail);
    });
    page.catch(() => {});
    return { window, page };
  }

  let first = hasFirst ? open(async () => {}) : null;
  return ({ onWindow = () => {}, takesFirst = false } = {}) => {
    const opened = (takesFirst && first) || open(show);
    if (opened === first) first = null;
    opened.window.then(onWindow, () => {});
    return opened.page;
  };
}

/** Whether a frame still shows the empty page that its window was opened with. */
export function showsBlankPage({ urlFragment }: Protocol.Page.Frame): boolean {
  return urlFragment?.startsWith(`#${blankToken}`) === true;
}

/** For commands whose failure only means that their page or browser has gone meanwhile. */
export function ignoreFailure(command: Promise<unknown>): void {
  command.catch(() => {});
}
