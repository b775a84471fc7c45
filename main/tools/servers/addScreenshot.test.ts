import { once } from "node:events";
import { rmSync, statSync } from "node:fs";
import { type AddressInfo, createServer } from "node:net";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import type { BackgroundProcess } from "../../../common/tools/services.ts";
import { programStandIn, testRepository } from "../../../testing/programStandIn.ts";
import { createAddScreenshotTool } from "./addScreenshot.ts";

test("a page of the branch's own checkout is captured and posted, and its server ends", async () => {
  const gh = programStandIn("gh");
  const { root, git, write } = testRepository();
  // Port 0 lets the system pick a free one. The server closes again to leave that number for the
  // dev script, and listens on it once spawn is called.
  const server = createServer().listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  await new Promise((closed) => server.close(closed));
  write("package.json", JSON.stringify({ name: "app", scripts: { dev: `node . --port ${port}` } }));
  git("add", ".");
  git("commit", "-qm", "App");
  const checkout = join(root, "../other");
  git("worktree", "add", "-q", "-b", "ui", checkout);
  const started: (string | undefined)[] = [];
  const spawn = ({ cwd }: { cwd?: string }): BackgroundProcess => {
    started.push(cwd);
    server.listen(port, "127.0.0.1");
    const kill = () => void server.close();
    return { pid: 1, command: "", running: true, output: () => "", kill };
  };
  const readers: number[] = [];
  const capture = async ({ path }: { path: string }) => {
    // Keeps the bits of group and others: mode 0o700 gives 0, while 0o755 would give 0o055.
    readers.push(statSync(dirname(path)).mode & 0o077);
    rmSync(dirname(path), { recursive: true });
    return { path };
  };
  const run = (args: object) =>
    createAddScreenshotTool().run(
      { branch: "ui", ...args },
      { defaultCwd: root, exec: gh.exec, spawn, capture },
    );
  gh.answer(["auth status", ""], ["pr comment ui", "https://github.com/o/r/pull/7#c\n"]);

  // Two leading slashes name another host, so this path would leave the dev server.
  expect((await run({ path: "//example.org/" })).output).toContain(
    "error: path must be a page of the dev server",
  );
  expect((await run({ branch: "gone" })).output).toContain(
    "branch 'gone' is not checked out in any worktree",
  );
  expect(started).toEqual([]);
  expect(await run({ path: "/a" })).toMatchObject({ exitCode: 0, url: "https://github.com/o/r/pull/7#c" });
  expect(started).toEqual([checkout]);
  // Nobody else reaches the picture.
  expect(readers).toEqual([0]);
  expect(server.listening).toBe(false);
  // The context has no `upload`, so the comment names the local file.
  expect(gh.calls().at(-1)?.sent).toContain(`(http://localhost:${port}/a). Screenshot saved locally at:`);
});
