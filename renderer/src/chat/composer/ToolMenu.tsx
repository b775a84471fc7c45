/*
 * Draws the list of triggers and tools that the composer offers while a word is typed. The caller
 * holds the state: moving the pointer reports an index, pressing an entry reports that entry, and
 * pressing elsewhere asks to close. The list and its options carry ids derived from toolMenuId, by
 * which other elements can refer to them.
 */
import { Fragment, useEffect, useRef } from "react";
import styles from "./Composer.module.css";
import type { ToolMenuItem } from "./toolMenu.ts";

/**
 * A fixed id, so only one such menu may be in the document at a time.
 */
export const toolMenuId = "tool-menu";
/**
 * The third entry, index 2, gets "tool-menu-2".
 */
export const toolOptionId = (index: number) => `${toolMenuId}-${index}`;

export interface ToolMenuProps {
  /**
   * Must come grouped by kind, as toolMenuItems gives them: a heading is drawn wherever the kind
   * differs from the entry before, and mixed kinds would repeat it. The first entry has none
   * before it and so gets a heading.
   */
  entries: readonly ToolMenuItem[];
  /**
   * An index into entries; -1 marks none of them as selected.
   */
  chosen: number;
  /**
   * Governs only the notice at the top; entries that are passed in are drawn either way.
   */
  toolsEnabled: boolean;
  onPoint: (index: number) => void;
  onPick: (entry: ToolMenuItem) => void;
  onClose: () => void;
}

export function ToolMenu({ entries, chosen, toolsEnabled, onPoint, onPick, onClose }: ToolMenuProps) {
  const box = useRef<HTMLDivElement>(null);
  // Listens on the document because a press outside does not reach the box. The cleanup takes the
  // listener off when the menu goes or onClose changes.
  useEffect(() => {
    const onPress = ({ target }: MouseEvent) => {
      // A press on an entry lies inside the box, so it picks without also closing from here.
      if (!box.current?.contains(target as Node)) onClose();
    };
    document.addEventListener("mousedown", onPress);
    return () => document.removeEventListener("mousedown", onPress);
  }, [onClose]);
  return (
    <div
      ref={box}
      id={toolMenuId}
      className={styles.menu}
      role="listbox"
      aria-label="Commands, triggers, and tools"
    >
      {!toolsEnabled && (
        <p>
          Tools are off, so there are none to insert — Mivo will answer in words alone. Turn them back on in
          Settings → Account.
        </p>
      )}
      {entries.map((entry, index) => (
        <Fragment key={entry.kind === "tool" ? entry.tool.name : entry.trigger.id}>
          {entry.kind !== entries[index - 1]?.kind && (
            <small role="presentation">{entry.kind === "tool" ? "Tools" : "Triggers"}</small>
          )}
          <div
            id={toolOptionId(index)}
            role="option"
            tabIndex={-1}
            aria-selected={index === chosen}
            // A list that moves under a resting pointer chooses nothing.
            onMouseMove={() => onPoint(index)}
            onMouseDown={(event) => {
              // The text box keeps the keyboard.
              event.preventDefault();
              // Picks on the press and does not wait for the click that follows.
              onPick(entry);
            }}
          >
            <Entry entry={entry} />
          </div>
        </Fragment>
      ))}
    </div>
  );
}

function Entry({ entry }: { entry: ToolMenuItem }) {
  if (entry.kind === "trigger") {
    const { icon, name } = entry.trigger;
    return (
      <>
        <strong>{[icon, name].filter(Boolean).join(" ")}</strong>
        <span>Pull trigger</span>
      </>
    );
  }
  // The two marks are independent, so a tool can show both "disabled" and "available".
  const { name, disabled, installed, description } = entry.tool;
  return (
    <>
      <b>{name}</b>
      {disabled && <i>disabled</i>}
      {!installed && <i>available</i>}
      <span>{description}</span>
    </>
  );
}
