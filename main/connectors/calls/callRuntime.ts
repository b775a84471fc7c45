/** Runs one call of an MCP tool: checks that it gets only what was reviewed, and ends it when it must. */
import type { UnknownRecord } from "../../../common/records.ts";
import { errorText } from "../../../common/records.ts";
import type {
  CapabilityProvision,
  CapabilityRequirement,
  ProvisionDecision,
} from "../../../common/tools/capability.ts";
import { matchProvision } from "../../safety/contracts/provisions.ts";
import type { McpCallOptions, McpCalls } from "../clients/mcpClient.ts";

export interface ConnectorCallRequest {
  connectorId: string;
  /** Null for a connector that is started for each call. */
  client: McpCalls | null;
  /** As the server calls it. */
  name: string;
  /**
   * Handed on to the client or the plan as they are; nothing here checks them against the tool's
   * schema.
   */
  args: UnknownRecord;
  requirement: CapabilityRequirement;
  /**
   * Counts for a call through the client. Where a plan was made, the plan's own provision is
   * matched instead.
   */
  provision: CapabilityProvision;
  signal?: AbortSignal;
  options?: Pick<McpCallOptions, "onProgress">;
  /**
   * Takes precedence over the target that perCallRuntime was made with; defaultCallRuntime drops
   * it.
   */
  target?: PerCallTarget;
  /**
   * When left out, a call with a plan gets 30,000 ms and a call through the client has no limit.
   * Zero is kept as given and means no limit in either case.
   */
  timeoutMs?: number;
}

/**
 * A denial is an ordinary outcome that callers must look for; cancellation, a time limit or a
 * failing call rejects the promise instead.
 */
export type ConnectorCallOutcome =
  | { kind: "result"; result: unknown }
  | {
      kind: "denied";
      denial: {
        decision: Extract<ProvisionDecision, { allowed: false }>;
        capability: CapabilityRequirement;
        backend: string;
      };
    };

export interface McpCallRuntime {
  call(request: ConnectorCallRequest): Promise<ConnectorCallOutcome>;
}

/** Prepares a server of its own for one call. */
export interface PerCallTarget {
  plan(request: ConnectorCallRequest): Promise<PerCallPlan>;
}

export interface PerCallPlan {
  /** What the confined launch really gives. */
  provision: CapabilityProvision;
  execute(call: { name: string; args: UnknownRecord } & McpCallOptions): Promise<unknown>;
  /**
   * Awaited once for each plan, whether the call was denied, failed or succeeded.
   */
  dispose(): Promise<void>;
}

const perCallTimeoutMs = 30_000;

export const defaultCallRuntime: McpCallRuntime = {
  // The target is cleared because runConnectorCall would use any it finds, and the call would then
  // go to a new server instead of the running client.
  call: (request) => runConnectorCall({ ...request, target: undefined }, { needsTarget: false }),
};

export function perCallRuntime(target?: PerCallTarget): McpCallRuntime {
  return {
    call: (request) =>
      runConnectorCall({ ...request, target: request.target ?? target }, { needsTarget: true }),
  };
}

/**
 * Goes from the early checks to the plan, then the call, then the disposal. Without a target it
 * goes straight to the client.
 */
export async function runConnectorCall(
  request: ConnectorCallRequest,
  { needsTarget }: { needsTarget: boolean },
): Promise<ConnectorCallOutcome> {
  const { signal, target } = request;
  // Stands before the plan, so a call cancelled beforehand starts nothing that would have to be
  // ended.
  if (signal?.aborted) throw cancellationError(signal.reason);
  if (needsTarget && !target) throw new Error("per-call-target-missing");
  const plan = await target?.plan(request);
  if (!plan) return callWithin(request, undefined);

  let outcome: ConnectorCallOutcome;
  try {
    outcome = await callWithin(request, plan);
  } catch (error) {
    // A failing disposal is only attached to the first error as `cleanupError`; thrown from here,
    // it would replace the reason why the call failed.
    await plan.dispose().catch((cleanupError: unknown) => {
      if (error instanceof Error) Object.assign(error, { cleanupError });
    });
    throw error;
  }
  // Outside the try, so a failure here rejects the call without running the catch block, which
  // would dispose of the plan a second time.
  await plan.dispose();
  return outcome;
}

async function callWithin(
  { client, name, args, requirement, provision: offered, signal, options, timeoutMs }: ConnectorCallRequest,
  plan: PerCallPlan | undefined,
): Promise<ConnectorCallOutcome> {
  const provision = plan?.provision ?? offered;
  // Matched before anything is sent, and against what the launch really gives where there is a
  // plan, so a generous provision in the request can't make up for a narrower launch.
  const decision = matchProvision(requirement, provision);
  if (!decision.allowed) {
    return { kind: "denied", denial: { decision, capability: requirement, backend: provision.backend } };
  }
  const link = linkCallAbort(signal, timeoutMs ?? (plan ? perCallTimeoutMs : undefined));
  const callOptions = { ...options, ...(link.signal && { signal: link.signal }) };
  try {
    const call = plan
      ? plan.execute({ name, args, ...callOptions })
      : (client?.callTool(name, args, callOptions) ??
        Promise.reject(new Error("the connector is not running")));
    // The wait ends with the signal even if the call ignores it. A result of null or undefined
    // becomes an empty content list, so callers find a result to read.
    const result = await untilAborted(call, link.signal);
    return { kind: "result", result: result ?? { content: [] } };
  } finally {
    // Without this the timer would stay pending after a quick answer, and a long-lived signal of
    // the caller would gather a listener for each call.
    link.dispose();
  }
}

/** One signal of the caller's and a time limit; none when there is neither. */
export function linkCallAbort(
  signal: AbortSignal | undefined,
  timeoutMs = 0,
): { signal?: AbortSignal; dispose(): void } {
  if (!signal && timeoutMs <= 0) return { dispose() {} };
  const source = new AbortController();
  const abort = () => source.abort(signal?.reason);
  // A signal that is already aborted fires no further event, so its state has to be looked at as
  // well as listened to.
  if (signal?.aborted) abort();
  signal?.addEventListener("abort", abort, { once: true });
  // A time limit also ends as an AbortError; the message tells it from a cancellation. Whichever
  // comes first sets the reason, since a second abort of the same controller changes nothing.
  const expire = () => source.abort(cancellationError(new Error(`MCP call timed out after ${timeoutMs}ms`)));
  const timer = timeoutMs > 0 ? setTimeout(expire, timeoutMs) : undefined;
  return {
    signal: source.signal,
    dispose() {
      clearTimeout(timer);
      signal?.removeEventListener("abort", abort);
    },
  };
}

/** Some connections can't break off a call; whoever waits needn't wait for them. */
function untilAborted<T>(call: Promise<T>, signal: AbortSignal | undefined): Promise<T> {
  if (!signal) return call;
  return new Promise((resolve, reject) => {
    const abort = () => reject(cancellationError(signal.reason));
    if (signal.aborted) abort();
    signal.addEventListener("abort", abort, { once: true });
    // The call stays observed after an abort: a late result is ignored because the promise has
    // settled, and a late rejection doesn't surface as an unhandled one.
    call.then(resolve, reject).finally(() => signal.removeEventListener("abort", abort));
  });
}

function cancellationError(reason: unknown): Error {
  // Makes a new error and leaves the caller's reason untouched. A timeout passes through here
  // twice, once as the reason and once on rejection, and keeps its message.
  const message = reason === undefined || reason === null ? "MCP call cancelled" : errorText(reason);
  return Object.assign(new Error(message), { name: "AbortError" });
}
