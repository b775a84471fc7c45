/*
 * Pins down when handing work to a coding agent is refused, what a launched agent is told and how
 * the user's setting picks a target. The `dispatch` helper builds a request that would pass, and
 * the tests spoil or extend it through its two override objects. Nothing is mocked, so the
 * contract and path modules take part in the results. A launch is prepared as data and no agent is
 * started.
 */
import { realpathSync } from "node:fs";
import { tmpdir } from "node:os";
import { expect, test } from "vitest";
import { availableTargets, chooseDelegationTarget } from "./delegationTargets.ts";
import {
  authorizeFrontierDispatch,
  contractPreface,
  contractSummary,
  frontierTargetVerdict,
  prepareFrontierLaunch,
} from "./frontierDispatch.ts";

/**
 * Expectations compare this text literally with the resolved destinations, so links in the
 * temporary folder's path are followed up front.
 */
const cwd = `${realpathSync(tmpdir())}/mivo-no-such-project`;
/**
 * The order matters: `slice(0, 2)` drops remote.write, and the preface lists the operations in
 * this order.
 */
const remote = ["process.execute", "remote.read", "remote.write"];

/**
 * Overrides are spread last, so an explicit undefined counts too: `{ target: undefined }` takes
 * the default target away.
 */
const dispatch = (fields: Record<string, unknown> = {}, launch: Record<string, unknown> = {}) => ({
  requested: {
    version: 1,
    operations: ["process.execute"],
    destinations: ["."],
    credentials: ["frontier:claude"],
    network: true,
    delegationDepth: 0,
    ...fields,
  },
  target: "claude",
  cwd,
  authorization: { id: "a" },
  ...launch,
});

// Each row holds contract fields, dispatch fields, the error code and a part of its message. "sub"
// lies inside the working folder but doesn't contain it, so the launch folder stays undeclared.
// "/etc" lies outside what a dispatch without a parent may name.
test.each([
  [{}, { target: "cursor" }, "credential_required", 'target "cursor" is not in the target roster'],
  [{}, { target: undefined }, "credential_required", "requires a target identity"],
  [{}, { cwd: "project" }, "destination_required", "requires an absolute working destination"],
  [{ operations: remote }, {}, "destination_required", "at least one explicit http(s) destination"],
  [
    { operations: remote, destinations: [".", "https://*"] },
    {},
    "invalid_contract",
    '"https://*" must be an explicit',
  ],
  [
    { operations: remote, destinations: [".", "https://a.com/x"] },
    {},
    "invalid_contract",
    "must be an explicit",
  ],
  [
    { operations: remote.slice(0, 2), destinations: [".", "https://a.com"] },
    {},
    "operation_required",
    "declare both",
  ],
  [{ operations: ["filesystem.read"] }, {}, "operation_required", 'declared operations: ["filesystem.read"]'],
  [{ operations: ["process.execute", "grep"] }, {}, "undeclared_operation", 'operation "grep"'],
  [{ credentials: [] }, {}, "credential_required", "must declare the frontier:claude credential scope"],
  [{ network: false }, {}, "network_required", "network access for its model provider"],
  [{ destinations: ["sub"] }, {}, "destination_required", `must declare its working destination ${cwd}`],
  [{ destinations: [".", "/etc"] }, {}, "destination_out_of_scope", 'destination "/etc"'],
])("no coding agent starts with %j %j", (fields, launch, code, message) => {
  expect(() => authorizeFrontierDispatch(dispatch(fields, launch))).toThrow(
    expect.objectContaining({ code, message: expect.stringContaining(message) }),
  );
});

test("an authorized launch tells the agent its limits", () => {
  const requested = { operations: remote, destinations: [".", "https://A.com"] };
  // Without a target, the harness name in `agent` has to lead to the same one.
  const launch = prepareFrontierLaunch(dispatch(requested, { target: undefined, agent: "claude" }));
  expect(launch).toMatchObject({
    target: "claude",
    launchUse: { operation: "process.execute", destinations: [cwd] },
  });
  const { effective } = launch.capabilityContract;
  // The id is read from the contract itself, so its place is fixed here and not its value. "." has
  // become the folder, and the host is in lower case.
  expect(contractPreface("Fix it.", effective).split("\n")).toEqual([
    "Capability contract (authorized by Mivo; do not exceed it):",
    `{"version":1,"id":"${effective.id}","operations":${JSON.stringify(remote)},"destinations":["${cwd}","https://a.com"],"credentials":["frontier:claude"],"network":true,"delegationDepth":0}`,
    "If the task needs any capability outside this contract, stop and report what additional authority is required. Do not widen the contract yourself.",
    "",
    "Fix it.",
  ]);
});

test("an approval card sums a contract up", () => {
  expect(contractSummary(dispatch({ credentials: [] }).requested)).toBe(
    'operations: "process.execute"; destinations: "."; credentials: none; network: yes; delegation depth: 0',
  );
  // Fields are missing here, so normalizing throws and the fixed text stands in for the summary.
  expect(contractSummary({ version: 1 })).toBe("capability contract missing or invalid");
});

// The last row holds an object whose toString is a number, so turning it into text would throw.
// The walk goes into its entries instead and finds no path.
test.each([
  [{ task: "tidy up" }, { tier: "prompt", danger: false, sensitive: false }],
  [{ file: "/h/.ssh/id_rsa" }, { tier: "danger", danger: true, sensitive: true }],
  [{ cwd: "/elsewhere/x" }, { tier: "prompt", danger: false, sensitive: true }],
  [{ a: [{ toString: 1 }, null] }, { tier: "prompt", danger: false, sensitive: false }],
])("handing over %j is judged by its paths", (args, expected) => {
  const verdict = frontierTargetVerdict("Agent", args, { home: "/h", root: "/h/p" });
  expect(verdict).toMatchObject(expected);
  expect(verdict.reason).toContain("Agent reads files under ITS OWN permission settings");
});

// "auto" prefers claude even where codex is listed first. A named target that isn't installed
// gives null and doesn't fall back to another.
test.each([
  ["auto", ["codex"], "codex"],
  ["auto", [], null],
  ["auto", ["codex", "claude"], "claude"],
  ["claude", ["codex"], null],
  ["off", ["claude"], null],
  ["", ["claude"], null],
])("the setting %j with %j installed delegates to %s", (setting, installed, expected) => {
  expect(chooseDelegationTarget(setting, availableTargets(installed))).toBe(expected);
});
