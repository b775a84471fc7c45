/** What the program's own ways of running work guarantee. */
import type { CapabilityProvision, WorkEffect } from "../../../common/tools/capability.ts";
import { makeProvision } from "./provisions.ts";

/**
 * Each preset that passes this list gets its own copy, because makeProvision removes duplicates
 * into a new array.
 */
const everyEffect: WorkEffect[] = ["read", "write", "network", "process", "model"];

/**
 * Persistence is the one guarantee a caller may lower. With "ephemeral" the result no longer meets
 * detached frontier work, which needs "durable-job".
 */
export function frontierProvision(
  target: string,
  persistence: CapabilityProvision["persistence"] = "durable-job",
): CapabilityProvision {
  // "terminable" ranks above "abortable", so this provision also satisfies work that asks only to
  // be abortable.
  return makeProvision({
    backend: `frontier:${target}`,
    approvals: "interactive",
    cancellation: "terminable",
    confinement: "contract-roots",
    network: "allowed",
    persistence,
    effects: everyEffect,
    reason: "the selected frontier harness receives the authorized contract and native sandbox settings",
  });
}

/**
 * Approvals are matched by equality, not by rank, so this provision is refused for surfaces that
 * need "interactive" ones.
 */
export function backgroundProvision(): CapabilityProvision {
  return makeProvision({
    backend: "background:contract-registry",
    approvals: "unattended",
    cancellation: "abortable",
    confinement: "contract-roots",
    network: "allowed",
    persistence: "durable-job",
    effects: everyEffect,
    reason: "the in-process background loop checks every model and tool use against its durable contract",
  });
}

/**
 * Without confinement the derived filesystem guarantee is "none" too. A contract that writes files
 * therefore fails here on confinement, on the write effect and on the filesystem.
 */
export function watchProvision(): CapabilityProvision {
  return makeProvision({
    backend: "watch:run-or-deny",
    approvals: "unattended",
    cancellation: "abortable",
    confinement: "none",
    network: "allowed",
    persistence: "durable-job",
    effects: ["read", "network", "model"],
    reason: "the watch poll is placeless, read-only, and denies any call that would require approval",
  });
}

/**
 * A "session" ranks below "durable-job", so background, watch and detached work can't be placed
 * here.
 */
export function liveProvision(): CapabilityProvision {
  return makeProvision({
    backend: "live:interactive",
    approvals: "interactive",
    cancellation: "abortable",
    confinement: "none",
    network: "allowed",
    persistence: "session",
    effects: everyEffect,
    reason:
      "Live can speak an approval request and abort the foreground task; its transcript is session-scoped",
  });
}
