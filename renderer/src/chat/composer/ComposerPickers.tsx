/** Where the next turn works, with which model, and how much it asks. */
import type { ReactNode } from "react";
import { Brain, Folder, GitBranch, ShieldCheck } from "../../../icons.ts";
import { useStore } from "../../../store.ts";
import type { ChatRoot } from "../state/chatRoot.ts";
import { latestWorkingFolder, pickWorkingFolder, workingFolderCaption } from "../transcript/sessionLabels.ts";
import styles from "./Composer.module.css";
import {
  branchChoices,
  type Choice,
  modelChoices,
  permissionChoices,
  permissionHint,
  permissionPolicy,
  unservedModelNotice,
  worktreeChoices,
} from "./pickerChoices.ts";

/**
 * Draws the pickers from the store and hands each choice to the root; nothing is kept here. A
 * picker therefore shows what the store holds, and moves on when the choice has arrived there.
 */
export function ComposerPickers({ root }: { root: ChatRoot }) {
  const { folder, git, model, approval, autoApproveReads } = useStore(root.store, (state) => ({
    folder: pickedFolder(state),
    git: state.gitContext,
    model: state.sessionModel,
    approval: state.sessionApproval,
    autoApproveReads: state.settings?.autoApproveReads === true,
  }));
  // Null without a repository. Otherwise the current worktree, or the first one listed when there
  // is no current path. With no worktree at all it is an empty string, which hides the branch and
  // worktree pickers just as null does.
  const worktree = git && (git.currentWorktreePath || (git.worktrees[0]?.path ?? ""));
  const branches = git && worktree ? branchChoices(git, worktree) : [];
  // A single worktree leaves nothing to choose between, so its picker is left out.
  const hasTrees = git !== null && git.worktrees.length > 1;
  const notice = unservedModelNotice(model);

  // Two of the choices stand for a pair of settings. "ask" turns the automatic approval of reads
  // off and "verified-reads" turns it on; both then set the approval to "default", after the
  // policy has been stored. Any other value is an approval of its own and leaves the policy for
  // reads alone.
  function choosePermission(value: string) {
    if (value === "ask" || value === "verified-reads") {
      void root.choosePolicy(value === "verified-reads").then(() => root.chooseApproval("default"));
    } else void root.chooseApproval(value);
  }

  return (
    <>
      {notice && <p className={styles.error}>{notice}</p>}
      <div className={styles.pickers}>
        <button
          type="button"
          className={styles.folder}
          data-tone={folder?.tone}
          title={folder?.text || "Choose the folder to work in"}
          onClick={() => void root.chooseFolder()}
        >
          <Folder size={14} />
          <span>{(folder && workingFolderCaption(folder)) || "Choose folder…"}</span>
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
        {hasTrees && worktree && (
          <Picker
            label="Worktree"
            title="Select an existing worktree as the next working folder"
            value={worktree}
            choices={worktreeChoices(git)}
            onChoose={root.chooseWorktree}
          />
        )}
        <span className={styles.gap} />
        <Picker
          icon={<ShieldCheck size={14} />}
          label="Permissions policy"
          title={permissionHint(approval)}
          value={permissionPolicy(approval, autoApproveReads)}
          choices={permissionChoices(folder, approval)}
          onChoose={choosePermission}
        />
        {model && (
          <>
            <Picker
              icon={<Brain size={14} />}
              label="Model"
              title="Model for this chat"
              value={model.pinned}
              choices={modelChoices(model)}
              onChoose={(id) => void root.chooseModel(id)}
            />
            {model.efforts.length > 0 && (
              <Picker
                label="Effort"
                title="How long the model may think"
                value={model.effort}
                choices={model.efforts.map(({ id, label }) => ({ value: id, label }))}
                onChoose={(id) => void root.chooseEffort(id)}
              />
            )}
          </>
        )}
      </div>
    </>
  );
}

/** The last folder of a long conversation is looked for once for each list of events. */
const sessionFolders = new WeakMap<object, ReturnType<typeof latestWorkingFolder>>();

/**
 * Part of the selector above, so it runs whenever the store is read, also for changes that have
 * nothing to do with folders.
 */
function pickedFolder({ events, draftFolder, draftText }: ReturnType<ChatRoot["store"]["get"]>) {
  // The key is the list object itself, so this relies on new events coming as a new list: one that
  // was added to in place would keep its old folder. Being weak, the map doesn't hold on to lists
  // that nothing else uses.
  const known = sessionFolders.get(events);
  // Undefined means not looked for yet. A null result is kept as an answer too, so a conversation
  // without a folder isn't searched each time.
  const folder = known === undefined ? latestWorkingFolder(events) : known;
  sessionFolders.set(events, folder);
  // The folder and text of the draft stay outside the cache, so a folder just chosen shows at once
  // though the events are the same.
  return pickWorkingFolder(draftFolder, folder, draftText);
}

/**
 * A native select around plain strings. Its value is controlled, so it has to be among the choices
 * to be shown as selected.
 */
function Picker({
  icon,
  label,
  title,
  value,
  choices,
  onChoose,
}: {
  /**
   * Decoration only; the select takes its accessible name from `label`.
   */
  icon?: ReactNode;
  label: string;
  title: string;
  value: string;
  choices: readonly Choice[];
  onChoose: (value: string) => void;
}) {
  return (
    <label className={styles.picker} title={title}>
      {icon}
      <select aria-label={label} value={value} onChange={({ target }) => onChoose(target.value)}>
        {choices.map((choice) => (
          <option
            key={choice.value}
            value={choice.value}
            disabled={choice.disabled === true}
            title={choice.hint}
          >
            {choice.label}
          </option>
        ))}
      </select>
    </label>
  );
}
