/*
 * Checks which calls of a hook's tools get a key, by which an approval can be found again, and
 * which get null and so are asked about each time. Each row gives a tool, its arguments, the
 * expected part of the key and, where it matters, an assessment that differs from harmless.
 */
import { expect, test } from "vitest";
import type { ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import { hookApprovalKey } from "./hookApprovals.ts";

const place = { root: "/project", cwd: "/project" };
const reader = { name: "weather", effect: "read", curatable: true, effects: [] } as Partial<ToolDefinition>;
/**
 * Has a shape of its own, so even a dangerous call gets a key; `reader` is known by name alone and
 * loses its key then.
 */
const writer = { name: "write", approvalShape: ({ path }) => `path:${path}` } as Partial<ToolDefinition>;

test.each<
  [what: string, tool: Partial<ToolDefinition>, args: object, key: object | null, assessment?: object]
>([
  [
    "command",
    { name: "run_command" },
    { command: "git fetch && git fetch" },
    { shape: "git fetch (in /project)" },
  ],
  ["command that destroys", { name: "run_command" }, { command: "git fetch && rm -rf /" }, null],
  ["tool without a shape of its own", reader, {}, { shape: "weather", version: "builtin" }],
  ["dangerous call known by the tool's name alone", reader, {}, null, { danger: true }],
  ["call that tells secrets, known the same way", reader, {}, null, { sensitive: true }],
  ["new version of a connector's tool", { ...reader, mcp: { version: "2" } }, {}, { version: "2" }],
  ["tool that may do anything", { ...reader, effects: ["network"] }, {}, null],
  ["dangerous call with a shape of its own", writer, { path: "/a" }, { shape: "path:/a" }, { danger: true }],
  ["shape too long to be told from others", writer, { path: "/a".repeat(300) }, null],
])("how a %s is known again", (_, tool, args, key, assessment = {}) => {
  const { name = "" } = tool;
  // With `command` null, the command is taken from `args.command`.
  const call = { name, args: { ...args }, command: null, place };
  const found = hookApprovalKey(
    call,
    { danger: false, sensitive: false, ...assessment },
    tool as ToolDefinition,
  );
  // Compares only the fields a row names. The long path gives 5 + 600 characters, above the limit
  // of 500, hence null.
  if (key) expect(found).toMatchObject({ tool: name, ...key });
  else expect(found).toBeNull();
});
