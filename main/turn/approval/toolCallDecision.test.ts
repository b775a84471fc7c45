import { expect, it } from "vitest";
import { createToolRegistry } from "../../tools/registry/toolRegistry.ts";
import { decideBackgroundCall, decideToolCall } from "./toolCallDecision.ts";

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
  const call = { name: "odd", args: {}, cwd: "/work" };
  const settings = {
    allowlist: [],
    autoApproveReads: true,
    allowContentReads: true,
    allowNetworkReads: true,
  };
  expect(decideToolCall({ call, registry, settings, envAuto: true })).toMatchObject({
    verdict: "ask",
    assessment: { danger: true },
  });
  expect(decideBackgroundCall({ call, registry })).toBe("deny");
});
