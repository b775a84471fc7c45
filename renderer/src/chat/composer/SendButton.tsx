/*
 * Draws the send button and, on a right click, a menu of other ways to deal with the message. Both
 * ways of sending go through the caller's onSend, which is given the root's method to submit with;
 * stopping goes straight to root.stop. While a turn is live, the labels speak of queueing instead
 * of sending.
 */
import { useState } from "react";
import { Button, keepFocus } from "../../../shared/controls/controls.tsx";
import { ArrowUp } from "../../../shared/controls/icons.ts";
import { MenuItem, type MenuPoint, PopUpMenu } from "../../../shared/controls/PopUpMenu.tsx";
import { useStore } from "../../../shared/state/store.ts";
import { keyHintGlyphs } from "../../../shared/text/composerKeys.ts";
import type { ChatRoot } from "../state/chatRoot.ts";
import { draftOf } from "../state/chatState.ts";
import styles from "./Composer.module.css";

export interface SendButtonProps {
  root: ChatRoot;
  /** A turn of this chat runs, so that a message waits for its end. */
  liveVisible: boolean;
  /**
   * Combined with the blank check to mark the button as disabled; the entries of the context menu
   * do not look at it.
   */
  canSend: boolean;
  /**
   * Is given root.submitPrompt or root.runInBackground, so the caller's steps around sending are
   * the same for both.
   */
  onSend: (submit: ChatRoot["submitPrompt"]) => Promise<void>;
}

/** Sends on a click; the other ways to send are in its context menu. */
export function SendButton({ root, liveVisible, canSend, onSend }: SendButtonProps) {
  // White space alone counts as blank. The result goes into aria-disabled, which, unlike disabled,
  // does not by itself keep the browser from sending events, so a right click can still open the
  // menu.
  const isBlank = useStore(root.store, (state) => !draftOf(state).text.trim());
  // Holds the pointer's place while the menu is open. The button's tooltip is dropped for that
  // time, so that it does not cover the menu.
  const [menu, setMenu] = useState<MenuPoint | null>(null);
  const background = keyHintGlyphs(root.api.platform).join(" ");
  const label = liveVisible ? "Queue message (⏎)" : "Send message (⏎)";
  return (
    <>
      <Button
        kind="primary"
        className={styles.send}
        aria-label={label}
        title={menu ? undefined : sendKeyHints(background)}
        aria-disabled={isBlank || !canSend}
        onMouseDown={keepFocus}
        onClick={() => void onSend(root.submitPrompt)}
        onContextMenu={(event) => {
          // Without this the browser would show its own context menu as well.
          event.preventDefault();
          setMenu({ x: event.clientX, y: event.clientY });
        }}
      >
        <ArrowUp size={18} />
      </Button>
      {menu && (
        <PopUpMenu label="Send options" at={menu} onClose={() => setMenu(null)}>
          <MenuItem keys="⏎" onChoose={() => void onSend(root.submitPrompt)}>
            {liveVisible ? "Queue message" : "Send"}
          </MenuItem>
          <MenuItem
            keys={background}
            detail={unattendedText}
            onChoose={() => void onSend(root.runInBackground)}
          >
            Run in background
          </MenuItem>
          <hr />
          <MenuItem keys="Esc" disabled={!liveVisible} onChoose={root.stop}>
            Stop
          </MenuItem>
        </PopUpMenu>
      )}
    </>
  );
}

/**
 * Stands both in the menu entry and in the button's tooltip, so the two give the same warning.
 */
const unattendedText =
  "Unattended — dangerous steps are refused; file edits, PRs and other changes still run without asking";

/**
 * Joined by line breaks because the text becomes a title, where browsers show them as separate
 * lines.
 */
function sendKeyHints(background: string): string {
  return [
    "Send  ⏎",
    "Queue while running  ⏎",
    "New line  ⇧⏎",
    `Run in background  ${background}`,
    unattendedText,
  ].join("\n");
}
