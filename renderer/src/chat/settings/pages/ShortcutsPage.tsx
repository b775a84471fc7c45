/** The keys that reach the program from everywhere. */
import { useEffect, useMemo, useState } from "react";
import type { HotkeyFailure } from "../../../../../common/settings/settingsSnapshot.ts";
import {
  modeHotkeys,
  type ShortcutTarget,
  shortcutBindingId,
} from "../../../../../common/shortcuts/shortcutBindings.ts";
import { Button, IconButton } from "../../../../shared/controls/controls.tsx";
import { X } from "../../../../shared/controls/icons.ts";
import { displayAccelerator } from "../../../../shared/shortcuts/chordDisplay.ts";
import {
  type CustomShortcuts,
  customShortcutModel,
  registrationFailureText,
} from "../../../../shared/shortcuts/customShortcuts.ts";
import { ShortcutRecorder } from "../../../../shared/shortcuts/ShortcutRecorder.tsx";
import { usePageApi } from "../../../../shared/state/pageApi.ts";
import { useStore } from "../../../../shared/state/store.ts";
import { settingLabels } from "../model/settingLabels.tsx";
import { useSetting, useSettingsInView, useSettingsPanel } from "../rows/panelContext.ts";
import rowStyles from "../rows/SettingRows.module.css";
import { SettingRow, SettingsSection } from "../rows/SettingRows.tsx";
import styles from "./ShortcutsPage.module.css";

/**
 * Each entry is the setting's field, the accelerator shown while that field is empty, and the
 * help. Nothing here registers the accelerator: it serves as placeholder text, so editing it
 * changes no shortcut. “as const” keeps the field names literal, which ChordRowProps relies on for
 * its type and settingLabels for its lookup.
 */
const captureHotkeyRows = [
  ["hotkey", "Alt+Shift+D", "Screenshot of the whole screen — the main capture."],
  ["hotkeyWindow", "Alt+Shift+W", "Screenshot of just the active app window (plus its app context)."],
  [
    "hotkeyContext",
    "Alt+Shift+C",
    "No screenshot — sends just your prompt plus the active app and window title.",
  ],
  [
    "hotkeyText",
    "Alt+Shift+T",
    "Just a prompt — no screenshot and no app context. The most private invocation.",
  ],
] as const;

/**
 * The check stands in a component of its own because hooks can't be called conditionally.
 * Shortcuts mounts only while the section is in view, so its model, its subscription and the
 * request for the tools start then and end when it leaves.
 */
export function ShortcutsPage({ onOpenTool }: { onOpenTool(name: string): void }) {
  return useSettingsInView().shown("shortcut") && <Shortcuts onOpenTool={onOpenTool} />;
}

function Shortcuts({ onOpenTool }: { onOpenTool(name: string): void }) {
  const api = usePageApi();
  // One model is kept for as long as the api stays the same, and it is handed down to the custom
  // rows, so they all read and change the same store.
  const custom = useMemo(() => customShortcutModel(api), [api]);
  // What follow() returns becomes the cleanup of the effect, so the following ends on unmount or
  // when the model is replaced.
  useEffect(() => custom.follow(), [custom]);
  // One map serves two kinds of keys: the fixed rows look up their failure by field name, the
  // custom rows by binding id.
  const hotkeyFailureMap = useStore(custom.store, (state) => state.hotkeyFailureMap);
  // All three sections have the id “shortcut”, so a search shows or hides them together. The
  // “part” gives the later ones their own heading and leaves out the repeated page label. The rows
  // of modeHotkeys are spread whole, so each has to carry the field, label, accelerator and help
  // that ChordRow asks for.
  return (
    <>
      <SettingsSection
        id="shortcut"
        subtitle="Press-anywhere shortcuts for the four ways to call Mivo. Click a field and press the keys, or switch to Type for a chord you can't press here."
      >
        {captureHotkeyRows.map(([field, accelerator, help]) => (
          <ChordRow
            key={field}
            {...{ field, accelerator, help }}
            label={settingLabels[field]}
            failure={hotkeyFailureMap[field]}
          />
        ))}
      </SettingsSection>
      <SettingsSection
        id="shortcut"
        part="Built-in actions"
        subtitle="Other things a keypress can do from anywhere."
      >
        {modeHotkeys.map((row) => (
          <ChordRow key={row.id} {...row} failure={hotkeyFailureMap[row.field]} />
        ))}
      </SettingsSection>
      <CustomShortcutsSection custom={custom} onOpenTool={onOpenTool} />
    </>
  );
}

interface ChordRowProps {
  /**
   * Derived from the two tables, so a row added to either is accepted here without a change to
   * this type.
   */
  field: (typeof captureHotkeyRows)[number][0] | (typeof modeHotkeys)[number]["field"];
  label: string;
  /** Shown while the field is empty. */
  accelerator: string;
  help: string;
  failure: HotkeyFailure | undefined;
}

/**
 * A finished chord is stored at once through onSetNow. The label goes to the recorder only; the
 * visible one is looked up by SettingRow from the field, as no label is passed to it.
 */
function ChordRow({ field, label, accelerator, help, failure }: ChordRowProps) {
  const { platform } = usePageApi();
  const panel = useSettingsPanel();
  const { value, ...state } = useSetting(field);
  // Ties the row's label to the recorder. SettingRow also builds the id of the help from it:
  // “setting-hotkey” gives “setting-hotkey-help”.
  const id = `setting-${field}`;
  return (
    <SettingRow row={field} htmlFor={id} help={help} {...state}>
      <ShortcutRecorder
        id={id}
        label={label}
        platform={platform}
        value={value}
        placeholder={displayAccelerator(accelerator, platform)}
        failure={registrationFailureText(failure, value, platform)}
        onCommit={(chord) => panel.onSetNow(field, chord)}
      />
    </SettingRow>
  );
}

/** Something that a key can be given to. */
interface Candidate {
  target: ShortcutTarget;
  label: string;
}

/**
 * Lists the saved bindings and, below them, either a picker or one row that has been picked but
 * has no chord yet. That row exists only in this component until a chord is accepted; from then on
 * it comes from the store's list like the others.
 */
function CustomShortcutsSection({
  custom,
  onOpenTool,
}: {
  custom: CustomShortcuts;
  onOpenTool(name: string): void;
}) {
  const { shortcuts, triggers } = useStore(custom.store, (state) => state);
  const tools = useToolNames();
  // Null shows the picker. A candidate replaces it with an unbound row, so at most one new binding
  // is open at a time.
  const [added, setAdded] = useState<Candidate | null>(null);
  // A trigger falls back to its id when it isn't in the list or its name is empty; that is why
  // this uses || and not ??.
  const labelOf = (target: ShortcutTarget) =>
    target.kind === "tool" ? target.tool : triggers.find(({ id }) => id === target.id)?.name || target.id;
  // Until the shortcuts are loaded this is an empty set, which new Set(undefined) gives without
  // throwing. The ids in it are compared with shortcutBindingId, so both must have the same form.
  const bound = new Set(shortcuts?.map(({ id }) => id));
  // Tools come first, then triggers, without those already bound. The option's value is its index
  // in this list: with tools a and b, b bound, and a trigger t, the list is a, t, and choosing “1”
  // picks t. Filtering has to come before numbering, since the picker looks the index up in this
  // same filtered list. An index that finds nothing becomes null and leaves the picker open.
  const candidates: Candidate[] = [
    ...tools.map((tool): ShortcutTarget => ({ kind: "tool", tool })),
    ...triggers.map(({ id }): ShortcutTarget => ({ kind: "trigger", id })),
  ]
    .filter((target) => !bound.has(shortcutBindingId(target)))
    .map((target) => ({ target, label: labelOf(target) }));
  const row = { custom, onOpenTool };

  return (
    <SettingsSection
      id="shortcut"
      part="Custom shortcuts"
      subtitle="Bind a chord to a tool or a trigger. A tool binding opens the capture overlay so you can say what to use it for — the tool is named to Mivo, never called behind its own approval prompt."
    >
      {!shortcuts && <p className={rowStyles.row}>Loading…</p>}
      {shortcuts?.length === 0 && !added && <p className={rowStyles.row}>Nothing bound yet.</p>}
      {shortcuts?.map(({ id, hotkey, target }) => (
        <BindingRow key={id} {...row} target={target} label={labelOf(target)} chord={hotkey} />
      ))}
      {added ? (
        <BindingRow {...row} {...added} chord="" onBound={() => setAdded(null)} />
      ) : (
        <div className={rowStyles.row}>
          <select
            className={rowStyles.field}
            aria-label="What a new shortcut should run"
            value=""
            onChange={({ target }) => setAdded(candidates[Number(target.value)] ?? null)}
          >
            <option value="" disabled>
              {candidates.length > 0
                ? "Add custom shortcut — choose a tool or trigger…"
                : "Everything is already bound"}
            </option>
            {candidates.map(({ target, label }, index) => (
              <option key={shortcutBindingId(target)} value={index}>
                {target.kind === "tool" ? "Tool" : "Trigger"}: {label}
              </option>
            ))}
          </select>
        </div>
      )}
    </SettingsSection>
  );
}

/**
 * Serves saved bindings and the newly picked one alike; the new one differs by its empty chord and
 * by passing onBound. No “row” is given to SettingRow, so a search doesn't hide single bindings,
 * and the label has to be passed in.
 */
function BindingRow({
  custom,
  target,
  label,
  chord,
  onOpenTool,
  onBound = () => {},
}: Candidate & {
  custom: CustomShortcuts;
  chord: string;
  onOpenTool(name: string): void;
  /**
   * Runs after each bind made through the recorder that wasn't refused. Saved rows leave it out
   * and get a function that does nothing.
   */
  onBound?: () => void;
}) {
  const { platform } = usePageApi();
  // The key under which this target's failure and refusal are found in the store.
  const id = shortcutBindingId(target);
  const { failure, refusal } = useStore(custom.store, (state) => ({
    failure: state.hotkeyFailureMap[id],
    refusal: state.refusals[id],
  }));
  // The store is read again after the wait because the “refusal” of this render was taken before
  // the bind and would be out of date. This relies on custom.bind having recorded a refusal by the
  // time its promise resolves.
  async function bind(next: string) {
    await custom.bind(target, next);
    // A new row that was refused stays, and says why.
    if (!custom.store.get().refusals[id]) onBound();
  }
  // A refusal is shown in preference to a registration failure. The remove button binds an empty
  // chord directly, without onBound, which loses nothing: the button appears only where there is a
  // chord, and a new row has none.
  return (
    <SettingRow
      label={label}
      htmlFor={`custom-${id}`}
      help={
        target.kind === "tool"
          ? "Opens the capture overlay, then starts a turn told to reach for this tool."
          : "A saved trigger. Its chord lives on the trigger, so the Triggers page edits this same one."
      }
    >
      <div className={styles.binding}>
        <ShortcutRecorder
          id={`custom-${id}`}
          label={label}
          platform={platform}
          value={chord}
          failure={refusal || registrationFailureText(failure, chord, platform)}
          onCommit={(next) => void bind(next)}
        />
        {target.kind === "tool" && <Button onClick={() => onOpenTool(target.tool)}>Open tool</Button>}
        {chord && (
          <IconButton label={`Remove the shortcut for ${label}`} onClick={() => void custom.bind(target, "")}>
            <X size={14} />
          </IconButton>
        )}
      </div>
    </SettingRow>
  );
}

/**
 * Starts empty and stays so if the request fails; the picker then offers triggers alone.
 */
function useToolNames(): string[] {
  const api = usePageApi();
  const [names, setNames] = useState<string[]>([]);
  useEffect(() => {
    // Keeps a late answer from an earlier api from overwriting the names fetched from the current
    // one, and ignores an answer that comes after unmount.
    let isGone = false;
    api.listTools().then(
      (tools) => {
        if (!isGone) setNames(tools.map(({ name }) => name));
      },
      () => {},
    );
    return () => {
      isGone = true;
    };
  }, [api]);
  return names;
}
