/** Where the next turn works. */
import { Folder, GitBranch } from "../../../shared/controls/icons.ts";
import { useStore } from "../../../shared/state/store.ts";
import type { ChatRoot } from "../state/chatRoot.ts";
import { pickedFolder } from "../state/chatState.ts";
import { workingFolderCaption } from "../transcript/model/sessionLabels.ts";
import styles from "./Composer.module.css";
import { Picker } from "./Picker.tsx";
import { branchChoices, worktreeChoices } from "./pickerChoices.ts";

/**
 * Both pickers hand root.chooseWorktree a worktree path, so a branch is chosen by way of the
 * worktree that has it. They share one value too, the current worktree's path, and so move
 * together.
 */
export function FolderPickers({ root }: { root: ChatRoot }) {
  const { workingDirectory, gitContext } = useStore(root.store, (state) => ({
    workingDirectory: pickedFolder(state),
    gitContext: state.gitContext,
  }));
  // The git context counts only for a folder whose source is "chosen". With another source, or no
  // folder, git is null and only the folder button is left.
  const git = workingDirectory?.source === "chosen" ? gitContext : null;
  // An empty path falls through to the first worktree, as null does. With no worktrees either,
  // this is undefined and neither picker is drawn.
  const worktree = git?.currentWorktreePath || git?.worktrees[0]?.path;
  // Empty when no worktree has a branch, as when all are detached; then the worktree picker stands
  // alone.
  const branches = git && worktree ? branchChoices(git, worktree) : [];
  return (
    <div className={styles.pickers}>
      <button
        type="button"
        className={styles.folder}
        data-tone={workingDirectory?.tone}
        title={workingDirectory?.text || "Choose the folder to work in"}
        onClick={() => void root.chooseWorkingDirectory()}
      >
        <Folder size={14} />
        <span>{(workingDirectory && workingFolderCaption(workingDirectory)) || "Choose folder…"}</span>
      </button>
      {branches.length > 0 && worktree && (
        <Picker
          icon={<GitBranch size={14} />}
          label="Branch"
          title="Select a branch already checked out by a worktree"
          value={worktree}
          choices={branches}
          onChoose={root.chooseWorktree}
        />
      )}
      {git && worktree && (
        <Picker
          label="Worktree"
          title="Select an existing worktree as the next working folder"
          value={worktree}
          choices={worktreeChoices(git)}
          onChoose={root.chooseWorktree}
        />
      )}
    </div>
  );
}
