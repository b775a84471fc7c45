/*
 * Checks the pure functions behind the tools pages: order, grouping, search, relations, warnings
 * and the status line of connectors. Small factories fill in complete tools, so that a test names
 * just the fields it is about. Most tests send their tools through `buildInstalledToolRows` first,
 * as grouping and relations take its rows. Results are reduced to names or titles, which makes the
 * expected order readable.
 */
import { expect, test } from "vitest";
import type { ConnectorListEntry } from "../../../../../common/connectors/connectorListEntry.ts";
import { normalizeRequires } from "../../../../../common/tools/toolRequirements.ts";
import type { ToolRow, ToolUsage } from "../../../../../common/tools/toolRow.ts";
import { buildAddToolRows, sortAddToolRows } from "./addTools.ts";
import { connectorStatusLine } from "./connectorStatus.ts";
import {
  buildInstalledToolRows,
  filterToolRows,
  groupToolsByCategory,
  relatedToolGroups,
} from "./installedTools.ts";

/**
 * `fields` is spread last and wins over the defaults, even over a `requires` built from
 * `connector`. An empty connector means no credentials.
 */
const tool = (name: string, fields: Partial<ToolRow> = {}, connector = ""): ToolRow => ({
  name,
  description: "",
  tier: "prompt",
  dynamic: false,
  readOnly: false,
  danger: false,
  enabled: true,
  sandbox: false,
  removable: false,
  surface: "desktop",
  requires: normalizeRequires({ credentials: connector ? [`connector:${connector}`] : [] }),
  effect: "write",
  effects: [],
  cost: "moderate",
  category: "Other",
  available: true,
  unavailableReason: null,
  ...fields,
});
/**
 * The cast hides that runs and rates are left out; `buildInstalledToolRows` fills them from its
 * defaults.
 */
const used = (tool: string, creditedRuns: number, invocations: number) =>
  ({ tool, creditedRuns, invocations }) as ToolUsage;
/**
 * Speculation is on, so no warnings arise unless a test turns it off.
 */
const nothing = { usage: [], trending: [], predictions: {}, speculation: true };

test("the most useful tools come first, then those that were used, then by name", () => {
  // The names go in backwards, so the order of the input can't pass for sorting by name.
  const rows = buildInstalledToolRows(
    ["d", "c", "b", "a"].map((name) => tool(name)),
    {
      ...nothing,
      usage: [used("b", 1, 1), used("c", 0, 4)],
      predictions: { a: 2, b: 0 },
    },
  );
  // "b" leads with one credited run, although "c" has 4 invocations to its 1. "a" and "d" tie at
  // zero and go by name. The 2 after "a" is its suggestions; the 0 predicted for "b" became null
  // and adds nothing.
  expect(rows.map(({ name, suggestions }) => `${name}${suggestions ?? ""}`)).toEqual(["b", "c", "a2", "d"]);
});

test("who may run ahead of the user is told while the program proposes nothing", () => {
  const cheap = { tier: "safe", cost: "cheap" } as const;
  // Just "a" qualifies: "b" is dynamic and so not read-only, and "c" is read-only but too costly.
  const tools = [
    tool("a", cheap),
    tool("b", { ...cheap, dynamic: true }),
    tool("c", { ...cheap, cost: "heavy" }),
  ];
  const warned = (speculation: boolean) =>
    buildInstalledToolRows(tools, { ...nothing, speculation })
      .filter(({ permissionWarnings }) => permissionWarnings.length > 0)
      .map(({ name }) => name);
  // With speculation on, not even "a" is warned about.
  expect([warned(false), warned(true)]).toEqual([["a"], []]);
});

test("known categories come first, and others before those without one", () => {
  const rows = ["Zoo", "", "Shell", "Art", "Git"].map((category) => tool(category || "x", { category }));
  const groups = groupToolsByCategory(buildInstalledToolRows(rows, nothing));
  // Ranks 0 and 5 for the listed two, a tie at 7 that the names settle, and 8 for the empty
  // category.
  expect(groups.map(({ category }) => category)).toEqual(["Git", "Shell", "Art", "Zoo", "Other"]);
});

test("a tool is found by what it is called in front of the user", () => {
  // Neither the name nor the description of "grep" contains the word, so its title or blurb must.
  const rows = [tool("grep"), tool("glob"), tool("x", { description: "Inside" })];
  expect(filterToolRows(rows, " INSIDE ").map(({ name }) => name)).toEqual(["grep", "x"]);
});

test("related tools are of the same connector, the same author and the same category", () => {
  const connectors = [
    { id: "one", title: "One", provenance: { author: "Ann" } },
    { id: "two", title: "Two", provenance: { author: "Ann" } },
  ] as ConnectorListEntry[];
  // t0 and t1 belong to connector "one", t2 to "two" and t3 to none. t2 alone is in "Git", so that
  // it can be found by its author but not by category.
  const [first, ...others] = ["one", "one", "two", ""].map((connector, index) =>
    tool(`t${index}`, { category: index === 2 ? "Git" : "Other" }, connector),
  );
  const rows = buildInstalledToolRows([first as ToolRow, ...others], nothing);
  // Without usage the rows are sorted by name, so the first is t0.
  const groups = relatedToolGroups(rows[0] as (typeof rows)[0], rows, connectors);
  // t1 is expected twice, since groups may overlap.
  expect(groups.map(({ title, tools }) => [title, ...tools.map(({ name }) => name)])).toEqual([
    ["Other tools from One", "t1"],
    ["Other installed tools by Ann", "t2"],
    ["Other tools in Other", "t1", "t3"],
  ]);
});

test("tools to add are sorted by what the user asks for, and by name where that is equal", () => {
  // A single signal: the other four tools count as -1 and fall back to their names.
  const trending = [{ tool: "list_ports", decisions: 3, acceptRate: null }];
  const rows = buildAddToolRows(new Set(["docker_ps"]), { trending, speculation: true });
  const sorted = (key: Parameters<typeof sortAddToolRows>[1]) =>
    sortAddToolRows(rows, key).map(({ name }) => name);
  expect(sorted("popularity")).toEqual([
    "list_ports",
    "brew_outdated",
    "disk_free",
    "docker_ps",
    "git_status",
  ]);
  // The two proactive tools lead, and the third place shows that the rest goes by name.
  expect(sorted("features").slice(0, 3)).toEqual(["disk_free", "git_status", "brew_outdated"]);
  expect(rows.filter(({ installed }) => installed).map(({ name }) => name)).toEqual(["docker_ps"]);
});

const recovery = { attempt: 1, attempts: 3, delayMs: 1000, text: "Back in 1s" };
/**
 * Spread first in the cases, so that one of them can turn `secureStorage` off and show that this
 * hides the sign-in error.
 */
const signIn = { secureStorage: true, hasClient: false, error: null } as const;
// Each case holds the fields that differ, then the tone and the text; the title prints them in
// that order.
test.each<[Partial<ConnectorListEntry>, string, string]>([
  [{ runnableHere: false }, "muted", "Not available on this device"],
  [{ connection: { status: "error", toolCount: 0, error: "It fell", recovery } }, "warn", "Back in 1s"],
  [{ connection: { status: "connected", toolCount: 1, error: null } }, "ok", "Connected · 1 tool"],
  [
    { auth: { ...signIn, status: "error", secureStorage: false } },
    "warn",
    "Secure credential storage unavailable",
  ],
  [{ auth: { ...signIn, status: "disconnected" } }, "muted", "Connect an account to use it"],
  [{ available: true, routable: true }, "muted", "Installed — refresh to connect"],
  [{ available: true, bundled: true }, "muted", "No connection needed"],
  [{ availabilityReason: "missing tool: bd" }, "muted", "missing tool: bd"],
])("a connector with %j reads %s: %s", (fields, tone, text) => {
  // Runnable, but not available and without a reason: the status is decided by what a case adds.
  const row = { runnableHere: true, available: false, availabilityReason: null, ...fields };
  expect(connectorStatusLine(row)).toEqual({ tone, text });
});
