/*
 * Takes the lock with its place in the shared folder free, then taken by a file, then by a
 * symbolic link. Each time the first start must get the lock, and the second must get null while
 * its arguments reach the first.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { takeInstanceLock } from "./instanceLock.ts";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "mivo-lock-"));
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});

test.runIf(process.getuid)(
  "what others put in the way in the shared folder keeps nobody from starting",
  async () => {
    vi.stubEnv("XDG_RUNTIME_DIR", "");
    // The system's temporary folder is looked up from TMPDIR at each call, so a folder of the test
    // can play the shared one.
    vi.stubEnv("TMPDIR", join(folder, "tmp"));
    const start = { argv: ["mivo"], variables: {} };
    const inTheWay: ((place: string) => void)[] = [
      () => {},
      (place) => writeFileSync(place, ""),
      (place) => symlinkSync(folder, place),
    ];
    for (const put of inTheWay) {
      mkdirSync(join(folder, "tmp"));
      put(join(folder, "tmp", `morvane-mivo-${process.getuid?.()}`));
      const onSecondInstance = vi.fn();
      const lock = { userData: join(folder, "data"), start, onSecondInstance };
      const release = await takeInstanceLock(lock);
      expect(await takeInstanceLock(lock)).toBeNull();
      // Null only says that the owner was reached; it may read the message later.
      await vi.waitFor(() => expect(onSecondInstance).toHaveBeenCalledWith(start));
      release?.();
      rmSync(join(folder, "tmp"), { recursive: true });
    }
  },
);
