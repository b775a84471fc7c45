/*
 * Follows tool use from single runs to the order in which tools are offered. Repeated runs are
 * counted as redundant, finished episodes are summed to useful runs for each tool, and such sums,
 * with shared ratings, rank the specs. The sums of the second test have the shape that the third
 * passes as `local`.
 */
import { expect, test } from "vitest";
import type { FunctionSpec } from "../../../common/sessions/chatMessage.ts";
import { countRedundantToolRuns } from "../../turn/state/redundantRuns.ts";
import { rankToolsByInstincts, toolUseCounts } from "./toolRanking.ts";

const run = (tool: string, args: unknown = {}) => ({ tool, args });

// Listing folders in a row counts as redundant even with different arguments, while file reads
// must match, whatever the order of their keys. A write in between makes the second read useful
// again.
test.each<[string, unknown[], number]>([
  ["folders listed one after the other", [run("list_dir", 1), run("list_dir", 2), run("list_dir", 3)], 2],
  ["the same file twice", [run("read_file", { b: 1, a: 2 }), run("read_file", { a: 2, b: 1 })], 1],
  ["the same file after a write", [run("read_file"), run("write_file"), run("read_file")], 0],
  ["plans and other events", ["update_plan", "update_plan", { type: "tool_result", tool: "grep" }], 0],
])("redundant runs: %s", (_, runs, redundant) => {
  expect(countRedundantToolRuns(runs).redundant).toBe(redundant);
});

test("only the useful runs of work that succeeded count", () => {
  const episode = (outcome: string, fields: object) => ({ episode: { outcome, ...fields } });
  // `grep` gets 3 - 1 = 2 from the first episode and 1 from the second, whose empty usage falls
  // back to the names in `tools`. `glob` counts once, as the first episode has usage and the third
  // was stopped.
  const counts = toolUseCounts([
    episode("completed", { usage: { tools: [{ tool: "grep", runs: 3, redundant: 1 }] }, tools: ["glob"] }),
    episode("accepted", { usage: { tools: [] }, tools: ["grep", "glob", " "] }),
    episode("stopped", { tools: ["glob"] }),
  ]);
  expect(counts).toEqual({ grep: 3, glob: 1 });
});

test("tools stand in the order in which they were useful", () => {
  const specs = ["a", "mine", "grep", "judged", "glob", "older"].map((name): FunctionSpec => {
    return { type: "function", function: { name, description: "", parameters: {} } };
  });
  const judged = { acceptRate: 0.9, decisions: 5 };
  // Local counts lead, 5 before 3, then the shared rating of `judged`. `older` was rated at
  // another version and `mine` has a null version, so both stay behind in their original order
  // with `a`.
  const { tools, ranks, usedShared } = rankToolsByInstincts(specs, {
    local: { grep: 3, glob: 5 },
    shared: { judged, older: { ...judged, version: "1" }, mine: judged },
    versions: { older: "2", mine: null },
  });
  const names = tools.map((spec) => spec.function.name);
  expect(names).toEqual(["glob", "grep", "judged", "a", "mine", "older"]);
  expect(usedShared).toBe(true);
  // Each place weighs one over its rank, 2.45 in all for six tools, so the second has 0.5 / 2.45,
  // about 0.2.
  const share = 1 + 1 / 2 + 1 / 3 + 1 / 4 + 1 / 5 + 1 / 6;
  expect(ranks.get("grep")).toEqual({ rank: 2, candidateCount: 6, propensity: 1 / 2 / share });
});
