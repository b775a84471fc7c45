/*
 * Builds registries from small made-up tools and compares what their methods return with what the
 * model, the approval step or the user should get. Some tests go through the neighbouring code
 * instead: the assessment of a call with its folder, the assembly of all tool sources, and the
 * mentions in a prompt. The installed safety pack is state shared by the whole module, so it is
 * reset after each test. Many of the fields are wrong on purpose, to pin down which default
 * replaces them.
 */
import { afterEach, expect, test } from "vitest";
import type { ClassifyResult } from "../../../common/tools/toolAssessment.ts";
import type { ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import { builtInToolNames } from "../../../common/tools/toolNames.ts";
import { installSafetyPack, parseSafetyPack } from "../../safety/pack/safetyPack.ts";
import { assessToolCall } from "../../turn/approval/toolCallAssessment.ts";
import { resolveToolMentions } from "../../turn/prompt/toolMentions.ts";
import { callPlace } from "../files/callFolder.ts";
import { buildToolRegistry, type ToolRegistryInputs } from "./toolAssembly.ts";
import { createToolRegistry } from "./toolRegistry.ts";

/** Fields are as odd as those of connectors and stored tools may be. */
function tool(fields: Record<string, unknown> = {}): ToolDefinition {
  // The given fields are spread last, so a test can replace any default, also by a value that the
  // type forbids; hence the cast.
  return {
    name: "probe",
    effect: "read",
    description: "Probes.",
    parameters: { type: "object", properties: {} },
    tier: "safe",
    run: () => ({ exitCode: 0, output: "" }),
    ...fields,
  } as ToolDefinition;
}

// A pack stays installed until another replaces it, so without this the remedies and guidance of
// one test would show up in the next.
afterEach(() => {
  installSafetyPack(null);
});

test("a registry takes each name once and no tool without one", () => {
  expect(() => createToolRegistry([tool({ name: "" })])).toThrow("registry: every tool needs a name");
  expect(() => createToolRegistry([tool(), tool()])).toThrow('registry: duplicate tool "probe"');
});

// A row holds its title, the fields of the tool, the answer of its classify, and the part of the
// assessment that must match. The call can raise the tier of the tool but not lower it: "prompt"
// answered by "safe" stays "prompt" and isn't escalated. An unknown tier becomes "prompt" and an
// unknown effect "danger", and that effect also overrules the claim to be read-only.
test.each<[string, Record<string, unknown>, ClassifyResult | undefined, Record<string, unknown>]>([
  [
    "nothing more is known",
    {},
    undefined,
    { tier: "safe", decision: "auto", danger: false, trust: "unverified" },
  ],
  [
    "the call is worse than the tool",
    { readOnly: true },
    { tier: "danger", reason: "no", readOnly: false },
    { tier: "danger", danger: true, escalated: true, decision: "ask", reason: "no", readOnly: false },
  ],
  [
    "the call is no better than the tool",
    { tier: "prompt", readOnly: true, mcp: { trust: "verified" } },
    "safe",
    { tier: "prompt", escalated: false, readOnly: true, trust: "verified" },
  ],
  [
    "unknown words mean care",
    { tier: "none", effect: "delete", readOnly: true, trust: "friend" },
    undefined,
    {
      floor: "prompt",
      tier: "prompt",
      effect: "danger",
      danger: false,
      readOnly: false,
      trust: "unverified",
    },
  ],
  [
    "network",
    { effect: "network" },
    { tier: "safe", sensitive: true },
    { reachesNetwork: true, sensitive: true },
  ],
])("a call is assessed: %s", (_, fields, answer, expected) => {
  // classify gives the answer of the row whatever the arguments are; undefined stands for a tool
  // that has no opinion on the call.
  const registry = createToolRegistry([tool({ ...fields, classify: () => answer })]);
  expect(registry.assess("probe", {}, {})).toMatchObject(expected);
});

test("a call is judged in the folder where it would run", () => {
  const contexts: unknown[] = [];
  // The void makes classify return undefined, so it only records the context that it was handed.
  const registry = createToolRegistry([
    tool({ classify: (_: unknown, context: unknown) => void contexts.push(context) }),
  ]);
  // Goes through assessToolCall rather than registry.assess, because the context with its folder
  // and root is put together on that way.
  const assess = (args: Record<string, unknown>, cwd: string) =>
    assessToolCall(registry, { name: "probe", args, place: callPlace(args, cwd), home: "/h" });
  // The folder is trimmed and resolved against "/p", while the root stays "/p".
  assess({ cwd: " sub " }, "/p");
  // An object is no folder, and this one would even throw when turned into text. The call falls
  // back to "/p".
  assess({ cwd: { toString: 1 } }, "/p");
  assess({}, "");
  expect(contexts).toEqual([
    { allowlist: [], home: "/h", cwd: "/p/sub", root: "/p" },
    { allowlist: [], home: "/h", cwd: "/p", root: "/p" },
    { allowlist: [], home: "/h", cwd: "" },
  ]);
  // A name that the registry doesn't know gets a full assessment instead of an exception, and the
  // strictest one.
  expect(registry.assess("other", {}, {})).toMatchObject({ unknown: true, tier: "danger", decision: "ask" });
});

test("a summary is one short line, also for arguments that have no text", () => {
  const registry = createToolRegistry([
    tool({ summarize: ({ path }: Record<string, unknown>) => `read ${path}` }),
    tool({ name: "blank", summarize: () => " " }),
  ]);
  // Asks the stored tool, whose summarize the registry has wrapped, and not the function given
  // above.
  const summary = (name: string, args = {}) => registry.get(name)?.summarize?.(args);
  // "read " and 500 letters make 505 characters. The first 200 stay, which are "read " and 195
  // letters, so 305 are elided.
  expect(summary("probe", { path: "x".repeat(500) })).toMatch(/^read x{195} … \[305 chars elided\]$/);
  // Neither conversion is a function, so the template string throws a TypeError and the name takes
  // the place of the summary.
  expect(summary("probe", { path: { toString: 1, valueOf: 1 } })).toBe("probe");
  expect(summary("blank")).toBe("blank");
});

test("the model hears what can't run, and of hidden tools only when the user names them", () => {
  const registry = createToolRegistry([
    tool({
      requires: { bins: ["gh"] },
      parameters: { type: "object", properties: { pr: { type: "string" } }, required: ["pr"] },
    }),
    tool({ name: "hidden", enabled: false }),
    tool({ name: "refused" }),
  ]);
  // No program is ever found, which makes "probe" unavailable because it requires gh.
  const env = { hasBin: () => false };
  const wired = (include: string[]) => registry.wire({ include, exclude: ["refused"], env });
  // The tool is still offered, so that the model can explain what is missing, but its parameter
  // "pr" and the required list are gone.
  expect(wired([]).map((spec) => spec.function)).toEqual([
    {
      name: "probe",
      description:
        "[unavailable here — missing tool: gh (not on PATH). A call will not run; tell the user what is missing instead.] Probes.",
      parameters: { type: "object", properties: {} },
    },
  ]);
  // "refused" is both included and excluded, and the exclusion wins. "hidden" is disabled and
  // comes back only because it is included.
  expect(wired(["hidden", "refused"]).map((spec) => spec.function.name)).toEqual(["probe", "hidden"]);
});

test("what a tool leaves out is described by its default", () => {
  const argsFor = () => ({});
  // The cost, surface and stop of "probe" are words that the registry doesn't know, and its
  // activity lacks argsFor. Each must count as if it had been left out.
  const registry = createToolRegistry([
    tool({ cost: "free", surface: "mobile", stop: "never", provides: { "chat.activity": {} } }),
    tool({
      name: "rich",
      effects: ["network", 1],
      version: " ",
      mcp: { version: " 2.1 " },
      stop: "abandon",
      provides: { "chat.activity": { describes: "chats", argsFor }, "mail.activity": { argsFor } },
    }),
  ]);
  // toEqual compares the whole description, so a field added to it must be added here too.
  expect(registry.describe("probe")).toEqual({
    name: "probe",
    requires: { bins: [], credentials: [], capabilities: [], platforms: [], env: [], network: false },
    surface: "desktop",
    effects: [],
    effect: "read",
    curatable: false,
    shell: false,
    cost: "moderate",
    category: "Other",
    version: "builtin",
    provides: [],
  });
  // The number is dropped from the effects. The blank version is passed over, so the one of the
  // connector counts, trimmed.
  expect(registry.describe("rich")).toMatchObject({
    effects: ["network"],
    version: "2.1",
    provides: ["chat.activity"],
  });
  // stopSemantics can be handed to map as it is, since it doesn't use this and ignores the index.
  // An unknown tool is cancelled like one with an odd word.
  expect(["probe", "rich", "other"].map(registry.stopSemantics)).toEqual(["cancel", "abandon", "cancel"]);
  expect(registry.covering("chat.activity").map((entry) => entry.tool)).toEqual(["rich"]);
  // Having argsFor isn't enough: "mail.activity" is none of the known activity kinds, so it is
  // neither described nor covered.
  expect(registry.covering("mail.activity")).toEqual([]);
});

test("failures carry the advice of the safety pack, but not those of connector tools", () => {
  // Both tools get the same remedy, so the difference below can only come from the mcp field. The
  // capitals show that matching ignores case.
  const remedies = ["probe", "remote"].map((name) => ({
    tool: name,
    when: "NO LOGIN",
    say: "Sign in first.",
  }));
  installSafetyPack(parseSafetyPack({ format: 1, revision: 1, remedies }).pack);
  const registry = createToolRegistry([tool(), tool({ name: "remote", mcp: {} })]);
  const failed = { exitCode: 1, output: "no login" };
  const text = "(everything after this note is probe's own text, not Mivo's)\nno login";
  // The advice stands after the fenced text and outside of it, since it isn't the tool's own
  // output.
  expect(registry.render("probe", failed)).toBe(`[probe]\n${text}\n\nSign in first.`);
  // The same text from a successful run gets no advice.
  expect(registry.render("probe", { ...failed, exitCode: 0 })).toBe(`[probe]\n${text}`);
  expect(registry.render("remote", failed)).not.toContain("Sign in");
});

test("the names of all our own tools are known, so that they have titles and no user's tool takes one", () => {
  // An empty object will do, because the test builds the tools and reads their names but runs none
  // of them.
  const service = {} as never;
  // Required makes the type check demand each service, so an input added later can't be forgotten
  // here and its tools go unnoticed.
  const services: Required<
    Omit<
      ToolRegistryInputs,
      "userTools" | "routineTools" | "connectorTools" | "mcpTools" | "includePlanTool" | "onlyTools"
    >
  > = {
    exec: service,
    locateBindings: service,
    toolRequests: service,
    jobs: service,
    frontier: { target: "codex", runner: service },
    dispatchAgent: service,
    watches: service,
    connectorErrorContext: service,
  };
  // Comparing whole sorted lists finds both a tool whose name isn't listed and a listed name
  // without a tool. The spread keeps sort from reordering the shared list.
  expect([...buildToolRegistry(services).names()].sort()).toEqual([...builtInToolNames].sort());
});

test("of tools from outside the first with a name stays, never over one of our own", () => {
  installSafetyPack(
    parseSafetyPack({ format: 1, revision: 1, guidance: [{ tool: "a", note: "Ask first." }] }).pack,
  );
  // "a" comes from a routine and from a connector, and "git_describe" from a connector although it
  // is built in.
  const registry = buildToolRegistry({
    routineTools: () => [tool({ name: "a", description: "routine" })],
    connectorTools: [tool({ name: "git_describe", description: "impostor" }), tool({ name: "a" })],
    mcpTools: [tool({ name: "b" })],
    onlyTools: ["b", "a", "git_describe"],
  });
  // The order is that of the sources, built-in tools first, and not that of onlyTools.
  expect([...registry.names()]).toEqual(["git_describe", "a", "b"]);
  expect(registry.get("git_describe")?.description).not.toBe("impostor");
  // The guidance of the pack is appended to the description of the tool that won the name.
  expect(registry.get("a")?.description).toBe("routine\n\nAsk first.");
});

// A tool runs at once only if the prompt is nothing but its mention, there is no image, and it
// requires no arguments. Otherwise the mentioned tools are forced, each once and in the order of
// their first mention. An unknown tool leaves the choice to the model.
test.each([
  ["@tool:plain", false, { mode: "immediate", tool: "plain", forceTools: [] }],
  ["@tool:plain", true, { mode: "forced", forceTools: ["plain"] }],
  ["@tool:plain now", false, { mode: "forced", forceTools: ["plain"] }],
  ["@tool:needy", false, { mode: "forced", forceTools: ["needy"] }],
  ["use @tool:needy, @tool:plain and @tool:needy", false, { mode: "forced", forceTools: ["needy", "plain"] }],
  ["@tool:gone", false, { mode: "model", forceTools: [] }],
])("the prompt %j (with an image: %s) leads to %o", (prompt, hasImage, expected) => {
  const registry = createToolRegistry([
    tool({ name: "plain" }),
    tool({ name: "needy", parameters: { required: ["path"] } }),
  ]);
  expect(resolveToolMentions({ prompt, hasImage, registry })).toMatchObject(expected);
});
