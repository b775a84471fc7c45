import { expect, it } from "vitest";
import { testTool } from "../../../testing/turnRuns.ts";
import { createToolRegistry } from "../../tools/registry/toolRegistry.ts";
import { type ApprovalGrounds, decideBackgroundCall, decideToolCall } from "./toolCallDecision.ts";

const settings = { allowlist: [], autoApproveReads: true, allowContentReads: true, allowNetworkReads: true };

it("takes a call for dangerous that its tool fails to judge", () => {
  const registry = createToolRegistry([
    {
      name: "odd",
      effect: "read",
      description: "",
      parameters: {},
      tier: "safe",
      classify() {
        throw new TypeError("no such field");
      },
      run: () => ({ exitCode: 0, output: "" }),
    },
  ]);
  const call = { name: "odd", args: {}, place: { root: "/work", cwd: "/work" } };
  expect(decideToolCall({ call, registry, settings, envAuto: true })).toMatchObject({
    verdict: "ask",
    assessment: { danger: true },
  });
  expect(decideBackgroundCall({ call, registry })).toBe("deny");
});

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
  const verdicts = ["look", "change"].map(
    (name) => decideToolCall({ call: { name, args: {}, place }, registry, settings, grounds }).verdict,
  );
  expect(verdicts).toEqual([read, write]);
});
