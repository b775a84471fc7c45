/** Controls of the window that asks, and links for the user's browser. */
import type { DesktopShell, Sender, ShellWindow } from "../../platform/desktopShell.ts";
import type { PageHandlers } from "../process/pageHandlers.ts";

export function registerWindowHandlers(pages: PageHandlers, shell: DesktopShell): void {
  // Turns an action on a window into a listener: the window is looked up from the sender at each
  // message, and a sender without one is ignored.
  const onWindow = (act: (window: ShellWindow) => void) => (sender: Sender) => {
    const window = shell.windows.ofSender(sender);
    if (window) act(window);
  };
  pages.listen(
    "windowMinimize",
    onWindow((window) => window.minimize()),
  );
  pages.listen(
    "windowMaximizeToggle",
    onWindow((window) => (window.maximized ? window.restore() : window.maximize())),
  );
  pages.listen(
    "windowClose",
    onWindow((window) => window.close()),
  );
  // The comparison makes a plain false of a missing window.
  pages.handle("windowIsMaximized", (sender) => shell.windows.ofSender(sender)?.maximized === true);
  pages.handle("openExternal", async (_, url) => {
    if (typeof url !== "string" || !/^https?:\/\//i.test(url)) return false;
    await shell.desktop.openInBrowser(url);
    return true;
  });
}
