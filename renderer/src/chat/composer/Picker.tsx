import type { ReactNode } from "react";
import { ChevronDown } from "../../../shared/controls/icons.ts";
import styles from "./Composer.module.css";
import type { Choice } from "./pickerChoices.ts";

export function Picker({
  icon,
  label,
  title,
  value,
  choices,
  onChoose,
}: {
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
          <option key={choice.value} value={choice.value} disabled={choice.disabled} title={choice.hint}>
            {choice.label}
          </option>
        ))}
      </select>
      <ChevronDown size={13} />
    </label>
  );
}
