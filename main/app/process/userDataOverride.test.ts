import { mkdirSync, mkdtempSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { createTestShell } from "../../../testing/testShell.ts";
import { applyUserDataOverride } from "./userDataOverride.ts";

test.skipIf(process.platform === "win32")(
  "only the user reaches the program's state, unless they keep it elsewhere",
  () => {
    const folder = mkdtempSync(join(tmpdir(), "mivo-state-"));
    onTestFinished(() => rmSync(folder, { recursive: true }));
    const [usual, own] = [join(folder, "usual"), join(folder, "own")];
    for (const path of [usual, own]) mkdirSync(path, { mode: 0o755 });
    const modeOf = (path: string) => statSync(path).mode & 0o777;
    const shell = createTestShell({ folders: { userData: usual } });
    applyUserDataOverride(shell, { MORVANE_MIVO_USER_DATA: own });
    expect([shell.app.folder("userData"), modeOf(own), modeOf(usual)]).toEqual([own, 0o755, 0o755]);
    applyUserDataOverride(createTestShell({ folders: { userData: usual } }), {});
    expect(modeOf(usual)).toBe(0o700);
  },
);
