/*
 * Draws the pinned triggers as buttons, followed by one that starts a new trigger. A click pulls
 * the trigger and a right click opens it for editing, both through `root`, whose store also
 * supplies the list. The bar shows only while no session is continued and the setting does not
 * hide it.
 */
import { IconButton } from "../../../shared/controls/controls.tsx";
import { Plus, Zap } from "../../../shared/controls/icons.ts";
import { useStore } from "../../../shared/state/store.ts";
import type { ChatRoot } from "../state/chatRoot.ts";
import { continuedSession } from "../state/chatState.ts";
import styles from "./TriggerBar.module.css";

/** The triggers that the user keeps at hand, where a new chat begins. */
export function TriggerBar({ root }: { root: ChatRoot }) {
  const { triggers, triggerBarHidden, triggerBarVisible } = useStore(root.store, (state) => ({
    triggers: state.triggers,
    triggerBarHidden: state.settings?.triggerBarHidden === true,
    triggerBarVisible: continuedSession(state) === null,
  }));
  // A hidden bar stays in the document, so `inert` is needed to keep its buttons from focus and
  // clicks.
  const hidden = triggerBarHidden || !triggerBarVisible;
  return (
    <div className={styles.bar} data-hidden={hidden} inert={hidden} role="toolbar" aria-label="Triggers">
      {triggers
        .filter(({ pinned }) => pinned)
        .map((trigger) => (
          <button
            key={trigger.id}
            type="button"
            className={styles.chip}
            title={[trigger.name, trigger.hotkey].filter(Boolean).join(" · ")}
            onClick={() => root.pullTrigger(trigger.id)}
            onContextMenu={(event) => {
              // Keeps the browser's own context menu from opening over the editor.
              event.preventDefault();
              root.editTrigger(trigger);
            }}
          >
            {trigger.icon ? <span aria-hidden>{trigger.icon}</span> : <Zap size={13} />}
            <span className={styles.name}>{trigger.name}</span>
          </button>
        ))}
      <IconButton className={styles.add} label="New trigger" onClick={() => root.editTrigger({})}>
        <Plus size={14} />
      </IconButton>
    </div>
  );
}
