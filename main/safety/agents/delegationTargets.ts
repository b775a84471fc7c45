/** The coding-agent programs that work can be delegated to, with the account that each needs in a contract. */
import { textOf } from "../../../common/records.ts";
import { type FrontierHarnessId, frontierHarnesses } from "../../core/settings/harnesses.ts";

export interface DelegationTarget {
  label: string;
  kind: "frontier-cli";
  /** "harness": only where its program is installed. */
  availability: "harness" | "always";
  harness: FrontierHarnessId;
  /**
   * The name under which a contract lists the account, like "frontier:claude".
   */
  credential: string;
}

/**
 * The function target is declared further down, which works because function declarations are
 * hoisted. The satisfies check leaves the keys as literal names, from which DelegationTargetId is
 * made.
 */
export const delegationTargets = {
  claude: target("claude"),
  codex: target("codex"),
} as const satisfies Record<string, DelegationTarget>;

export type DelegationTargetId = keyof typeof delegationTargets;

/**
 * In the order written above, which availableTargets keeps and "auto" depends on.
 */
const targetIds = Object.keys(delegationTargets) as DelegationTargetId[];

function target(harness: FrontierHarnessId): DelegationTarget {
  const { label } = frontierHarnesses[harness];
  return { label, kind: "frontier-cli", availability: "harness", harness, credential: `frontier:${harness}` };
}

/**
 * Own keys only: "toString" exists on every plain object and would otherwise pass as a target.
 */
export function isDelegationTarget(value: unknown): value is DelegationTargetId {
  return typeof value === "string" && Object.hasOwn(delegationTargets, value);
}

export function getDelegationTarget(id: unknown): DelegationTarget | null {
  return isDelegationTarget(id) ? delegationTargets[id] : null;
}

/**
 * Compares the harness field, not the key, so a target may have another name than its program.
 */
export function targetForHarness(harness: unknown): DelegationTargetId | null {
  return targetIds.find((id) => delegationTargets[id].harness === harness) ?? null;
}

/**
 * For callers that can't go on without a program: an unknown id throws, where getDelegationTarget
 * gives null.
 */
export function targetHarness(id: unknown): FrontierHarnessId {
  const found = getDelegationTarget(id);
  if (!found) throw new Error(`delegation target "${textOf(id)}" has no frontier CLI adapter`);
  return found.harness;
}

export function targetCredential(id: DelegationTargetId): string {
  return delegationTargets[id].credential;
}

export function availableTargets(installedHarnesses: readonly string[]): DelegationTargetId[] {
  return targetIds.filter((id) => {
    const { availability, harness }: DelegationTarget = delegationTargets[id];
    return availability === "always" || installedHarnesses.includes(harness);
  });
}

/** The target that the setting names, when it is there. */
export function chooseDelegationTarget(
  setting: string,
  available: readonly DelegationTargetId[],
): DelegationTargetId | null {
  // With both installed, "auto" means claude, the first in the list. A target named outright is
  // never replaced by another: if it isn't available, the result is null.
  if (setting === "auto") return available[0] ?? null;
  return available.find((id) => id === setting) ?? null;
}
