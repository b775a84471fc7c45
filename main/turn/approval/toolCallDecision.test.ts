/*
 * Runs decideToolCall and decideBackgroundCall over small registries and the assembled one, and
 * compares their verdicts. The registries are real, so each case passes through a tool's own
 * judging, the policy and the grounds of the turn together. The cases cover a tool whose judging
 * throws, a read without a folder to work in, and a read beside a write on different surfaces.
 */
import { expect, it } from "vitest";
import { settingsStoreDefaults } from "../../../common/settings/settingDefaults.ts";
import { testTool } from "../../../testing/turnRuns.ts";
import { buildToolRegistry } from "../../tools/registry/toolAssembly.ts";
import { createToolRegistry } from "../../tools/registry/toolRegistry.ts";
import { type ApprovalGrounds, decideBackgroundCall, decideToolCall } from "./toolCallDecision.ts";

/**
 * The settings already approve reads, so a read that still ends in "ask" or "deny" was held back
 * by something else: its danger, the lack of a folder or the surface.
 */
const settings = { ...settingsStoreDefaults, allowlist: [], autoApproveReads: true, allowContentReads: true };

it("takes a call for dangerous that its tool fails to judge", () => {
  const registry = createToolRegistry([
    {
      name: "odd",
      effect: "read",
      description: "",
      parameters: {},
      tier: "safe",
      classify() {
        // The throw ends in the catch of assessCarefully, whose dangerous assessment replaces the
        // safe tier and read effect declared above.
        throw new TypeError("no such field");
      },
      run: () => ({ exitCode: 0, output: "" }),
    },
  ]);
  const call = { name: "odd", args: {}, place: { root: "/work", cwd: "/work" } };
  // envAuto lets through whatever isn't dangerous, so "ask" shows that the failed judgement
  // outweighs it.
  expect(decideToolCall({ call, registry, settings, envAuto: true })).toMatchObject({
    verdict: "ask",
    assessment: { danger: true },
  });
  // Without grounds the surface is "background", where nobody can be asked, so the same danger
  // gives "deny".
  expect(decideBackgroundCall({ call, registry })).toBe("deny");
});

it.each<[ApprovalGrounds["surface"], string]>([
  ["desktop", "ask"],
  ["live", "ask"],
  ["watch", "deny"],
  ["hook", "ask"],
])("reads no file unasked where there is no folder to work in: %s", (surface, expected) => {
  const call = { name: "read_file", args: { path: "/srv/notes" }, place: { root: "", cwd: "" } };
  const decide = (changes = {}) =>
    decideToolCall({
      call,
      registry: buildToolRegistry(),
      settings: { ...settings, ...changes },
      grounds: { surface },
    }).verdict;
  // Only an explicit false lifts the confinement, since decideToolCall compares with `!== false`.
  // The same read then runs on all four surfaces, the watch included.
  expect([decide(), decide({ confinePlacelessReads: false })]).toEqual([expected, "run"]);
});

/**
 * Consent from the grounds is spread over that of the settings. It turns the live read from "ask"
 * into "run" but leaves the write at "ask".
 */
const standing = { standingReads: true };
it.each<[string, ApprovalGrounds | undefined, string, string]>([
  ["the desktop", undefined, "run", "ask"],
  ["a remote device", { surface: "remote" }, "ask", "ask"],
  ["a spoken conversation", { surface: "live" }, "ask", "ask"],
  ["one whose user agreed to reads", { surface: "live", consent: standing }, "run", "ask"],
  ["a watch", { surface: "watch", consent: standing }, "run", "deny"],
  ["a watch that may not look", { surface: "watch", consent: standing, denyNames: ["look"] }, "deny", "deny"],
])("judges a read and a write by where the turn comes from: %s", (_, grounds, read, write) => {
  const registry = createToolRegistry([
    testTool("look", { tier: "prompt", readOnly: true, trust: "verified" }),
    testTool("change", { tier: "prompt", effect: "write" }),
  ]);
  const place = { root: "/work", cwd: "/work" };
  // An undefined grounds counts as left out, so the first row is judged as the desktop.
  const verdicts = ["look", "change"].map(
    (name) => decideToolCall({ call: { name, args: {}, place }, registry, settings, grounds }).verdict,
  );
  expect(verdicts).toEqual([read, write]);
});
