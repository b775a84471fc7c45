/*
 * Shows the shortcut bound to one tool and lets the user record another. The id derived from the
 * tool finds its failure and its refusal in the store, the chord comes from the model, and a
 * recorded chord goes back through `bind`, without waiting for the result.
 */
import { useEffect, useMemo } from "react";
import { shortcutBindingId } from "../../../../../common/shortcuts/shortcutBindings.ts";
import {
  customShortcutModel,
  registrationFailureText,
} from "../../../../shared/shortcuts/customShortcuts.ts";
import { ShortcutRecorder } from "../../../../shared/shortcuts/ShortcutRecorder.tsx";
import { usePageApi } from "../../../../shared/state/pageApi.ts";
import { useStore } from "../../../../shared/state/store.ts";
import styles from "./Details.module.css";

/** The keys that start a task with a tool in mind. */
export function ToolShortcutField({ tool }: { tool: string }) {
  const api = usePageApi();
  // One model per `api`: a new one at each render would make the effect below start following
  // again every time.
  const custom = useMemo(() => customShortcutModel(api), [api]);
  // What `follow` returns is handed to React as the cleanup.
  useEffect(() => custom.follow(), [custom]);
  const target = { kind: "tool", tool } as const;
  const id = shortcutBindingId(target);
  const { chord, failure, refusal } = useStore(custom.store, ({ hotkeyFailureMap, refusals }) => ({
    chord: custom.forTool(tool),
    failure: hotkeyFailureMap[id],
    refusal: refusals[id],
  }));
  return (
    <>
      <ShortcutRecorder
        id="tool-shortcut"
        label={`Shortcut for ${tool}`}
        platform={api.platform}
        value={chord}
        failure={refusal || registrationFailureText(failure, chord, api.platform)}
        onCommit={(next) => void custom.bind(target, next)}
      />
      <p className={styles.muted}>
        Press it from anywhere to open the capture overlay and start a task with this tool in mind. It appears
        under Settings → Shortcuts.
      </p>
    </>
  );
}
