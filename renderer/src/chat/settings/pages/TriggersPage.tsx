/** The user's triggers: a list, and the bar in which they stand. */
import { useCallback, useEffect, useState } from "react";
import type { Trigger } from "../../../../../common/triggers/trigger.ts";
import { Button } from "../../../../shared/controls/controls.tsx";
import { Plus, Zap } from "../../../../shared/controls/icons.ts";
import { displayAccelerator } from "../../../../shared/shortcuts/chordDisplay.ts";
import { usePageApi } from "../../../../shared/state/pageApi.ts";
import { TriggerEditor } from "../../triggers/TriggerEditor.tsx";
import { triggerMetaLine } from "../../triggers/triggerEditing.ts";
import { useSettingsInView } from "../rows/panelContext.ts";
import rowStyles from "../rows/SettingRows.module.css";
import { CheckboxSetting, SettingsSection } from "../rows/SettingRows.tsx";
import styles from "./TriggersPage.module.css";

/**
 * Keeps the triggers from being requested or followed until the section is in view, since the
 * hooks doing so live in the inner component.
 */
export function TriggersPage() {
  return useSettingsInView().shown("triggers") && <Triggers />;
}

function Triggers() {
  const { platform } = usePageApi();
  const { triggers, error } = useTriggers();
  // Null means no editor, an empty object a new trigger, and a full one the trigger being edited.
  // It holds the object from the moment of the click, so a later update of the list doesn't swap
  // it under the editor.
  const [edited, setEdited] = useState<Partial<Trigger> | null>(null);
  // Keeps the same identity through every render, so the editor isn't given a new onClose each
  // time the list changes.
  const close = useCallback(() => setEdited(null), []);
  // A null list shows “Loading…”, an empty one the hint. A failed read gives an empty list
  // together with an error, so the loading line goes and the check for the error holds back the
  // hint, which would wrongly say there are none. The checkbox is inverted: ticked means the bar
  // isn't hidden.
  return (
    <SettingsSection
      id="triggers"
      subtitle="Saved session openers. A trigger packages a prompt, a working directory, standing context and what to capture at pull time behind one action — pinned ones sit above the composer."
    >
      <CheckboxSetting field="triggerBarHidden" inverted />
      {!triggers && <p className={rowStyles.row}>Loading…</p>}
      {triggers?.length === 0 && !error && (
        <p className={rowStyles.row}>
          No triggers yet. Make one for a session you start over and over — a stand-up write-up, a bug report,
          a review of whatever is on screen.
        </p>
      )}
      {triggers?.map((trigger) => (
        <div key={trigger.id} className={styles.trigger}>
          <i aria-hidden>{trigger.icon || <Zap size={14} />}</i>
          <div>
            <b>{trigger.name}</b>
            <span>{triggerMetaLine(trigger)}</span>
          </div>
          <span className={rowStyles.actions}>
            {trigger.hotkey && <kbd>{displayAccelerator(trigger.hotkey, platform)}</kbd>}
            {!trigger.pinned && <small>Not in the trigger bar</small>}
            <Button aria-label={`Edit ${trigger.name}`} onClick={() => setEdited(trigger)}>
              Edit
            </Button>
          </span>
        </div>
      ))}
      {error && (
        <p className={rowStyles.row} role="alert">
          {error}
        </p>
      )}
      <div className={rowStyles.row}>
        <Button onClick={() => setEdited({})}>
          <Plus size={14} /> New trigger
        </Button>
      </div>
      {edited && <TriggerEditor trigger={edited} onClose={close} />}
    </SettingsSection>
  );
}

/**
 * The state has the type of the hook's own result, so the two can't drift apart. A null list means
 * that nothing has arrived yet.
 */
function useTriggers(): { triggers: readonly Trigger[] | null; error: string } {
  const api = usePageApi();
  const [state, setState] = useState<ReturnType<typeof useTriggers>>({ triggers: null, error: "" });
  useEffect(() => {
    let isGone = false;
    // Takes both the first answer and later changes, which have the same shape. Any list that
    // arrives clears an earlier error.
    const show = ({ triggers }: { triggers: readonly Trigger[] }) => {
      if (!isGone) setState({ triggers, error: "" });
    };
    // Subscribes before asking for the list, so that a change made while the request is under way
    // isn't missed.
    const end = api.onTriggersChanged(show);
    api.listTriggers().then(show, () => {
      if (!isGone) setState({ triggers: [], error: "Couldn't read your triggers." });
    });
    // Both steps are needed: end() stops the change events, but a request already sent can only be
    // ignored, by way of the flag.
    return () => {
      isGone = true;
      end();
    };
  }, [api]);
  return state;
}
