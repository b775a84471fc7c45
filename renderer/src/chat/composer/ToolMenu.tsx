import { useEffect, useRef } from "react";
import styles from "./Composer.module.css";
import type { ComposerTool } from "./toolMenu.ts";

export const toolMenuId = "tool-menu";
export const toolOptionId = (index: number) => `${toolMenuId}-${index}`;

export interface ToolMenuProps {
  entries: readonly ComposerTool[];
  chosen: number;
  toolsEnabled: boolean;
  onPoint: (index: number) => void;
  onPick: (tool: ComposerTool) => void;
  onClose: () => void;
}

export function ToolMenu({ entries, chosen, toolsEnabled, onPoint, onPick, onClose }: ToolMenuProps) {
  const box = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const onPress = ({ target }: MouseEvent) => {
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
      {entries.length > 0 && <small role="presentation">Tools</small>}
      {entries.map((tool, index) => (
        <div
          key={tool.name}
          id={toolOptionId(index)}
          role="option"
          tabIndex={-1}
          aria-selected={index === chosen}
          // A list that moves under a resting pointer chooses nothing.
          onMouseMove={() => onPoint(index)}
          onMouseDown={(event) => {
            // The text box keeps the keyboard.
            event.preventDefault();
            onPick(tool);
          }}
        >
          <b>{tool.name}</b>
          {tool.disabled && <i>disabled</i>}
          {!tool.installed && <i>available</i>}
          <span>{tool.description}</span>
        </div>
      ))}
    </div>
  );
}
