/** How much the next turn asks, and which model answers. */
import { ShieldCheck } from "../../../shared/controls/icons.ts";
import { useStore } from "../../../shared/state/store.ts";
import type { ChatRoot } from "../state/chatRoot.ts";
import { pickedFolder } from "../state/chatState.ts";
import styles from "./Composer.module.css";
import { ModelEffortMenu } from "./ModelEffortMenu.tsx";
import { Picker } from "./Picker.tsx";
import { permissionChoices, permissionHint, permissionPolicy, unservedModelNotice } from "./pickerChoices.ts";

/**
 * The model menu waits until the store has a session model; the permissions picker is there from
 * the start.
 */
export function TurnPickers({ root }: { root: ChatRoot }) {
  const sessionModel = useStore(root.store, (state) => state.sessionModel);
  // Empty when there is no session model or its state is not "unserved", and then no paragraph is
  // drawn.
  const notice = unservedModelNotice(sessionModel);
  return (
    <>
      <div className={styles.pickers}>
        <PermissionsPicker root={root} />
        <span className={styles.gap} />
        {sessionModel && (
          <ModelEffortMenu
            view={sessionModel}
            onChooseModel={(id) => void root.chooseModel(id)}
            onChooseEffort={(id) => void root.chooseEffort(id)}
          />
        )}
      </div>
      {notice && <p className={styles.error}>{notice}</p>}
    </>
  );
}

/**
 * Shows one list for two stored things: the general autoApproveReads setting and the approval mode
 * of this session.
 */
function PermissionsPicker({ root }: { root: ChatRoot }) {
  // Settings that are not there yet count as not approving reads, so the picker shows "ask" unless
  // the session's mode says otherwise.
  const { workingDirectory, sessionApproval, autoApproveReads } = useStore(root.store, (state) => ({
    workingDirectory: pickedFolder(state),
    sessionApproval: state.sessionApproval,
    autoApproveReads: state.settings?.autoApproveReads === true,
  }));

  // "ask" and "verified-reads" change the general policy, while "plan" and "accept-edits" concern
  // the session alone and leave that policy as it is.
  async function choose(policy: string) {
    const isDefault = policy === "ask" || policy === "verified-reads";
    // Passes true for "verified-reads" and false for "ask". It is awaited first, so if it fails
    // the session's approval is left untouched.
    if (isDefault) await root.choosePermissionPolicy(policy === "verified-reads");
    // A default policy must also reset the session: permissionPolicy looks at the mode first, so a
    // session left in "plan" would go on showing "plan".
    await root.chooseSessionApproval(isDefault ? "default" : policy);
  }

  return (
    <Picker
      icon={<ShieldCheck size={14} />}
      label="Permissions policy"
      title={permissionHint(sessionApproval)}
      value={permissionPolicy(sessionApproval, autoApproveReads)}
      choices={permissionChoices(workingDirectory, sessionApproval)}
      onChoose={(policy) => void choose(policy)}
    />
  );
}
