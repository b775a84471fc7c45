/** How much the next turn asks, and which model answers. */
import { ShieldCheck } from "../../../shared/controls/icons.ts";
import { useStore } from "../../../shared/state/store.ts";
import type { ChatRoot } from "../state/chatRoot.ts";
import { pickedFolder } from "../state/chatState.ts";
import styles from "./Composer.module.css";
import { ModelEffortMenu } from "./ModelEffortMenu.tsx";
import { Picker } from "./Picker.tsx";
import { permissionChoices, permissionHint, permissionPolicy, unservedModelNotice } from "./pickerChoices.ts";

export function TurnPickers({ root }: { root: ChatRoot }) {
  const { folder, model, approval, autoApproveReads } = useStore(root.store, (state) => ({
    folder: pickedFolder(state),
    model: state.sessionModel,
    approval: state.sessionApproval,
    autoApproveReads: state.settings?.autoApproveReads === true,
  }));
  const notice = unservedModelNotice(model);

  function choosePermission(value: string) {
    if (value === "ask" || value === "verified-reads") {
      void root.choosePolicy(value === "verified-reads").then(() => root.chooseApproval("default"));
    } else void root.chooseApproval(value);
  }

  return (
    <>
      <div className={styles.pickers}>
        <Picker
          icon={<ShieldCheck size={14} />}
          label="Permissions policy"
          title={permissionHint(approval)}
          value={permissionPolicy(approval, autoApproveReads)}
          choices={permissionChoices(folder, approval)}
          onChoose={choosePermission}
        />
        <span className={styles.gap} />
        {model && (
          <ModelEffortMenu
            view={model}
            onChooseModel={(id) => void root.chooseModel(id)}
            onChooseEffort={(id) => void root.chooseEffort(id)}
          />
        )}
      </div>
      {notice && <p className={styles.error}>{notice}</p>}
    </>
  );
}
