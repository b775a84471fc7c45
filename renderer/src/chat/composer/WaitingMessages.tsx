/*
 * Lists the messages that wait for the running turn, each with its text, its number of images and
 * a button to take it back. It keeps no state of its own: the caller passes the queue in and
 * alters it when onTakeBack is called.
 */
import { countOf } from "../../../../common/text/text.ts";
import { IconButton, keepFocus } from "../../../shared/controls/controls.tsx";
import { Pencil } from "../../../shared/controls/icons.ts";
import type { QueuedMessage } from "../state/chatState.ts";
import styles from "./Composer.module.css";

/** What will be sent when the chat's turn has ended. */
export function WaitingMessages({
  queue,
  onTakeBack,
}: {
  queue: readonly QueuedMessage[];
  /**
   * Gets the very object from the queue, so two messages with the same text can still be told
   * apart.
   */
  onTakeBack: (message: QueuedMessage) => void;
}) {
  const count = queue.length;
  // An empty queue draws nothing at all, neither the status line nor an empty list.
  if (count === 0) return null;
  return (
    <>
      <p className={styles.hint} role="status">
        {count === 1 ? "1 message waits" : `${count} messages wait`} for this turn to end.
      </p>
      <ul className={styles.waiting} aria-label="Waiting messages">
        {queue.map((message, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the same text may wait twice
          <li key={index}>
            <span dir="auto" title={message.text}>
              {message.text}
            </span>
            {message.images.length > 0 && <small>{countOf(message.images.length, "image")}</small>}
            <IconButton
              label="Take this message back"
              title="Take this message back to change it"
              onMouseDown={keepFocus}
              onClick={() => onTakeBack(message)}
            >
              <Pencil size={13} />
            </IconButton>
          </li>
        ))}
      </ul>
    </>
  );
}
