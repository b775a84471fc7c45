import type { ToPage } from "../../../../common/pages/hostMessages.ts";
import type { ShellNotices } from "../../desktopShell.ts";
import type { NativeDesktop, NativeNotify } from "../../nativeDesktop.ts";

export interface BrowserNotices extends ShellNotices {
  /** Looks for the desktop's own notices, which need no window. */
  joinDesktop(desktop: NativeDesktop): Promise<void>;
  /** The user clicked a notice of a page. */
  clicked(id: number): void;
}

/** Notices of the desktop or, where it has none, those that a browser shows for one of its pages. */
export function createNotices(page: () => { post(message: ToPage): void } | null): BrowserNotices {
  const clicks = new Map<number, () => void>();
  let notify: NativeNotify | null = null;
  let count = 0;

  function showByPage(notice: { title: string; body: string }, onClick: () => void): void {
    clicks.set(++count, onClick);
    page()?.post({ type: "notice", id: count, ...notice });
  }

  return {
    async joinDesktop({ openNotices }) {
      notify = (await openNotices?.()) ?? null;
    },
    supported: () => notify !== null || page() !== null,
    show({ title, body }, onClick = () => {}) {
      const notice = { title, body };
      if (!notify) showByPage(notice, onClick);
      else notify(notice, onClick).catch(() => showByPage(notice, onClick));
    },
    clicked(id) {
      clicks.get(id)?.();
      clicks.delete(id);
    },
  };
}
