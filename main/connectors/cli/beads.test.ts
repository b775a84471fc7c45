import { expect, test } from "vitest";
import type { ToolArguments } from "../../../common/tools/toolDefinition.ts";
import { programStandIn } from "../../../testing/programStandIn.ts";
import { beadsConnector } from "./beads.ts";
import { cliConnectorTools } from "./cliConnector.ts";

/**
 * An operation name that doesn't exist gives undefined instead of a line, so a misspelt row fails
 * its comparison.
 */
const lineOf = (operation: string, args: ToolArguments) =>
  beadsConnector.operations.find(({ name }) => name === operation)?.argv?.(args);

// Quoting shows in the title: the line break becomes a space, and the apostrophe closes the
// quotes, is escaped and opens them again. Priority 0 must survive as a value, and the text "true"
// is no confirmation.
test.each<[operation: string, args: ToolArguments, line: string]>([
  [
    "init",
    { prefix: "mivo", skip_agents: true },
    "init --non-interactive --init-if-missing --prefix 'mivo' --skip-agents",
  ],
  [
    "create",
    { title: "It's\nbroken", priority: 0, labels: ["a", "b c"], estimate: 5 },
    "create --title 'It'\\''s broken' --priority '0' --labels 'a,b c' --estimate '5' --json",
  ],
  [
    "list",
    { statuses: ["open", "blocked"], include_closed: true },
    "list --no-pager --status 'open,blocked' --json",
  ],
  ["list", { statuses: [], include_closed: true, limit: 9 }, "list --no-pager --all --limit '9' --json"],
  ["show", { ids: ["a-1", "a-2"] }, "show --id 'a-1' --id 'a-2' --json"],
  ["update", { id: "a-1", assignee: "" }, "update 'a-1' --assignee '' --json"],
  ["claim", { id: "a-1" }, "update 'a-1' --claim --json"],
  ["delete", { ids: ["a-1"], confirm: "true" }, "delete 'a-1' --dry-run --json"],
  ["delete", { ids: ["a-1"], confirm: true }, "delete 'a-1' --force --json"],
])("%s %j", (operation, args, line) => {
  expect(lineOf(operation, args)).toBe(`bd ${line}`);
});

// `toThrow` looks for the text within the message, so a row may give just a part of it.
test.each<[operation: string, args: ToolArguments, reason: string]>([
  ["create", { title: "x", priority: 2.5 }, "priority must be an integer from 0 through 4"],
  ["create", { title: "x", labels: [" "] }, "--labels is required"],
  ["update", { id: "a-1" }, "update requires at least one field to change"],
  ["show", { ids: ["--all"] }, "issue id has an invalid format"],
  ["remember", { insight: " --help" }, 'insight must not begin with "-"'],
  ["list", { type: "wish" }, "type must be one of: bug, feature, task, epic, chore, decision"],
])("%s %j is refused", (operation, args, reason) => {
  expect(() => lineOf(operation, args)).toThrow(reason);
});

test("the client runs in the project, and nothing runs on bad arguments", async () => {
  const bd = programStandIn("bd");
  bd.answer(["ready", '[{"id":"a-1"}]'], ["claim", "", 3]);
  const ready = cliConnectorTools(beadsConnector).find(({ name }) => name === "beads_ready");
  const result = await ready?.run({ cwd: "/" }, { exec: bd.exec });
  expect(result && ready?.render?.(result)).toContain('[{"id":"a-1"}]');
  expect(await ready?.run({ limit: 0 }, { exec: bd.exec })).toMatchObject({
    error: true,
    output: "error: limit must be an integer from 1 through 200",
  });
  // Only the first call is recorded: the one with limit 0 was refused before any program started.
  expect(bd.calls().map(({ line }) => line)).toEqual(["ready --json"]);
});
