/*
 * Checks how a connector call is refused, cancelled, timed out and cleaned up, both through a
 * running client and through a server prepared for the call. The helpers build a request with a
 * mocked client and a target with a mocked plan, so each test can see whether a call was made and
 * whether the plan was disposed of. Calls that never settle stand for a server that doesn't
 * answer; only the runtime's own abort or time limit can then end the wait.
 */
import { expect, test, vi } from "vitest";
import type { McpClient } from "../clients/mcpClient.ts";
import {
  type ConnectorCallRequest,
  defaultCallRuntime,
  type PerCallPlan,
  perCallRuntime,
} from "./callRuntime.ts";

const provision: ConnectorCallRequest["provision"] = {
  version: 1,
  backend: "test",
  approvals: "interactive",
  cancellation: "abortable",
  confinement: "none",
  filesystem: "none",
  network: "denied",
  persistence: "session",
  effects: [],
  reason: "held",
};
/**
 * A test that reached such a promise without an abort or a time limit would hang, so finishing at
 * all is part of the proof.
 */
const never = () => new Promise<never>(() => {});

function requestOf(more: Partial<ConnectorCallRequest> = {}) {
  const callTool = vi.fn(async (): Promise<unknown> => undefined);
  const client = { callTool } as unknown as McpClient;
  return {
    callTool,
    request: {
      connectorId: "a",
      client,
      name: "look",
      args: {},
      requirement: { version: 1 },
      provision,
      ...more,
    } as ConnectorCallRequest,
  };
}

/**
 * Every call of the target gets this same plan object, so a mock changed in the middle of a test
 * takes effect at the next call.
 */
function planOf(execute: PerCallPlan["execute"]) {
  const plan = { provision, execute: vi.fn(execute), dispose: vi.fn(async () => {}) };
  return { plan, target: { plan: vi.fn(async () => plan) } };
}

test("a call that may not be is never made, and what was prepared for it is cleared away", async () => {
  // The shared provision denies the network while this requirement demands it, which leaves
  // "network" as the unmet part.
  const needsNetwork = {
    requirement: { version: 1, network: true, persistence: "session", enforcement: "required" },
  } as const;
  const { request, callTool } = requestOf(needsNetwork);
  expect(await defaultCallRuntime.call(request)).toMatchObject({
    kind: "denied",
    denial: { backend: "test", decision: { unmet: ["network"] } },
  });
  const { plan, target } = planOf(never);
  expect(await perCallRuntime(target).call(request)).toMatchObject({ kind: "denied" });
  expect([callTool, plan.execute].some((call) => call.mock.calls.length > 0)).toBe(false);
  // The denial comes after the plan was made, so the plan must still be disposed of although
  // nothing was executed.
  expect(plan.dispose).toHaveBeenCalledOnce();
});

test("whoever cancels needn't wait for the server", async () => {
  const stop = new AbortController();
  const { request, callTool } = requestOf({ signal: stop.signal });
  callTool.mockImplementation(never);
  const call = defaultCallRuntime.call(request);
  // The abort comes while the runtime is still suspended at its await for a plan, so the signal is
  // already aborted by the time the client is called.
  stop.abort(new Error("enough"));
  await expect(call).rejects.toMatchObject({ name: "AbortError", message: "enough" });
  const { target } = planOf(never);
  await expect(perCallRuntime(target).call(request)).rejects.toThrow("enough");
  // With a signal aborted beforehand the runtime gives up before it asks for a plan, so there is
  // nothing to clear away.
  expect(target.plan).not.toHaveBeenCalled();
});

test("a server of its own is ended in every case, and its failure to end doesn't hide the first one", async () => {
  const { plan, target } = planOf(never);
  const { request } = requestOf({ timeoutMs: 5 });
  plan.dispose.mockRejectedValue(new Error("stuck"));
  await expect(perCallRuntime(target).call(request)).rejects.toMatchObject({
    message: "MCP call timed out after 5ms",
    cleanupError: new Error("stuck"),
  });
  // From here the call itself succeeds and the failing disposal is the only error left, so that is
  // the one the caller gets.
  plan.execute.mockResolvedValue(undefined);
  await expect(perCallRuntime(target).call(request)).rejects.toThrow("stuck");
  plan.dispose.mockResolvedValue();
  expect(await perCallRuntime(target).call(request)).toEqual({ kind: "result", result: { content: [] } });
  await expect(perCallRuntime().call(request)).rejects.toThrow("per-call-target-missing");
});
