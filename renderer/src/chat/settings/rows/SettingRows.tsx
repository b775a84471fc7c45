/** The pieces of which every page of the settings is made: sections, and rows with their label, help and control. */
import type { ReactNode } from "react";
import { LoaderCircle, RotateCcw } from "../../../../shared/controls/icons.ts";
import type { FieldOf } from "../model/settingsForm.ts";
import {
  type SettingsRowId,
  type SettingsSectionId,
  settingsPageLabels,
  settingsSections,
} from "../model/settingsSearch.ts";
import { type RowMark, useSetting, useSettingsPanel, useShownSettings } from "./panelContext.ts";
import styles from "./SettingRows.module.css";
import { Tooltip } from "./Tooltip.tsx";

/** A section of a page; nothing while another page is shown or the search finds nothing in it. */
export function SettingsSection({
  id,
  part,
  subtitle,
  status,
  hasCard = true,
  children,
}: {
  id: SettingsSectionId;
  /** The heading of a further part of the section, which is found with it. */
  part?: string;
  subtitle: string;
  /** How it is doing, beside the heading. */
  status?: ReactNode;
  /** False for what isn't made of rows. */
  hasCard?: boolean;
  children: ReactNode;
}) {
  const { sections, searching } = useShownSettings();
  if (!sections.has(id)) return null;
  const { page, title: sectionTitle } = settingsSections[id];
  const title: string = part ?? sectionTitle;
  const pageLabel = settingsPageLabels[page];
  // The page's own heading says it already.
  const isPageTitle = !searching && title === pageLabel;
  return (
    <section className={styles.section} aria-label={title}>
      {searching && !part && <p className={styles.category}>{pageLabel}</p>}
      <div className={styles.heading}>
        {!isPageTitle && <h2>{title}</h2>}
        {status}
      </div>
      <p className={styles.subtitle}>{subtitle}</p>
      <div className={hasCard ? styles.card : undefined}>{children}</div>
    </section>
  );
}

interface RowProps {
  /** Left out, the row is there whatever is searched for. */
  row?: SettingsRowId;
  label?: ReactNode;
  htmlFor?: string;
  help?: ReactNode;
  mark?: RowMark;
  /** Wide controls stand below their label. */
  stacked?: boolean;
  /** Why it isn't in force, such as "Voice is off". */
  inactive?: string;
  children: ReactNode;
}

export function SettingRow({
  row,
  label,
  htmlFor,
  help,
  mark,
  stacked = false,
  inactive,
  children,
}: RowProps) {
  const { rows } = useShownSettings();
  if (row && !rows.has(row)) return null;
  return (
    <div className={styles.row} data-stacked={stacked} {...inactiveRow(inactive)}>
      <ResetMark mark={mark} inactive={inactive} />
      <div className={styles.about}>
        {label && (
          <label htmlFor={htmlFor}>
            {label}
            <SavingMark mark={mark} />
          </label>
        )}
        {help && <p id={htmlFor && `${htmlFor}-help`}>{help}</p>}
      </div>
      <div className={styles.control}>{children}</div>
    </div>
  );
}

export function CheckboxSetting({
  field,
  inverted = false,
  disabled = false,
  inactive,
  children,
}: {
  field: FieldOf<boolean> & SettingsRowId;
  /** The box is ticked while the setting is off. */
  inverted?: boolean;
  disabled?: boolean;
  inactive?: string;
  children: ReactNode;
}) {
  const panel = useSettingsPanel();
  const { value, mark } = useSetting(field);
  if (!useShownSettings().rows.has(field)) return null;
  return (
    <div className={styles.row} {...inactiveRow(inactive)}>
      <ResetMark mark={mark} inactive={inactive} />
      <label className={styles.checkbox}>
        <input
          type="checkbox"
          disabled={disabled || inactive !== undefined}
          checked={value !== inverted}
          onChange={({ target }) => panel.setNow(field, target.checked !== inverted)}
        />
        <span>{children}</span>
        <SavingMark mark={mark} />
      </label>
    </div>
  );
}

export interface SelectSettingProps {
  field: FieldOf<string> & SettingsRowId;
  label: string;
  help: ReactNode;
  choices: readonly (readonly [value: string, label: string])[];
  /** Says what a stored value is that isn't among the choices. */
  labelOf?: (value: string) => string;
  onChoose?: (value: string) => void;
  stacked?: boolean;
  marked?: boolean;
  inactive?: string;
}

export function SelectSetting({
  field,
  label,
  help,
  choices,
  labelOf = (value) => value,
  onChoose,
  stacked,
  marked = true,
  inactive,
}: SelectSettingProps) {
  const panel = useSettingsPanel();
  const { value, mark } = useSetting(field);
  const isKnown = choices.some(([known]) => known === value);
  const shown = isKnown ? choices : [...choices, [value, labelOf(value)] as const];
  const id = `setting-${field}`;
  return (
    <SettingRow
      row={field}
      label={label}
      htmlFor={id}
      help={help}
      stacked={stacked}
      inactive={inactive}
      {...(marked && { mark })}
    >
      <select
        id={id}
        disabled={inactive !== undefined}
        className={styles.field}
        value={value}
        aria-describedby={`${id}-help`}
        onChange={({ target }) => (onChoose ?? ((chosen) => panel.setNow(field, chosen)))(target.value)}
      >
        {shown.map(([choice, text]) => (
          <option key={choice} value={choice}>
            {text}
          </option>
        ))}
      </select>
    </SettingRow>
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

/** Read out as what it looks like. */
function inactiveRow(reason: string | undefined) {
  return reason === undefined ? {} : { "data-inactive": true, role: "group", "aria-disabled": true };
}

/** A bar at the edge of a row that isn't as it came, and the way back. */
function ResetMark({ mark, inactive }: { mark: RowMark | undefined; inactive?: string }) {
  if (!mark?.modified) {
    return inactive === undefined ? null : (
      <i className={styles.edge} data-inactive="true" title={`Inactive — ${inactive}`} aria-hidden />
    );
  }
  return (
    <>
      <i className={styles.edge} aria-hidden />
      <Tooltip label="Reset to default" delay={350} side="right" className={styles.reset}>
        <button type="button" aria-label="Reset to default" onClick={mark.onReset}>
          <RotateCcw size={11} />
        </button>
      </Tooltip>
    </>
  );
}
