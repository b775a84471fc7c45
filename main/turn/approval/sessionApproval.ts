/** How much a chat session asks: always, for nothing that changes anything, or not for edits in its folder. */
import { homedir } from "node:os";
import path from "node:path";
import type { SessionApprovalView } from "../../../common/pages/pageRecords.ts";
import { trimmed } from "../../../common/records.ts";
import type { Assessment } from "../../../common/tools/toolAssessment.ts";
import type { ToolArguments } from "../../../common/tools/toolDefinition.ts";
import { isHiddenInHome, pathInsideRoot, realPathOfNearest } from "../../core/files/paths.ts";
import { resolveToolPath } from "../../core/files/workingFolder.ts";
import type { PolicyDecision, PolicyVerdict } from "./approvalPolicy.ts";

export const sessionApprovalModes = ["default", "plan", "accept-edits"] as const;
export type SessionApprovalMode = (typeof sessionApprovalModes)[number];

export interface SessionApproval extends SessionApprovalView {
  mode: SessionApprovalMode;
}

export const defaultSessionApproval: SessionApproval = { mode: "default", folder: null };

const acceptedEditTools = ["write_file", "edit_file", "multi_edit"];

export function sessionApprovalMode(value: unknown): SessionApprovalMode | null {
  return sessionApprovalModes.find((mode) => mode === value) ?? null;
}

export function makeSessionApproval(mode: SessionApprovalMode, folder?: unknown): SessionApproval {
  const place = mode === "accept-edits" ? trimmed(folder) : "";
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
  return mode === "accept-edits" &&
    baseVerdict === "ask" &&
    isOrdinaryEdit &&
    insideSessionFolder({ args, cwd, folder })
    ? { verdict: "run", via: "session", reason: "Accepted edits in this session's working folder." }
    : null;
}

/**
 * Also follows links, so that none of them leads an edit out of the folder. A user who chose their whole home folder
 * didn't mean what is hidden there: keys, and what their programs run at their start.
 */
export function insideSessionFolder({
  args,
  cwd,
  folder,
}: {
  args: ToolArguments;
  cwd?: string;
  folder: string | null;
}): boolean {
  const root = trimmed(folder);
  if (!trimmed(args.path) || !path.isAbsolute(root) || trimmed(args.cwd) || !trimmed(cwd)) return false;
  try {
    const target = resolveToolPath(args.path, { defaultCwd: cwd });
    const [realRoot, realTarget] = [realPathOfNearest(root), realPathOfNearest(target)];
    const home = realPathOfNearest(homedir()) ?? homedir();
    return (
      pathInsideRoot(root, target) &&
      realRoot !== null &&
      realTarget !== null &&
      pathInsideRoot(realRoot, realTarget) &&
      !(pathInsideRoot(realRoot, home) && isHiddenInHome(realTarget, home))
    );
  } catch {
    return false;
  }
}
