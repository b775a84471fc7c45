/** What the composer's pickers offer, worked out from what the main process tells. */
import type { SessionApprovalView } from "../../../../common/pages/pageRecords.ts";
import type { GitContext, SessionModelView } from "../../../../common/sessions/sessionRecords.ts";
import { folderName, type WorkingFolderView } from "../../../../common/sessions/workingFolder.ts";

export interface Choice {
  value: string;
  label: string;
  disabled?: boolean;
  /**
   * Shown as the entry's tooltip.
   */
  hint?: string;
}

/**
 * Raises only the first letter, so "old" becomes "Old"; an empty id stays empty, which callers use
 * to fall back on other words.
 */
export function modelLabel(id: string): string {
  return id.charAt(0).toUpperCase() + id.slice(1);
}

export type ServingState = "serving" | "unserved" | "unknown";

export function modelServingState(
  { custom, served }: Pick<SessionModelView, "custom" | "served">,
  id: string,
): ServingState {
  // An empty served list means that nothing is known, not that nothing is served. A model the user
  // added is also "unknown", even when the list lacks it, so it raises no notice.
  if (!id || custom.includes(id) || served.length === 0) return "unknown";
  return served.includes(id) ? "serving" : "unserved";
}

export function appDefaultLabel(effective: string): string {
  return effective ? `App default (${modelLabel(effective)})` : "App default";
}

/** The models on offer; the chosen one also when it is no longer among them. */
export function modelChoices({ models, pinned }: SessionModelView): readonly string[] {
  // Without an addition this is the view's own array, not a copy.
  return pinned && !models.includes(pinned) ? [...models, pinned] : models;
}

export function unservedModelNotice(view: SessionModelView | null): string {
  // Judges the model that the menu button names: the pinned one, or else the effective one.
  const id = view ? view.pinned || view.effective : "";
  return view && modelServingState(view, id) === "unserved"
    ? `${modelLabel(id)} is not available from this endpoint yet. Sending will fail until it is.`
    : "";
}

export type PermissionPolicy = "ask" | "verified-reads" | "plan" | "accept-edits";

export function permissionPolicy({ mode }: SessionApprovalView, autoApproveReads: boolean): PermissionPolicy {
  // The session's mode outranks the general setting: "plan" with autoApproveReads on is still
  // "plan".
  if (mode === "plan" || mode === "accept-edits") return mode;
  return autoApproveReads ? "verified-reads" : "ask";
}

export function permissionChoices(folder: WorkingFolderView | null, approval: SessionApprovalView): Choice[] {
  // A folder the approval already names is enough, even when no usable folder is picked. A null
  // folder makes the first half false.
  const hasFolder = (folder?.usable === true && folder.path !== null) || approval.folder !== null;
  return [
    { value: "ask", label: "Ask before tools" },
    { value: "verified-reads", label: "Auto-approve verified reads" },
    { value: "plan", label: "Plan only for this session" },
    { value: "accept-edits", label: "Accept edits in this folder", disabled: !hasFolder },
  ];
}

/**
 * In "accept-edits" mode a null folder is described in general words instead of by its path.
 */
export function permissionHint({ mode, folder }: SessionApprovalView): string {
  if (mode === "plan") {
    return "Plan mode is active for this session. Effectful tools are refused until you choose another mode.";
  }
  return mode === "accept-edits"
    ? `Accept edits is active only under ${folder ?? "this session's folder"}. Danger-classified calls still ask.`
    : "Write, delete, network, and other effectful operations still use the approval gate.";
}

/** Branches are chosen by the worktree that has them checked out. */
export function branchChoices({ worktrees, currentBranch }: GitContext, currentPath: string): Choice[] {
  // The first worktree with a branch keeps it, and a Map holds its order of insertion, so the
  // choices follow the order of the worktrees. Detached ones have an empty branch and are passed
  // over.
  const byBranch = new Map<string, string>();
  for (const { path, branch } of worktrees) {
    if (branch && !byBranch.has(branch)) byBranch.set(branch, path);
  }
  const choices = [...byBranch].map(([label, value]): Choice => ({ value, label }));
  // Picker finds its caption by value, so the current path must be among the choices. An empty
  // list stays empty, which makes FolderPickers leave the branch picker out.
  if (choices.length === 0 || choices.some(({ value }) => value === currentPath)) return choices;
  // With "main" in both /w/a and /w/b and the latter current, the list is a disabled "main" for
  // /w/b, then "main" for /w/a. The first gives the button its caption but cannot be chosen.
  return [{ value: currentPath, label: currentBranch || "Detached", disabled: true }, ...choices];
}

/**
 * Two worktrees may have folders of the same name, so the hint carries the full path. A worktree
 * /w/a on "main" reads "main · a".
 */
export function worktreeChoices({ worktrees }: GitContext): Choice[] {
  return worktrees.map(({ path, branch }) => ({
    value: path,
    label: `${branch || "Detached"} · ${folderName(path)}`,
    hint: path,
  }));
}
