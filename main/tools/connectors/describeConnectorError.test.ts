/*
 * Runs the connector error tool against a small table of known connectors and compares its texts
 * whole or by their ends. The cases go from a full record, through one without attempt or
 * installation, to an unknown and a blank id.
 */
import { expect, test } from "vitest";
import type { ConnectorErrorContext } from "../../../common/tools/services.ts";
import { createDescribeConnectorErrorTool } from "./describeConnectorError.ts";

/**
 * The empty summary and the null reason must leave no line in the report.
 */
const connector = {
  id: "notes",
  title: "Notes",
  summary: "",
  kind: "mcp",
  effectiveTrust: "verified",
  install: { command: "npx notes" },
  availabilityReason: null,
};
/**
 * Holds a zero count, which must still be shown, and quotes and an escape character, which must
 * come out escaped.
 */
const attempt = {
  status: "failed",
  toolCount: 0,
  toolNames: [],
  error: 'no "key"',
  errorDetail: "one\n\u001b[2Jtwo",
  recovery: { text: "Add a key." },
};

test("what is known of a failing connector is told, texts of others as such", async () => {
  const known: Record<string, ConnectorErrorContext> = {
    notes: { connector, attempt, installation: { runtime: "node" } },
    fresh: { connector, attempt: null, installation: null },
  };
  const none = { connector: null, attempt: null, installation: null };
  const tool = createDescribeConnectorErrorTool({ connectorErrorContext: async (id) => known[id] ?? none });
  // The spaces around the id check that it is trimmed before the lookup.
  const full = await tool.run({ id: " notes " }, {});
  expect(tool.render?.(full)).toBe(`[describe_connector_error] connector "notes"
- title: "Notes"
- kind: "mcp"
- install command: "npx notes"
- last attempt status: "failed"
- tools registered: 0
- error: "no \\"key\\""
- recent log tail:
    one
    \\u001b[2Jtwo
- recovery: "Add a key."
- installation/runtime facts:
    {
      "runtime": "node"
    }`);
  expect((await tool.run({ id: "fresh" }, {})).output).toMatch(
    /- no recorded connection attempt for this connector\n- no runtime component recorded \(never launched, or catalog-only\)$/,
  );
  // Here the lookup answers with a record whose connector is null, which must count as unknown.
  expect(await tool.run({ id: "other" }, {})).toMatchObject({
    error: true,
    context: null,
    output: "error: no connector with id other",
  });
  expect((await tool.run({ id: " " }, {})).output).toBe("error: id is required");
});
