/*
 * Checks how a user's setting is parsed into tool definitions, together with the errors that are
 * reported beside them. Parsing returns both lists at once, so a bad entry costs only itself. The
 * cases cover defaults and limits, the reasons for refusing an entry, and the forms that the
 * setting as a whole may take.
 */
import { describe, expect, test } from "vitest";
import { reservedToolNames } from "../../common/tools/toolNames.ts";
import { parseUserTools } from "./userTools.ts";

const parse = (value: unknown) => parseUserTools(value, { reserved: reservedToolNames });
/**
 * The smallest valid definition: the name and command are required, and the rest is filled in.
 */
const tool = { name: "say_hello", command: "echo hello" };

test("a definition gets its defaults, and its tier and bounds are held to what users may grant", () => {
  // `network` must be a real boolean, so "yes" becomes false. Of the domains, a port and a leading
  // wildcard are accepted, while a full URL, a leading hyphen, an empty label and a number are
  // dropped. The spaces around the command are kept as written.
  const { tools, errors } = parse([
    tool,
    {
      ...tool,
      name: "deploy",
      description: "Ships it",
      command: " ./deploy {{input}} ",
      tier: "danger",
      enabled: false,
      manifest: {
        filesystem: true,
        network: "yes",
        domains: ["api.example.com:8443", "*.Example.com", "https://example.com/", "-a.com", "a..b", 7],
      },
    },
    { ...tool, name: "sly", tier: "safe" },
  ]);
  expect(tools).toEqual([
    {
      ...tool,
      description: "",
      tier: "prompt",
      enabled: true,
      manifest: { filesystem: false, network: false, domains: [] },
    },
    {
      name: "deploy",
      description: "Ships it",
      command: " ./deploy {{input}} ",
      tier: "danger",
      enabled: false,
      manifest: { filesystem: true, network: false, domains: ["api.example.com:8443", "*.Example.com"] },
    },
    expect.objectContaining({ name: "sly", tier: "prompt" }),
  ]);
  // The tool whose tier was lowered is still returned, so an error doesn't always mean a refusal.
  // The dropped domains and the corrected `network` are not reported.
  expect(errors).toEqual(["sly: unverified tools cannot be 'safe' — capped to 'prompt'"]);
});

describe("what is refused says why and spares the others", () => {
  // One letter plus 1 to 39 more characters gives a length of 2 to 40, which is why the cases use
  // 1 and 41.
  const invalid = (name: string) => `invalid tool name ${name}: must match /^[a-z][a-z0-9_-]{1,39}$/`;
  test.each<[string, unknown, string]>([
    ["one letter", { ...tool, name: "a" }, invalid('"a"')],
    ["41 letters", { ...tool, name: "a".repeat(41) }, invalid(`"${"a".repeat(41)}"`)],
    ["no name", { command: "ls" }, invalid("undefined")],
    ["a list", [tool], "tool entry must be an object, got array"],
    [
      "a built-in tool's name",
      { ...tool, name: "run_command" },
      "run_command: name is reserved by a built-in tool",
    ],
    [
      "a reserved beginning",
      { ...tool, name: "routine_x" },
      "routine_x: name is reserved by a built-in tool",
    ],
    [
      "the same name again",
      { ...tool, name: "run_command2" },
      "run_command2: duplicate tool name — first definition kept",
    ],
    [
      "a blank command",
      { ...tool, command: " " },
      "say_hello: command is required and must be a non-empty string",
    ],
  ])("%s", (_, entry, error) => {
    // The valid entry goes first so that the duplicate case meets a name already taken. Its name
    // also shows that beginning with a built-in tool's name is allowed, whereas `routine_` is
    // reserved as a beginning.
    const kept = { ...tool, name: "run_command2" };
    const { tools, errors } = parse([kept, entry]);
    expect(tools.map(({ name }) => name)).toEqual(["run_command2"]);
    expect(errors).toEqual([error]);
  });
});

// Blank text and a missing value mean that no tools are set, which is not an error. Broken JSON
// and a value of the wrong type give one error and no tools.
test.each<[string, unknown, string[], RegExp | null]>([
  ["JSON text of a list", JSON.stringify([tool]), ["say_hello"], null],
  ["one record", tool, ["say_hello"], null],
  ["blank text", "  ", [], null],
  ["nothing", undefined, [], null],
  ["broken JSON", "{", [], /^invalid JSON: /],
  ["a number", 7, [], /^expected an array of tools, got number$/],
])("the setting may be %s", (_, value, names, error) => {
  const { tools, errors } = parse(value);
  expect(tools.map(({ name }) => name)).toEqual(names);
  expect(errors).toEqual(error ? [expect.stringMatching(error)] : []);
});
