/*
 * Builds tools from working and failing sources together, to show that a failure costs only its
 * own tools and one log line. It also fixes the order of the default catalog.
 */
import { expect, test } from "vitest";
import { beadsConnector } from "./cli/beads.ts";
import { buildConnectorTools, listCliConnectorCatalog } from "./connectorTools.ts";

const fail = () => {
  throw new Error("no");
};

test("a connector that can't be built is logged, and one without its program is left out", () => {
  const log: string[] = [];
  const broken = { ...beadsConnector, id: "broken", operations: null as never };
  const tools = buildConnectorTools({
    cliConnectors: [broken, beadsConnector, { ...beadsConnector, id: "absent", requires: { bins: ["x"] } }],
    nativeBuilders: [fail],
    openapiImports: [{ spec: { paths: { "/a": { get: {} } } }, connector: { id: "api", title: "API" } }],
    // Only `bd` exists here, so the connector that needs `x` is dropped before building and leaves
    // no log line.
    hasBin: (program) => program === "bd",
    onLog: (line) => void log.push(line),
  });
  // The one extra tool is the OpenAPI import, which comes last.
  expect(tools).toHaveLength(beadsConnector.operations.length + 1);
  expect(tools.at(-1)?.name).toBe("api_get_a");
  expect(log).toEqual([
    expect.stringContaining("[connectors] failed to build CLI connector broken: "),
    "[connectors] failed to build native connector: no",
  ]);
});

test("users are shown them beside the others", () => {
  expect(listCliConnectorCatalog().map(({ id }) => id)).toEqual(["beads", "postgres", "copilot"]);
});
