/*
 * Pins down how a model's reply is sorted into calls that run, calls that are reported as
 * unusable, and text that only looks like a call. Malformed calls go through both `parseToolCalls`
 * and `findUnusableCalls`, to show that what the first drops the second reports with a reason.
 * Further tables cover shell commands written out as text and call syntax that is detected but not
 * run. The last test checks the wording that `endNotice` makes from such issues.
 */
import { describe, expect, test } from "vitest";
import { detectUnparsedCallSyntax, findUnusableCalls, parseToolCalls } from "./toolCallParsing.ts";
import { endNotice } from "./turnNotices.ts";

const names = new Set(["grep", "run_command"]);
/**
 * Wraps bare function parts as calls without id or type. The cast to `never` lets shapes through
 * that the message type would forbid.
 */
const calling = (...functions: unknown[]) =>
  ({ tool_calls: functions.map((called) => ({ function: called })) }) as never;

// Each row holds a label, the function part, the finish reason and the expected reason. The first
// two rows differ only in the finish reason, which alone turns unreadable arguments into
// "cut_off". The 5000 nested brackets are valid JSON, so they are refused for their depth and not
// as unreadable.
test.each<[string, unknown, string | null | undefined, string]>([
  ["half-written arguments", { name: "grep", arguments: '{"pat' }, "length", "cut_off"],
  ["the same without a cut", { name: "grep", arguments: '{"pat' }, "stop", "unreadable_arguments"],
  ["no name", { arguments: "{}" }, "stop", "unnamed"],
  ["a tool that isn't there", { name: "sing", arguments: "{}" }, "stop", "unknown_tool"],
  ["a list of arguments", { name: "grep", arguments: "[1]" }, "stop", "invalid_arguments"],
  [
    "arguments nested without end",
    { name: "grep", arguments: `{"a":${"[".repeat(5000)}${"]".repeat(5000)}}` },
    "stop",
    "invalid_arguments",
  ],
  [
    "a shell without a command",
    { name: "run_command", arguments: '{"cwd":"/"}' },
    "stop",
    "invalid_arguments",
  ],
])("a call is never run and always told of with %s", (_, called, finishReason, reason) => {
  const reply = calling(called);
  expect(parseToolCalls(reply, names)).toEqual([]);
  expect(findUnusableCalls(reply, names, finishReason)).toMatchObject([{ reason }]);
});

test("calls without arguments or ids run", () => {
  const reply = calling(
    { name: "sing" },
    { name: "grep", arguments: "" },
    { name: "grep", arguments: "null" },
    { name: "grep", arguments: { a: 1 } },
  );
  // The unknown tool is filtered out before ids are given, so the first grep is "call_0" although
  // it came second. Empty and "null" arguments are sent back as "{}", while an object stays an
  // object.
  expect(
    parseToolCalls(reply, names).map(({ args, wire }) => [args, wire.id, wire.function.arguments]),
  ).toEqual([
    [{}, "call_0", "{}"],
    [{}, "call_1", "{}"],
    [{ a: 1 }, "call_2", { a: 1 }],
  ]);
  expect(findUnusableCalls(reply, names)).toMatchObject([{ tool: "sing", reason: "unknown_tool" }]);
});

// The braces may hold JSON or a bare `command:`. The unbalanced "echo }{" is refused because its
// first closing brace takes the depth to -1. JSON without a command doesn't fall back to the bare
// form, and text before "call:" rules out a command altogether.
describe("a command that is written out as text", () => {
  test.each<[string, unknown]>([
    ['call:run_command{"command":"ls","cwd":"/tmp"}', { command: "ls", cwd: "/tmp" }],
    [" call:run_command{command: awk '{print $1}' a.txt}\n", { command: "awk '{print $1}' a.txt" }],
    ["call:run_command{command: echo }{}", undefined],
    ['call:run_command{"cwd":"/tmp"}', undefined],
    ["Try call:run_command{command: ls}", undefined],
  ])("%j", (content, args) => {
    expect(parseToolCalls({ content })[0]?.args).toEqual(args);
  });
});

test.each<[string, string | null | undefined]>([
  ["<|tool_calls_begin|> call:grep ({})", "grep"],
  ["</tool_call>", null],
  ["[TOOL_CALLS] x", null],
  ["<|python_tag|>x", null],
  ["<function=grep>", null],
  ["call:git.log[", "git.log"],
  ["CALL:grep{}", undefined],
  ["The <tool_call> tag opens a call.", undefined],
])("call syntax is no answer: %j", (text, tool) => {
  // The optional chaining keeps two outcomes apart: undefined when no call syntax was found, null
  // when it was found without a tool name.
  expect(detectUnparsedCallSyntax(text)?.tool).toBe(tool);
});

test("a notice names the first call and counts the others", () => {
  const unknown = { tool: "sing", reason: "unknown_tool" } as const;
  expect(endNotice([unknown, unknown, unknown])).toBe(
    "Mivo tried to use a tool it does not have (sing), so that call was not run. 2 further tool calls were unusable too.",
  );
  // A name with spaces can't be a tool's name, so the notice must not repeat it.
  expect(endNotice([{ tool: "not a name", reason: "unreadable_arguments" }])).toBe(
    "Mivo produced a tool call, with no tool name, whose arguments could not be read, so that call was not run.",
  );
});
