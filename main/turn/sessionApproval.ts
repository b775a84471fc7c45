/** How much a chat session asks: always, for nothing that changes anything, or not for edits in its folder. */
import path from "node:path";
import type { Assessment } from "../../common/toolAssessment.ts";
import type { ToolArguments } from "../../common/toolDefinition.ts";
import { pathInsideRoot, realPathOfNearest } from "../core/files/paths.ts";
import { resolveToolPath } from "../safety/workingFolder.ts";
import type { PolicyDecision, PolicyVerdict } from "./approvalPolicy.ts";

/**
 * The type is derived from this list and `sessionApprovalMode` searches it, so a mode added here
 * is known to both.
 */
export const sessionApprovalModes = ["default", "plan", "accept-edits"] as const;
export type SessionApprovalMode = (typeof sessionApprovalModes)[number];

export interface SessionApproval {
  mode: SessionApprovalMode;
  /** Where edits are accepted. */
  folder: string | null;
}

export const defaultSessionApproval: SessionApproval = { mode: "default", folder: null };

const acceptedEditTools = ["write_file", "edit_file", "multi_edit"];

/**
 * Compares without converting: a value of another type, or in other letter case, gives null.
 */
export function sessionApprovalMode(value: unknown): SessionApprovalMode | null {
  return sessionApprovalModes.find((mode) => mode === value) ?? null;
}

export function makeSessionApproval(mode: SessionApprovalMode, folder?: unknown): SessionApproval {
  // The other modes drop the folder. A blank one becomes null, with which `insideSessionFolder`
  // refuses every edit.
  const place = mode === "accept-edits" && typeof folder === "string" ? folder.trim() : "";
  return { mode, folder: place || null };
}

export interface SessionDecision extends PolicyDecision {
  via: "session";
  reason: string;
}

/** What the session's mode makes of a verdict; null when it leaves it alone. */
export function applySessionApproval({
  state,
  name,
  args,
  cwd,
  assessment,
  baseVerdict,
}: {
  state?: SessionApproval | null;
  name: string;
  args: ToolArguments;
  cwd?: string;
  assessment: Assessment;
  baseVerdict: PolicyVerdict;
}): SessionDecision | null {
  const { mode, folder } = state ?? defaultSessionApproval;
  const { effect, danger, escalated, sensitive } = assessment;
  // Plan mode lets plain reads through, but not dangerous ones. A verdict that is "deny" already
  // is left alone and so keeps its own reason; a write that would "run" becomes "deny".
  if (mode === "plan" && baseVerdict !== "deny" && (effect !== "read" || danger)) {
    return {
      verdict: "deny",
      via: "session",
      reason:
        "Plan mode is on. Mivo did not run this effectful tool; switch to Ask before tools or Accept edits to act.",
    };
  }
  const isOrdinaryEdit =
    acceptedEditTools.includes(name) && effect === "write" && !danger && !escalated && !sensitive;
  // Only an "ask" is ever turned into "run", so a denial by the policy stands. The folder is
  // looked at last, for calls that pass all the rest.
  return mode === "accept-edits" &&
    baseVerdict === "ask" &&
    isOrdinaryEdit &&
    insideSessionFolder({ args, cwd, folder })
    ? { verdict: "run", via: "session", reason: "Accepted edits in this session's working folder." }
    : null;
}

/** Also follows links, so that none of them leads an edit out of the folder. */
export function insideSessionFolder({
  args,
  cwd,
  folder,
}: {
  args: ToolArguments;
  cwd?: string;
  folder: string | null;
}): boolean {
  const text = (value: unknown) => (typeof value === "string" ? value.trim() : "");
  const root = text(folder);
  // The target is worked out from `cwd` alone, so a call that brings a `cwd` of its own is turned
  // down, as is one without a path or with a root that isn't absolute.
  if (!text(args.path) || !path.isAbsolute(root) || text(args.cwd) || !text(cwd)) return false;
  try {
    const target = resolveToolPath(args.path, { defaultCwd: cwd });
    // Both spellings must lie inside. With the root /work and a link /work/out to /etc, the target
    // /work/out/a passes as written, but its real path /etc/a does not.
    const [realRoot, realTarget] = [realPathOfNearest(root), realPathOfNearest(target)];
    return (
      pathInsideRoot(root, target) &&
      realRoot !== null &&
      realTarget !== null &&
      pathInsideRoot(realRoot, realTarget)
    );
  } catch {
    // What can't be resolved counts as outside, so the verdict stays at "ask".
    return false;
  }
}
