/*
 * Runs small fake tools through a contracted registry and records which calls were exercised or
 * denied. The shared helper authorizes a contract for one folder and one connector, wraps a
 * registry in it and collects a line for each callback, so most cases compare that record with an
 * expected line. Others call deriveCapabilityUse directly to see which places a call names, one of
 * them with real links on disk. The last test checks separately which environment variables
 * contracted work receives.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import { contractEnv } from "../../core/process/contractEnv.ts";
import { createToolRegistry } from "../../tools/registry/toolRegistry.ts";
import { authorizeContract, resolveDestination } from "./capabilityContracts.ts";
import { contractRegistry, deriveCapabilityUse } from "./contractRegistry.ts";

/**
 * Needn't exist: its paths are resolved all the same, so these cases touch no files.
 */
const folder = `${tmpdir()}/mivo-no-such-folder`;

/**
 * Writes by default, which matters because only a tool with the effect "read" may leave its own
 * saved files out of the check.
 */
const tool = (name: string, fields: Partial<ToolDefinition> = {}): ToolDefinition => ({
  name,
  effect: "write",
  description: "",
  parameters: {},
  tier: "safe",
  run: (_, { capabilityUse }) => ({ exitCode: 0, output: "", use: capabilityUse }),
  ...fields,
});

/**
 * Both operations share one contract without network, credentials or delegation, so a tool that
 * needs one of these is denied.
 */
function contracted(...tools: ToolDefinition[]) {
  const told: string[] = [];
  const { effective } = authorizeContract(
    {
      version: 1,
      operations: ["writes", "nested"],
      destinations: [".", "connector:slack"],
      credentials: [],
      network: false,
      delegationDepth: 0,
    },
    { authorization: { id: "a" }, baseDestination: folder },
  );
  const registry = contractRegistry(createToolRegistry(tools), effective, {
    onExercised: ({ operation }) => told.push(`did ${operation}`),
    onDenied: ({ operation }, _, code) => told.push(`${operation}: ${code}`),
  });
  // Being async, it turns an error thrown by the check into a rejection that the tests can await.
  const run = async (name: string, args = {}, context = {}) =>
    registry.get(name)?.run(args, { defaultCwd: folder, ...context });
  return { registry, run, told, id: effective.id };
}

test("what a contract doesn't declare doesn't exist", () => {
  const { registry, id } = contracted(tool("writes"), tool("other"));
  expect([...registry.names()]).toEqual(["writes"]);
  expect(registry.wire().map((spec) => spec.function.name)).toEqual(["writes"]);
  expect([registry.has("other"), registry.get("other"), registry.describe("other")]).toEqual([
    false,
    undefined,
    null,
  ]);
  // The reason carries the contract's id, and assess answers with "danger" and "ask" instead of
  // throwing.
  const reason = `operation "other" is not declared by contract ${id}`;
  expect(registry.availability("other")).toMatchObject({ available: false, reason });
  expect(registry.assess("other", {}, {})).toMatchObject({ tier: "danger", decision: "ask", reason });
});

// A call's cwd is the base of its other paths and a destination itself: "../a.txt" from "sub"
// lands back in the folder, while a cwd of ".." is outside already. Values that aren't strings
// name nothing, so the filesystem effect puts the folder in. The connector-like path is still
// treated as a path and climbs out.
test.each([
  [{ path: "a.txt" }, "did writes"],
  [{ path: { a: 1 }, paths: [null, 1], cwd: 3 }, "did writes"],
  [{ path: "../a.txt" }, "writes: destination_out_of_scope"],
  [{ path: "a.txt", cwd: ".." }, "writes: destination_out_of_scope"],
  [{ path: "~/a.txt" }, "writes: destination_out_of_scope"],
  [{ path: "../a.txt", cwd: "sub" }, "did writes"],
  [{ paths: ["a", "/etc/hosts"] }, "writes: destination_out_of_scope"],
  [{ path: "a.png", output: "/etc/a.png" }, "writes: destination_out_of_scope"],
  [{ truth_source: "/etc/a.csv" }, "writes: destination_out_of_scope"],
  [{ scope: "/etc" }, "writes: destination_out_of_scope"],
  [{ path: "connector:slack/../../../../../etc/passwd" }, "writes: destination_out_of_scope"],
])("a call with %j: %s", async (args, expected) => {
  const { run, told } = contracted(tool("writes", { effects: ["filesystem"] }));
  // Allowed calls resolve and skip the catch; denied ones must be marked as told.
  await run("writes", args).catch((error) => expect(error.capabilityTraced).toBe(true));
  expect(told).toEqual([expected]);
});

test("a tool that works in its folder by default names that folder, and may read what its own job saved", async () => {
  // With an optional path the tool is taken to work in "."; once path is required, leaving it out
  // names no place.
  const parameters = { properties: { path: {} }, required: [] };
  const use = (args: object, more: object = {}) =>
    deriveCapabilityUse("reads", tool("reads", { parameters, ...more }), args as never, {
      defaultCwd: "/work",
    });
  expect(use({}).destinations).toEqual(["/work"]);
  expect(use({}, { parameters: { ...parameters, required: ["path"] } }).destinations).toEqual([]);
  const { run, told } = contracted(tool("nested", { effect: "read" }));
  // "/scratch" is outside the contract, but this tool only reads and the file lies in the job's
  // own workspace.
  await run("nested", { path: "/scratch/saved.txt" }, { workspaceDir: "/scratch" });
  expect(told).toEqual(["did nested"]);
});

test("a path is checked as the tool would open it", () => {
  // The temporary folder may itself be reached through a link, so its real path is taken for the
  // comparisons below.
  const root = realpathSync(mkdtempSync(join(tmpdir(), "mivo-contract-paths-")));
  const project = join(root, "project");
  mkdirSync(project);
  mkdirSync(join(root, "other/deep"), { recursive: true });
  symlinkSync(join(root, "other/deep"), join(project, "link"));
  symlinkSync(join(root, "other"), join(project, "blank "));
  const destinations = (path: string) =>
    deriveCapabilityUse("writes", tool("writes"), { path }, { defaultCwd: project }).destinations?.map(
      (found) => resolveDestination(found),
    );
  try {
    // The absolute path keeps its "..", which is applied after the link: "link" leads to
    // other/deep, and its parent is other.
    expect(destinations(`${project}/link/../secret`)).toEqual([join(root, "other/secret")]);
    // A relative path is joined as text first, so "link/.." cancels out and the link is never
    // followed.
    expect(destinations("link/../inside")).toEqual([join(project, "inside")]);
    // Trimming would turn this into "blank", another name, so the link is resolved before that can
    // happen.
    expect(destinations("blank ")).toEqual([join(root, "other")]);
  } finally {
    rmSync(root, { recursive: true });
  }
});

// The remote effect alone counts as network use. The last case fails while the use is still being
// derived, yet it is reported under its operation too.
test.each<[Partial<ToolDefinition>, string]>([
  [{ effects: ["remote"] }, "nested: network_out_of_scope"],
  [{ requires: { credentials: ["github"] } }, "nested: credential_out_of_scope"],
  [{ capabilityDestinations: ["connector:mail"] }, "nested: destination_out_of_scope"],
  [{ contractible: false }, "nested: uncontractible_operation"],
])("a tool that declares %j: %s", async (fields, expected) => {
  const { run, told } = contracted(tool("nested", fields));
  await expect(run("nested")).rejects.toThrow();
  expect(told).toEqual([expected]);
});

// Without credentials only the two plain variables pass. A scope adds its own: "package-registry"
// brings the token and the cargo variable but not NPM_CONFIG_PREFIX.
test("contracted work gets only the secrets that it declared", () => {
  const env = {
    Path: "/bin",
    LC_ALL: "C",
    GH_TOKEN: "g",
    NPM_TOKEN: "n",
    NPM_CONFIG_PREFIX: "p",
    CARGO_REGISTRY: "c",
    OPENAI_API_KEY: "o",
    my_key: "m",
    LD_PRELOAD: "l",
  };
  const names = (...credentials: string[]) => Object.keys(contractEnv({ credentials }, env));
  expect(names()).toEqual(["Path", "LC_ALL"]);
  expect(names("package-registry")).toEqual(["Path", "LC_ALL", "NPM_TOKEN", "CARGO_REGISTRY"]);
  // "env:" names match regardless of case, and "constructor", which plain objects inherit, brings
  // in nothing.
  expect(names("env:MY_KEY", "github", "constructor")).toEqual(["Path", "LC_ALL", "GH_TOKEN", "my_key"]);
});
