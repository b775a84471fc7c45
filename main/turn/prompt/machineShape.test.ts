/*
 * Checks the scan and the sentence built from it in one table. Both probes are replaced by lookups
 * in the row's own lists, so the programs on the machine that runs the tests don't matter.
 */
import { expect, test } from "vitest";
import { machineShapeSummary, scanMachineShape } from "./machineShape.ts";

const nothing = "No familiar tools detected yet — you're all set to start.";

test.each([
  [["git"], ["Xcode"], "developer", "Found git and Xcode — set up for development."],
  [
    ["git", "gh", "claude"],
    [],
    "developer",
    "Found git, GitHub CLI and Claude Code — set up for development.",
  ],
  [["git"], ["Slack"], "general", "Found git and Slack — ready to go."],
  [["python3"], ["Microsoft Excel"], "general", "Found python3 and Microsoft Excel — ready to go."],
  [[], ["Microsoft Excel"], "creative", "Found Microsoft Excel — set up for creative work."],
  [["node"], ["Figma"], "creative", "Found node and Figma — set up for creative work."],
  [[], [], "general", nothing],
])("a machine with %j and %j: %s", (tools, apps, shape, summary) => {
  const found = scanMachineShape({
    isOnPath: (program) => tools.includes(program),
    appExists: (path) => apps.some((name) => path === `/Applications/${name}.app`),
  });
  // The scan keeps its own probing order, so a row has to list its tools and apps in that order to
  // be equal.
  expect(found).toEqual({ tools, apps, frontier: tools.filter((name) => name === "claude"), shape });
  expect(machineShapeSummary(found)).toBe(summary);
});
