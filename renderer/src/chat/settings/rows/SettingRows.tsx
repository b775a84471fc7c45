/** The pieces of which every page of the settings is made: sections, and rows with their label, help and control. */
import type { ReactNode } from "react";
import { LoaderCircle, RotateCcw } from "../../../../shared/controls/icons.ts";
import type { settingLabels } from "../model/settingLabels.tsx";
import type { FieldOf } from "../model/settingsForm.ts";
import { settingsPageLabels } from "../model/settingsNav.ts";
import type { RowMark } from "../model/settingsPanelState.ts";
import {
  rowLabels,
  type SettingsRowId,
  type SettingsSectionId,
  settingsSearchIndex,
} from "../model/settingsSearch.ts";
import { type InactiveReason, useSetting, useSettingsInView, useSettingsPanel } from "./panelContext.ts";
import styles from "./SettingRows.module.css";
import { Tooltip } from "./Tooltip.tsx";

/** A section of a page; nothing while another page is shown or the search finds nothing in it. */
export function SettingsSection({
  id,
  part,
  subtitle,
  status,
  bare = false,
  children,
}: {
  id: SettingsSectionId;
  /** The heading of a further part of the section, which is found with it. */
  part?: string;
  subtitle: string;
  /** How it is doing, beside the heading. */
  status?: ReactNode;
  /** Without a card, for what isn't made of rows. */
  bare?: boolean;
  children: ReactNode;
}) {
  const { shown, searching } = useSettingsInView();
  if (!shown(id)) return null;
  const { page, title: sectionTitle } = settingsSearchIndex[id];
  const showCategory = searching && !part;
  const title: string = part ?? sectionTitle;
  const pageLabel = settingsPageLabels[page];
  // The page's own heading says it already.
  const isPageTitle = !searching && title === pageLabel;
  return (
    <section className={styles.section} aria-label={title}>
      {showCategory && <p className={styles.category}>{pageLabel}</p>}
      <div className={styles.heading}>
        {!isPageTitle && <h2>{title}</h2>}
        {status}
      </div>
      <p className={styles.subtitle}>{subtitle}</p>
      <div className={bare ? undefined : styles.card}>{children}</div>
    </section>
  );
}

export interface SettingRowProps {
  /** Left out, the row is there whatever is searched for. */
  row?: SettingsRowId;
  /** In place of the row's own. */
  label?: ReactNode;
  htmlFor?: string;
  help?: ReactNode;
  mark?: RowMark;
  inactive?: InactiveReason;
  /** None of its controls can be used while the row is inactive. */
  children: ReactNode;
}

/** The label and its help on one side, the control on the other. */
export function SettingRow(props: SettingRowProps) {
  return <LabeledRow {...props} isStacked={false} />;
}

/** For a wide control, which stands below its label and help. */
export function SettingField(props: SettingRowProps) {
  return <LabeledRow {...props} isStacked={true} />;
}

function LabeledRow({
  row,
  label = row && rowLabels[row],
  htmlFor,
  help,
  mark,
  inactive,
  isStacked,
  children,
}: SettingRowProps & { isStacked: boolean }) {
  const shown = useSettingsInView();
  if (row && !shown.row(row)) return null;
  return (
    <RowFrame mark={mark} inactive={inactive} isStacked={isStacked}>
      <div className={styles.about}>
        {label && (
          <RowLabel htmlFor={htmlFor} mark={mark}>
            {label}
          </RowLabel>
        )}
        {help && <p id={htmlFor && `${htmlFor}-help`}>{help}</p>}
      </div>
      <fieldset role="presentation" className={styles.control} disabled={inactive !== undefined}>
        {children}
      </fieldset>
    </RowFrame>
  );
}

export interface CheckboxRowProps {
  row: SettingsRowId;
  checked: boolean;
  disabled?: boolean;
  mark?: RowMark;
  inactive?: InactiveReason;
  onChange(checked: boolean): void;
  /** What stands behind its label. */
  children?: ReactNode;
}

export function CheckboxRow({
  row,
  checked,
  disabled = false,
  mark,
  inactive,
  onChange,
  children,
}: CheckboxRowProps) {
  const shown = useSettingsInView();
  if (!shown.row(row)) return null;
  return (
    <RowFrame mark={mark} inactive={inactive}>
      <label className={styles.checkbox}>
        <input
          type="checkbox"
          disabled={disabled || inactive !== undefined}
          checked={checked}
          onChange={({ target }) => onChange(target.checked)}
        />
        <span>
          {rowLabels[row]}
          {children}
        </span>
        <SavingMark mark={mark} />
      </label>
    </RowFrame>
  );
}

export interface CheckboxSettingProps {
  field: FieldOf<boolean> & SettingsRowId & keyof typeof settingLabels;
  /** The box is ticked while the setting is off. */
  inverted?: boolean;
  disabled?: boolean;
  children?: ReactNode;
}

export function CheckboxSetting({ field, inverted = false, ...row }: CheckboxSettingProps) {
  const panel = useSettingsPanel();
  const { value, ...state } = useSetting(field);
  return (
    <CheckboxRow
      row={field}
      checked={value !== inverted}
      onChange={(checked) => panel.onSetNow(field, checked !== inverted)}
      {...state}
      {...row}
    />
  );
}

export interface SelectSettingProps {
  field: FieldOf<string> & SettingsRowId;
  help: ReactNode;
  choices: readonly (readonly [value: string, label: string])[];
  /** Says what a stored value is that isn't among the choices. */
  labelOf?: (value: string) => string;
  onChoose?: (value: string) => void;
  isStacked?: boolean;
  isMarked?: boolean;
}

export function SelectSetting({
  field,
  help,
  choices,
  labelOf = (value) => value,
  onChoose,
  isStacked = false,
  isMarked = true,
}: SelectSettingProps) {
  const panel = useSettingsPanel();
  const { value, mark, inactive } = useSetting(field);
  // What isn't among the choices can stay, but not be chosen.
  const isKnown = choices.some(([known]) => known === value);
  const shown = isKnown ? choices : [...choices, [value, labelOf(value)] as const];
  const id = `setting-${field}`;
  return (
    <LabeledRow
      row={field}
      htmlFor={id}
      help={help}
      inactive={inactive}
      isStacked={isStacked}
      {...(isMarked && { mark })}
    >
      <select
        id={id}
        className={styles.field}
        value={value}
        aria-describedby={`${id}-help`}
        onChange={({ target }) => (onChoose ?? ((chosen) => panel.onSetNow(field, chosen)))(target.value)}
      >
        {shown.map(([choice, text]) => (
          <option key={choice} value={choice} disabled={!isKnown && choice === value}>
            {text}
          </option>
        ))}
      </select>
    </LabeledRow>
  );
}

/** What all rows show: whether their setting was changed, and whether it is in force. */
function RowFrame({
  mark,
  inactive,
  isStacked,
  children,
}: Pick<SettingRowProps, "mark" | "inactive" | "children"> & { isStacked?: boolean }) {
  const tone = rowEdgeTone(mark?.modified === true, inactive);
  // Read out as what it looks like.
  const state = inactive === undefined ? {} : { "data-inactive": true, role: "group", "aria-disabled": true };
  return (
    <div className={styles.row} data-stacked={isStacked} {...state}>
      {tone === "modified" && <ResetMark mark={mark} />}
      {tone === "inactive" && <RowEdge tone={tone} title={`Inactive — ${inactive}`} />}
      {children}
      {inactive === "Set by your organisation" && <p className={styles.held}>{inactive}</p>}
    </div>
  );
}

function RowLabel({ htmlFor, mark, children }: Pick<SettingRowProps, "htmlFor" | "mark" | "children">) {
  return (
    <label htmlFor={htmlFor}>
      {children}
      <SavingMark mark={mark} />
    </label>
  );
}

function SavingMark({ mark }: { mark: RowMark | undefined }) {
  if (!mark) return null;
  return (
    <span className={styles.saving}>
      {mark.saving && <LoaderCircle size={13} role="img" aria-label="Saving" />}
    </span>
  );
}

/** A row whose setting was changed and isn't in force is marked as changed. */
function rowEdgeTone(
  modified: boolean,
  inactive: InactiveReason | undefined,
): "modified" | "inactive" | "none" {
  if (modified) return "modified";
  return inactive === undefined ? "none" : "inactive";
}

function ResetMark({ mark }: { mark: RowMark | undefined }) {
  return (
    <>
      <RowEdge tone="modified" />
      <Tooltip label="Reset to default" delay={350} side="right" className={styles.reset}>
        <button type="button" aria-label="Reset to default" onClick={mark?.onReset}>
          <RotateCcw size={11} />
        </button>
      </Tooltip>
    </>
  );
}

function RowEdge({ tone, title }: { tone: "modified" | "inactive"; title?: string }) {
  return <i className={styles.edge} data-tone={tone} title={title} aria-hidden />;
}
