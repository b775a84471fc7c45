/** macOS lets no program change another's windows; what its own tools tell and take is used. */
import { execFile } from "node:child_process";
import { promisify } from "node:util";
import type { NativeDesktop } from "../../nativeDesktop.ts";

const run = promisify(execFile);
const answerTimeoutMs = 5000;

export function createMacDesktop(): NativeDesktop {
  return {
    async idleMs() {
      const { stdout } = await run("ioreg", ["-c", "IOHIDSystem", "-d", "4"], { timeout: answerTimeoutMs });
      const nanoseconds = /"HIDIdleTime" = (\d+)/.exec(stdout)?.[1];
      return nanoseconds ? Number(nanoseconds) / 1e6 : null;
    },
    openNotices:
      async () =>
      async ({ title, body }) => {
        // As arguments, so that nothing in the texts is read as a script. Such a notice can't tell of a click.
        const script =
          "on run argv\ndisplay notification (item 2 of argv) with title (item 1 of argv)\nend run";
        await run("osascript", ["-e", script, title, body], { timeout: answerTimeoutMs });
      },
    close: async () => {},
  };
}
