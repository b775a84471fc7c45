/*
 * Checks which declarations become a contract and which are refused, without a model: `authorize`
 * lays changes over the smallest valid declaration and passes it to `authorizeBackgroundContract`
 * with a small made-up registry. For refusals, both the error's code and the sentence that
 * `contractStopReason` makes of it are compared. The last test looks at the tool specification
 * that the planner is given.
 */
import { expect, it, test } from "vitest";
import type { ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import { createToolRegistry } from "../../tools/registry/toolRegistry.ts";
import { contractStopReason } from "../state/contractStopReason.ts";
import { authorizeBackgroundContract, declareJobCapabilitiesTool } from "./capabilityPlanning.ts";

const tool = (name: string, fields: Partial<ToolDefinition> = {}): ToolDefinition => ({
  name,
  tier: "prompt",
  effect: "write",
  description: `The tool ${name}.`,
  parameters: { type: "object", properties: {} },
  run: () => ({ exitCode: 0, output: "" }),
  ...fields,
});
/**
 * One tool for each kind of rule: a plain one, one that can't be contracted, one with a paired
 * operation, destination and credential, and one that delegates.
 */
const registry = createToolRegistry([
  tool("look"),
  tool("freeform", { contractible: false }),
  tool("post", {
    capabilityOperations: ["remote.write"],
    capabilityDestinations: ["https://mail.example"],
    requires: { credentials: ["mail"] },
  }),
  tool("delegate"),
]);
const folder = "/usr/share";
/**
 * The smallest declaration with a tool that passes; the refused cases are mostly this with one
 * thing wrong.
 */
const least = {
  version: 1,
  operations: ["model.complete", "look"],
  destinations: [folder],
  credentials: ["model:morvane"],
  network: true,
  delegationDepth: 0,
};
const posting = {
  operations: ["model.complete", "post", "remote.write"],
  destinations: [folder, "https://mail.example"],
  credentials: ["model:morvane", "mail"],
};

/**
 * A change replaces a whole list and isn't merged into it, so a case that changes `operations` has
 * to repeat `model.complete` if it wants to keep it.
 */
const authorize = (changes: object) =>
  authorizeBackgroundContract({
    registry,
    destination: folder,
    authorization: { id: "background:1" },
    requested: { ...least, ...changes },
  });

test.each([
  ["only looks", {}],
  ["posts", posting],
  ["delegates", { operations: ["model.complete", "delegate", "process.execute"], delegationDepth: 1 }],
])("a job that %s gets what it declared", (_, changes) => {
  const { effective } = authorize(changes);
  // Sorted on both sides, because the order of operations in a contract doesn't matter.
  expect(effective.operations.toSorted()).toEqual({ ...least, ...changes }.operations.toSorted());
});

// The first check that fails decides the code, so a case should break one rule only. "/opt", for
// example, comes beside the needed folder; alone it would fail for the missing folder instead.
test.each([
  ["no model", { operations: ["look"] }, "operation_required", "the authority to talk to the model"],
  [
    "half of a paired tool",
    { ...posting, operations: ["model.complete", "post"] },
    "operation_required",
    "the authority to send data over the network",
  ],
  [
    "a second operation without its tool",
    { operations: ["model.complete", "remote.write"] },
    "undeclared_operation",
    "It planned to send data over the network",
  ],
  [
    "a tool that can't say what it will touch",
    { operations: ["model.complete", "freeform"] },
    "uncontractible_operation",
    "It wanted freeform,",
  ],
  [
    "no credential for its tool",
    { ...posting, credentials: ["model:morvane"] },
    "credential_required",
    "It needed the mail account access",
  ],
  [
    "another folder",
    { destinations: [folder, "/opt"] },
    "destination_out_of_scope",
    "It tried to work in /opt outside the folder",
  ],
  ["no network", { network: false }, "network_required", "It needed network access"],
  ["delegation without a tool for it", { delegationDepth: 1 }, "delegation_depth_mismatch", "another agent"],
])("a job that declares %s doesn't begin", (_, changes, code, told) => {
  // Stays undefined if nothing is thrown, and then the match on `code` fails, so an accepted
  // declaration can't pass unnoticed.
  let refusal: unknown;
  try {
    authorize(changes);
  } catch (error) {
    refusal = error;
  }
  expect(refusal).toMatchObject({ code });
  expect(contractStopReason(refusal)).toContain(told);
});

it("offers the planner only tools that can be held to a contract", () => {
  const { function: planner } = declareJobCapabilitiesTool(registry, folder);
  const text = JSON.stringify(planner.parameters);
  expect(text).toContain("both must be listed: post also requires remote.write.");
  expect(text).not.toContain("freeform");
});
