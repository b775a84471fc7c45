/** Which coding agents of this computer get large tasks, and with which models. */
import { useEffect, useMemo, useState } from "react";
import type { FrontierEffort } from "../../../../../common/settings/settings.ts";
import { Button } from "../../../../shared/controls/controls.tsx";
import { LoaderCircle, RefreshCw } from "../../../../shared/controls/icons.ts";
import { MenuItem, type MenuPoint, PopUpMenu } from "../../../../shared/controls/PopUpMenu.tsx";
import { usePageApi } from "../../../../shared/state/pageApi.ts";
import { useStore } from "../../../../shared/state/store.ts";
import {
  delegationHarnessRows,
  effectiveDelegationModel,
  type HarnessModel,
  type HarnessRow,
  isModel,
} from "../model/delegation.ts";
import { createDelegationPanel, type DelegationPanel } from "../model/delegationPanel.ts";
import { otherLabels, settingLabels } from "../model/settingLabels.tsx";
import { useHeldSetting, useSetting, useSettingsPanel } from "../rows/panelContext.ts";
import { SettingField, SettingsSection } from "../rows/SettingRows.tsx";
import styles from "./DelegationPage.module.css";

/**
 * Each entry holds the stored value, the title and the text of one radio, shown in this order.
 * Because of `as const` the values keep their literal types "fixed" and "smart"; without it they
 * would widen to plain strings and the setter could no longer be checked against the strategies it
 * takes.
 */
const strategies = [
  [
    "fixed",
    "Fixed model",
    "Every delegated task goes to the one model you pick. Predictable cost and behaviour, and you always know what ran — but a small task pays for a large model, and a large task is stuck with a small one.",
  ],
  [
    "smart",
    "Smart routing",
    "Record several models you're happy for Mivo to use, ready for per-task routing. That routing isn't built yet — see the note below for what happens meanwhile.",
  ],
] as const;

/**
 * Both rows get the same delegation panel, so a change of strategy, a tick and a new search for
 * agents all work on one store. The panel is rebuilt only when the api or the settings panel
 * changes; building it on each render would throw away what was detected and start it again.
 */
export function DelegationPage() {
  const api = usePageApi();
  const panel = useSettingsPanel();
  const delegation = useMemo(() => createDelegationPanel(api, panel), [api, panel]);
  // The arrow hands React whatever `start` returns, to run as cleanup on unmount or before another
  // panel starts. Braces around the body would drop it.
  useEffect(() => delegation.start(), [delegation]);
  return (
    <SettingsSection
      id="delegation"
      subtitle="Hand a large coding task to a coding agent already installed on this computer, using the subscription you already pay for. Mivo approves a launch contract and maps it to that agent's own permission settings — delegating never widens what a tool is allowed to do."
    >
      <StrategyRow delegation={delegation} />
      <ModelsRow delegation={delegation} />
    </SettingsSection>
  );
}

/**
 * Reads the strategy from the settings but writes it through the delegation panel, for the radios
 * and the reset alike. `onReset` stands after the spread of `mark` so that it wins over one that
 * `mark` may carry; a reset picks "fixed".
 */
function StrategyRow({ delegation }: { delegation: DelegationPanel }) {
  const { value, mark, inactive } = useSetting("delegationStrategy");
  return (
    <SettingField
      row="delegationStrategy"
      help="Fixed is predictable; Smart is where adaptive routing will land. Read both — they are not equivalent today."
      mark={{ ...mark, onReset: () => delegation.onSetDelegationStrategy("fixed") }}
      inactive={inactive}
    >
      <div className={styles.strategies} role="radiogroup" aria-label={settingLabels.delegationStrategy}>
        {strategies.map(([strategy, title, text]) => (
          <label key={strategy}>
            <input
              type="radio"
              name="delegation-strategy"
              checked={value === strategy}
              onChange={() => delegation.onSetDelegationStrategy(strategy)}
            />
            <b>{title}</b>
            <span>{text}</span>
          </label>
        ))}
      </div>
    </SettingField>
  );
}

/**
 * Merges the settings, the detected agents and the ticked models into one block per agent. The
 * tick boxes are the same under both strategies: this component only reports a tick, and what it
 * does to the other ticks is left to the delegation panel. In the footer an error comes before
 * anything else, then the result, and the searching text shows while there are no detections.
 */
function ModelsRow({ delegation }: { delegation: DelegationPanel }) {
  const isSmart = useSetting("delegationStrategy").value === "smart";
  const settings = useStore(useSettingsPanel().store, (state) => state.settings);
  const { detections, detectionError, isDetecting, selection } = useStore(delegation.store, (state) => state);
  // The settings may not be loaded yet, so the models fall back to an empty record and the rows
  // can still be built from the detections.
  const rows = delegationHarnessRows(settings?.frontierModels ?? {}, detections, detectionError, selection);
  // The "runs today" mark is worked out only where there is doubt: under Smart with two or more
  // ticks. With one tick `runs` stays undefined and no model is marked. With two, the one found is
  // compared by agent and model id together, so an equal id under another agent gets no mark.
  const runs = isSmart && selection.length > 1 ? effectiveDelegationModel(selection, detections) : undefined;
  // One installed agent is enough for the first text. Before the detections arrive no row need be
  // installed, which is why the footer shows `found` only once they are there.
  const found = rows.some(({ state }) => state === "installed")
    ? "Only agents installed on this computer can be picked."
    : "No coding agent CLI found on this computer, so there is nothing to delegate to yet.";
  return (
    <SettingField
      row="delegationModels"
      label={isSmart ? otherLabels.delegationModels : settingLabels.delegationModels}
      help={
        isSmart
          ? "Tick every model you're happy for Mivo to use. Untick them all to turn delegation off."
          : "Pick one. Choosing another replaces it — Fixed means exactly one model handles every delegated task. Untick it to turn delegation off."
      }
      inactive={useHeldSetting("frontier")}
    >
      {isSmart && (
        <p className={styles.note}>
          Per-task routing isn't built yet. Mivo saves everything you tick, but for now every delegated task
          runs on the first ticked model whose agent is installed — marked “runs today” below. Nothing is
          chosen per task, and cost doesn't vary run to run.
        </p>
      )}
      {rows.map((row) => (
        <DelegationHarnessRow
          key={row.key}
          row={row}
          runs={(id) => runs !== undefined && isModel(row.key, id)(runs)}
          efforts={settings?.frontierEfforts ?? []}
          delegation={delegation}
        />
      ))}
      <footer className={styles.footer}>
        <p role="status">
          {detectionError || (detections ? found : "Looking for coding agents on this computer…")}
        </p>
        <Button disabled={isDetecting} onClick={() => void delegation.onRefreshHarnesses()}>
          <RefreshCw size={13} className={isDetecting ? styles.turning : undefined} /> Check again
        </Button>
      </footer>
    </SettingField>
  );
}

interface HarnessRowProps {
  row: HarnessRow;
  /**
   * Takes the model id alone, since the caller has already bound the key of this row's agent.
   */
  runs(model: string): boolean;
  /**
   * Empty until the settings are loaded; the effort menu then has no choices.
   */
  efforts: readonly FrontierEffort[];
  delegation: DelegationPanel;
}

/**
 * Lists the models in each state of the agent, but lets them be ticked only when it is
 * "installed". Earlier picks thus stay visible while the agent is being checked, is missing or
 * could not be checked. "missing" and "unknown" have separate texts because a failed check doesn't
 * prove that the agent is absent. The effort picker needs both a tick and an installed agent.
 */
function DelegationHarnessRow({ row, runs, efforts, delegation }: HarnessRowProps) {
  // `key` goes along with the model id in each call to the panel, as the pair names the model.
  const { key, label, state, error, models } = row;
  return (
    <section className={styles.harness} aria-label={label}>
      <header>
        <b>{label}</b>
        <HarnessStateBadge {...row} />
      </header>
      {state === "missing" && (
        <p>
          Mivo didn’t find this CLI on this computer. Install it and press Check again — Mivo never installs a
          coding agent for you.
        </p>
      )}
      {state === "unknown" && (
        <p>
          {error || "Mivo couldn’t complete this check."} This isn’t the same as the CLI being absent — press
          Check again.
        </p>
      )}
      {models.map((model) => (
        <div key={model.id} className={styles.model}>
          <label>
            <input
              type="checkbox"
              checked={model.checked}
              disabled={state !== "installed"}
              onChange={({ target }) => delegation.onToggleDelegationModel(key, model.id, target.checked)}
            />
            {model.label}
          </label>
          {model.checked && state === "missing" && <small>picked earlier · unavailable now</small>}
          {runs(model.id) && <small className={styles.runs}>runs today</small>}
          {model.checked && state === "installed" && (
            <EffortPicker
              model={model}
              efforts={efforts}
              onChoose={(effort) => delegation.onSetDelegationEffort(key, model.id, effort)}
            />
          )}
        </div>
      ))}
    </section>
  );
}

function HarnessStateBadge({ state, version }: HarnessRow) {
  // Looked up by `state`, so a state added to the row type needs a text here too. The version
  // counts only for "installed"; a null or undefined one reads "version unknown".
  const texts = {
    pending: "Checking…",
    missing: "Not installed",
    unknown: "Couldn’t check",
    installed: `Installed · ${version ?? "version unknown"}`,
  };
  return (
    <span className={styles.badge} data-state={state}>
      {state === "pending" ? <LoaderCircle size={12} className={styles.turning} /> : <i />}
      {texts[state]}
    </span>
  );
}

/**
 * Typed by plain strings so that an effort without an entry can be looked up as well; the picker
 * then shows its raw value.
 */
const effortLabels: Readonly<Record<string, string>> = { low: "Low", medium: "Medium", high: "High" };

interface EffortPickerProps {
  model: HarnessModel;
  efforts: readonly FrontierEffort[];
  onChoose(effort: FrontierEffort): void;
}

/**
 * Keeps only the state of its menu. The chosen effort goes up through `onChoose` and comes back in
 * `model`, so the button shows the new word once the store has it.
 */
function EffortPicker({ model: { label, effort }, efforts, onChoose }: EffortPickerProps) {
  // Holds open or closed and the place in one value: null is closed, a point is open at that
  // point.
  const [menuAt, setMenuAt] = useState<MenuPoint | null>(null);
  const word = (effort: string) => effortLabels[effort] ?? effort;
  // Names the menu as it is; the button adds the present value, as in "Reasoning effort for X:
  // High", because several pickers can stand on the page with the same visible text.
  const about = `Reasoning effort for ${label}`;
  return (
    <>
      <Button
        aria-haspopup="menu"
        aria-expanded={menuAt !== null}
        aria-label={`${about}: ${word(effort)}`}
        onClick={({ currentTarget }) => {
          // The lower left corner of the button, in window coordinates, so the menu opens right
          // under it: left 40 and bottom 120 give the point 40, 120. It is measured at the click
          // only, so the point doesn't follow later scrolling.
          const { left: x, bottom: y } = currentTarget.getBoundingClientRect();
          setMenuAt({ x, y });
        }}
      >
        {word(effort)} effort
      </Button>
      {menuAt && (
        <PopUpMenu label={about} at={menuAt} onClose={() => setMenuAt(null)}>
          {efforts.map((choice) => (
            <MenuItem key={choice} checked={choice === effort} onChoose={() => onChoose(choice)}>
              {word(choice)}
            </MenuItem>
          ))}
        </PopUpMenu>
      )}
    </>
  );
}
