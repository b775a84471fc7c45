/*
 * Draws a button captioned with the current choice and, once clicked, a pop-up menu of all the
 * choices. The caller owns the value: choosing only calls onChoose, and the caption follows when a
 * new value is passed in. The component itself keeps just the point where the menu opens.
 */
import { type ReactNode, useState } from "react";
import { ChevronDown } from "../../../shared/controls/icons.ts";
import { MenuItem, type MenuPoint, PopUpMenu } from "../../../shared/controls/PopUpMenu.tsx";
import styles from "./Composer.module.css";
import type { Choice } from "./pickerChoices.ts";

/** A button that shows what is chosen, and opens the other choices. */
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
  /**
   * Should equal the value of one of the choices; otherwise the caption is empty and no entry is
   * checked.
   */
  value: string;
  choices: readonly Choice[];
  onChoose: (value: string) => void;
}) {
  // Serves as the open flag as well: null means closed.
  const [menu, setMenu] = useState<MenuPoint | null>(null);
  const chosen = choices.find((choice) => choice.value === value)?.label ?? "";
  return (
    <>
      <button
        type="button"
        className={styles.picker}
        title={title}
        aria-label={`${label}: ${chosen}`}
        aria-haspopup="menu"
        aria-expanded={menu !== null}
        onClick={({ currentTarget }) => {
          // Measured at each click, since the button may have moved. A button whose top is at 500
          // opens its menu at y 494, and currentTarget is the button even when its icon was hit.
          const { left, top } = currentTarget.getBoundingClientRect();
          setMenu({ x: left, y: top - 6 });
        }}
      >
        {icon}
        <span>{chosen}</span>
        <ChevronDown size={13} />
      </button>
      {menu && (
        <PopUpMenu label={label} at={menu} onClose={() => setMenu(null)}>
          {choices.map((choice) => (
            <MenuItem
              key={choice.value}
              checked={choice.value === value}
              disabled={choice.disabled}
              title={choice.hint}
              onChoose={() => onChoose(choice.value)}
            >
              {choice.label}
            </MenuItem>
          ))}
        </PopUpMenu>
      )}
    </>
  );
}
