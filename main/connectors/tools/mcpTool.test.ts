/*
 * Checks how tools and resources of an MCP server become agent tools, from the claims made about
 * them to the text that is finally shown. Most cases build a tool through `toolOf`, whose fake
 * client returns a fixed answer and records its calls, and then inspect the definition or pass the
 * result of `run` on to `render`. The connector is a shared base entry that single cases override,
 * so trust, review and bounds can be varied one at a time. Error extraction and resource rendering
 * are also tested directly, without a tool around them.
 */
import { describe, expect, test, vi } from "vitest";
import type { ConnectorCatalogEntry } from "../../../common/connectors/connectorEntry.ts";
import type { ToolContext } from "../../../common/tools/toolDefinition.ts";
import type { McpClient, McpTool } from "../clients/mcpClient.ts";
import { extractErrorText } from "../operations/errorBodies.ts";
import { renderMcpResourceContents } from "./mcpContent.ts";
import { mcpResourcesToRegistryTools } from "./mcpResource.ts";
import { mcpToolToRegistryTool } from "./mcpTool.ts";

/**
 * It is "verified" but has no `provenance`, so a review counts only in cases that add the author
 * themselves.
 */
const relay: ConnectorCatalogEntry = {
  id: "relay",
  title: "Relay",
  kind: "mcp",
  summary: "",
  trust: "verified",
};

/**
 * No `callRuntime` is given, so calls pass through the default runtime before they reach the spy.
 * That lets a test tell a blocked call from one that was made.
 */
function toolOf(
  tool: Partial<McpTool>,
  connector: Partial<ConnectorCatalogEntry> = {},
  answer: unknown = {},
) {
  const callTool = vi.fn(async (..._: unknown[]) => answer);
  const client = { callTool } as unknown as McpClient;
  const made = mcpToolToRegistryTool(
    { name: "list_items", description: "", ...tool },
    { connector: { ...relay, ...connector }, client },
  );
  return { tool: made, callTool };
}

describe("what a tool may do is believed only as far as its source is trusted", () => {
  // `trustedReadEntry` needs the read-only claim, the closed world, the author and sufficient
  // trust together. The first three stand here and the trust comes from `relay`, so overriding
  // `trust` alone is enough to void the review.
  const reviewed = {
    mcpReadManifest: { list_items: { readOnly: true, openWorld: false } },
    provenance: { author: "olvan-ai" },
  };
  // Each row gives the tool's fields, the connector's overrides and the part of the definition
  // that matters. A missing hint is not neutral: with a name alone, the tool counts as reaching
  // the network. In the last row the floor outweighs the server's own read-only hint.
  test.each<[string, Partial<McpTool>, Partial<ConnectorCatalogEntry>, object]>([
    ["a name alone", {}, {}, { effect: "network", readOnly: false, tier: "prompt", curatable: true }],
    [
      "a read-only hint",
      { annotations: { readOnlyHint: true, openWorldHint: false } },
      {},
      { effect: "read", readOnly: true },
    ],
    [
      "a hint of the open world",
      { annotations: { readOnlyHint: true, openWorldHint: true } },
      {},
      { effect: "network", readOnly: false },
    ],
    [
      "a destructive hint",
      { annotations: { destructiveHint: true } },
      { trust: "builtin" },
      { effect: "danger", tier: "danger", curatable: false },
    ],
    ["a review of the makers' own", {}, reviewed, { effect: "read", readOnly: true, reachesNetwork: false }],
    [
      "the same of a publisher",
      {},
      { ...reviewed, trust: "publisher" },
      { effect: "network", readOnly: false },
    ],
    [
      "a review that the server contradicts",
      { annotations: { readOnlyHint: false } },
      reviewed,
      { readOnly: false, curatable: false },
    ],
    [
      "a floor",
      { annotations: { readOnlyHint: true } },
      { tierFloor: "danger" },
      { tier: "danger", readOnly: false },
    ],
  ])("%s", (_, tool, connector, expected) => {
    // `toMatchObject` compares just the listed fields, so a row stays valid when the definition
    // gains others.
    expect(toolOf(tool, connector).tool).toMatchObject(expected);
  });
});

test("a call of a tool for everything is judged by its action and its files", () => {
  const { tool } = toolOf({ name: "table" });
  const judge = (args: object) =>
    tool.classify?.({ ...args }, { cwd: "/work", root: "/work", home: "/home/me" });
  // The reason uses the label with a colon, `relay:table`, whereas the tool's own name has an
  // underscore, `relay_table`.
  expect(judge({ action: "delete-row" })).toMatchObject({
    tier: "danger",
    danger: true,
    reason: "relay:table delete-row is destructive",
  });
  expect(judge({ action: "read" })).toMatchObject({ tier: "safe" });
  // The action is still "read"; it is the path that makes the call sensitive and supplies the
  // reason. `readOnly` would be false even without the path, as this tool carries no read-only
  // claim.
  expect(judge({ action: "read", path: "/home/me/.ssh/id_rsa" })).toMatchObject({
    sensitive: true,
    readOnly: false,
    reason: expect.stringMatching(/Running relay_table on it would send its contents to the model\.$/),
  });
  // `operation` is found after `action` turns out to be missing, and `range` is the first of the
  // target fields.
  expect(tool.summarize?.({ operation: "read", range: "A1:B2" })).toBe("relay_table · read A1:B2");
});

test("files outside of what a connector was reviewed for are never passed to it", async () => {
  // The binding `files.path` reaches into a nested argument. Relative paths are resolved against
  // the connector's `cwd`, so `../etc/passwd` becomes `/etc/passwd`, outside the one root `/data`.
  const { tool, callTool } = toolOf(
    {},
    {
      run: { command: "relay", cwd: "/data", confinement: { filesystem: { writableRoots: ["/data"] } } },
      mcpCapabilityBindings: { list_items: { filesystem: ["files.path"] } },
    },
  );
  expect(await tool.run({ files: { path: "../etc/passwd" } }, {})).toMatchObject({
    exitCode: 1,
    output: "blocked before connector call: filesystem-root:/etc/passwd: reviewed connector bounds for relay",
    capabilityDenials: [{ connectorId: "relay", tool: "relay_list_items", code: "capability-mismatch" }],
  });
  // This must stand before the second run, which does reach the client.
  expect(callTool).not.toHaveBeenCalled();
  // Here the path resolves to `/data/in/here.txt`, inside the root, so the same tool goes through.
  expect(await tool.run({ files: { path: "in/here.txt" } }, {})).toMatchObject({ exitCode: 0 });
});

test.each([
  ["nothing", undefined, {}],
  ["a text", { type: "string" }, {}],
  ["no properties", { type: "object" }, {}],
  [
    "alternatives",
    {
      anyOf: [{ properties: { id: { type: "string" } } }, { properties: { name: {} } }],
      properties: { all: {} },
    },
    { id: { type: "string" }, name: {}, all: {} },
  ],
])("a tool that asks for %s gets arguments that every model service takes", (_, inputSchema, properties) => {
  // The result is a plain object schema even when the input has none. Properties inside `anyOf`
  // are merged with those beside it, so the alternatives end up as one flat set.
  expect(toolOf({ inputSchema }).tool.parameters).toEqual({ type: "object", properties });
});

test("the screen is filled in where a tool reads it, and asked for when it wasn't captured", async () => {
  const inputSchema = {
    type: "object",
    properties: { image: { type: "string" }, lang: { type: "string" } },
    required: ["image"],
  };
  const { tool, callTool } = toolOf(
    { inputSchema },
    { mcpInputBindings: { list_items: { image: "capture.pngBase64" } } },
  );
  // The bound input must vanish from `required` as well as from `properties`; otherwise the model
  // would be asked for a field that it can't see.
  expect(tool.parameters).toEqual({ type: "object", properties: { lang: { type: "string" } }, required: [] });
  expect(await tool.run({}, {})).toMatchObject({
    exitCode: 1,
    output: expect.stringMatching(/^A captured PNG is required/),
  });
  const context: ToolContext = { capturePngDataUrl: "data:image/png;base64,QUJD" };
  // The model's own value "mine" is overwritten by the capture, and the data URL's header is
  // removed, leaving only the base64 part.
  await tool.run({ lang: "de", image: "mine" }, context);
  expect(callTool).toHaveBeenCalledExactlyOnceWith(
    "list_items",
    { lang: "de", image: "QUJD" },
    expect.anything(),
  );
});

// Each row holds the server's answer, the expected start and the expected end. A failure may be
// flagged by `isError` or told only in the body, as with `"ok":false`. In the last row, data
// stands beside an error, so the message comes first and the full answer follows it.
test.each([
  [{ content: [{ type: "text", text: '{"ok":false,"error":"quota"}' }] }, "[relay_list_items] ⚠\n", "quota."],
  [{ isError: true, content: [] }, "[relay_list_items] ⚠\n", "(tool reported an error, no detail)"],
  [
    {
      content: [
        { type: "text", text: "fine" },
        { type: "image", mimeType: "image/png" },
        { type: "resource", resource: { uri: "memo:1", text: "remember\nthe milk" } },
        { type: "resource", resource: { uri: "memo:2", blob: "QUJD" } },
        { type: "resource_link", uri: "https://example.com/report.csv", name: "report" },
      ],
    },
    "[relay_list_items]\n",
    "fine\n[image image/png]\n[resource memo:1]\nremember\nthe milk\n[resource memo:2]\n[resource_link https://example.com/report.csv]",
  ],
  [{ content: [], structuredContent: { rows: [1] } }, "[relay_list_items]\n", '{"rows":[1]}'],
  [
    { content: [{ type: "text", text: '{"data":{"rows":[1]},"errors":[{"message":"no second page"}]}' }] },
    "[relay_list_items] ⚠\n",
    'no second page.\n\n{"data":{"rows":[1]},"errors":[{"message":"no second page"}]}',
  ],
])("the answer %j is told as it is meant", async (answer, head, text) => {
  const { tool } = toolOf({}, {}, answer);
  // The text goes through both halves: `run` turns the answer into output and an error flag, and
  // `render` reads them to choose the head and body.
  const rendered = tool.render?.(await tool.run({}, {}));
  expect(rendered?.startsWith(head)).toBe(true);
  // The fence's notice lies between head and text, so the two ends are checked separately. The
  // text starts right after the notice, which shows that nothing was put in between.
  expect(rendered?.endsWith(`relay's own text, not Mivo's)\n${text}`)).toBe(true);
});

// A repeated message is told once, an HTTP status is added in brackets, and request details such
// as headers and ids are left out. The long text is cut to 399 characters plus an ellipsis, 400 in
// total.
test.each([
  ['{"errors":{"name":"too long"},"status":422}', "name: too long. (HTTP 422)"],
  ['{"errorMessages":["No such issue","No such issue"],"detail":"Try again!"}', "No such issue. Try again!"],
  ['{"error":{"message":"denied"},"headers":{"x":1}}', "denied."],
  ['{"status":503,"request_id":"r"}', '{"status":503} (HTTP 503)'],
  ["x".repeat(500), `${"x".repeat(399)}…`],
])("%s says %s", (body, text) => {
  expect(extractErrorText(body)).toBe(text);
});

test("each resource gets a tool with a name of its own, and a long one is cut between characters", async () => {
  const client = {
    // Each "é" takes two bytes in UTF-8, so this makes 600,000 bytes and exceeds the limit of
    // 524,288. A cut made without regard to characters could split one in half.
    readResource: async () => ({ contents: [{ text: "é".repeat(300_000) }] }),
  } as unknown as McpClient;
  // The URI is the same by default, so the names must be told apart by the resource's name and not
  // by its address.
  const resource = (name: string, uri = "memo:1") => ({ name, uri, description: "" });
  const tools = mcpResourcesToRegistryTools(
    [
      resource("My Notes"),
      resource("my-notes!"),
      resource("my notes"),
      resource("§"),
      resource("big", "m".repeat(4097)),
    ],
    { connector: relay, client },
  );
  // "My Notes" and "my notes" give the same slug, so the later one gets `_2`; "my-notes!" keeps
  // its hyphen and doesn't clash. "§" leaves no slug and is named after its fourth place. "big" is
  // missing because its URI of 4,097 bytes is too long.
  expect(tools.map(({ name }) => name)).toEqual([
    "relay_resource_my_notes",
    "relay_resource_my-notes",
    "relay_resource_my_notes_2",
    "relay_resource_resource_4",
  ]);
  const { output = "" } = (await tools[0]?.run({}, {})) ?? {};
  expect(output.endsWith("é\n[resource content clipped at 524288 bytes]")).toBe(true);
  // A blob without a MIME type is labelled as a plain byte stream, and a block with neither text
  // nor blob leaves a visible note instead of disappearing.
  expect(renderMcpResourceContents({ contents: [{ blob: "QUJD" }, {}] })).toBe(
    "[base64 application/octet-stream]\nQUJD\n[unsupported resource content block]",
  );
});
