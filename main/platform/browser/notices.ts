import type { ToPage } from "../../../common/pages/hostMessages.ts";
import type { ShellNotices } from "../desktopShell.ts";

export interface BrowserNotices extends ShellNotices {
  /** The user clicked a notice. */
  clicked(id: number): void;
}

/** Notices of the system, which a browser shows for one of its pages. */
export function createNotices(page: () => { post(message: ToPage): void } | null): BrowserNotices {
  const clicks = new Map<number, () => void>();
  let count = 0;
  return {
    supported: () => page() !== null,
    show({ title, body }, onClick = () => {}) {
      clicks.set(++count, onClick);
      page()?.post({ type: "notice", id: count, title, body });
    },
    clicked(id) {
      clicks.get(id)?.();
      clicks.delete(id);
    },
  };
}
