/*
 * Drives the watch tool with a small watch service that records its requests, and checks both
 * those requests and the words that come back. The service takes the first request and throws from
 * the second on, so the calls have to stay in this order.
 */
import { expect, test } from "vitest";
import type { WatchRequest } from "../../common/tools/services.ts";
import { createWatchTool } from "./watchTool.ts";

test("a watch is started in the turn's folder, and stopped by its id", async () => {
  const asked: WatchRequest[] = [];
  const watches = {
    create(request: WatchRequest) {
      asked.push(request);
      // The request is recorded before this throw, so the second one can be examined although it
      // failed.
      if (asked.length > 1) throw new Error("watch: already watching 1 conditions; stop one first");
      return { jobId: "j1", label: "watch: CI is green", deadlineAt: Date.now() + 90 * 60_000 };
    },
    stop: (id: string) => id === "j1",
  };
  const tool = createWatchTool({ watches });
  const run = async (args: object) => (await tool.run({ ...args }, { defaultCwd: "/work" })).output;
  expect(await run({ condition: " CI is green ", deadline_mins: 90, action: "pause" })).toBe(
    'Watching "watch: CI is green" as job j1. I\'ll announce once if it\'s met; I stop after ~90 minutes either way. check_jobs shows the poll history; watch with action "stop" cancels it.',
  );
  // The action "pause" isn't "stop", so it starts a watch. toEqual passes over undefined keys, so
  // the label that wasn't given doesn't matter.
  expect(asked).toEqual([{ condition: "CI is green", deadlineMins: 90, cwd: "/work" }]);
  await run({ condition: "The report is there", path: "../inbox/report.pdf" });
  // The path is resolved from /work, where ".." leads to the root.
  expect(asked[1]).toMatchObject({ cwd: "/work", path: "/inbox/report.pdf" });
  const judged = (path: string) => tool.classify?.({ path }, { root: "/work", cwd: "/work" });
  expect(judged("report.pdf")).toBe("safe");
  expect(judged("../inbox/report.pdf")).toMatchObject({ tier: "prompt", reason: expect.any(String) });
  expect(await run({ condition: "x" })).toBe(
    "error: watch failed to start: watch: already watching 1 conditions; stop one first",
  );
  expect(await run({})).toBe("error: condition is required; nothing is being watched");
  expect(await run({ action: "stop", jobId: " j1 " })).toBe("Stopped watching (job j1).");
  expect(await run({ action: "stop", jobId: "j2" })).toBe("error: no running watch with id j2");
  // The line break and the space fold into one space. "a " takes 2 of the 80 characters, which
  // leaves 78 for the rest.
  expect(tool.summarize?.({ condition: `a\n ${"b".repeat(90)}` })).toBe(`watch: a ${"b".repeat(78)}`);
});
