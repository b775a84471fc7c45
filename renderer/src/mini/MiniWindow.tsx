import { type KeyboardEvent, useEffect, useMemo, useRef } from "react";
import { blinking } from "../../shared/controls/blinking.ts";
import { IconButton } from "../../shared/controls/controls.tsx";
import { ArrowUp, Maximize2, X } from "../../shared/controls/icons.ts";
import { MorvaneMark } from "../../shared/controls/MorvaneMark.tsx";
import { pageApi } from "../../shared/state/pageApi.ts";
import { useStore } from "../../shared/state/store.ts";
import { isModKey } from "../../shared/text/composerKeys.ts";
import styles from "./MiniWindow.module.css";
import { createMiniRoot, statusLine } from "./miniRoot.ts";

/** One line of status and one to write in, which stay on top of other programs. */
export function MiniWindow() {
  const api = pageApi();
  const line = useRef<HTMLInputElement>(null);
  const root = useMemo(
    () =>
      createMiniRoot(api, {
        read: () => line.current?.value ?? "",
        write: (text) => {
          if (line.current) line.current.value = text;
        },
        focus: () => line.current?.focus(),
        select: (start, end) => line.current?.setSelectionRange(start, end),
      }),
    [api],
  );
  useEffect(() => {
    const end = root.start();
    const refresh = () => void root.refresh().catch(() => {});
    addEventListener("focus", refresh);
    return () => {
      end();
      removeEventListener("focus", refresh);
    };
  }, [root]);
  const status = useStore(root.store, (state) => state);
  const { configured, busy, needsApproval } = status;
  const look = needsApproval || !configured ? "asks" : busy ? "works" : "ready";

  function onKeyDown(event: KeyboardEvent) {
    // The keys of an input method belong to it until it has composed its text.
    if (event.nativeEvent.isComposing) return;
    if (event.key === "Escape") root.close();
    if (event.key !== "Enter") return;
    event.preventDefault();
    void root.send({ separately: event.shiftKey || isModKey(event, api.platform) });
  }

  return (
    <main className={styles.window}>
      <header className={styles.bar}>
        <MorvaneMark className={styles.mark} />
        <i ref={look === "works" ? blinking : null} className={styles.dot} data-look={look} />
        <p role="status" title={statusLine(status)}>
          {statusLine(status)}
        </p>
        <IconButton label="Open full Mivo" onClick={() => void api.exitMini()}>
          <Maximize2 size={14} />
        </IconButton>
        <IconButton label="Exit mini mode" onClick={root.close}>
          <X size={15} />
        </IconButton>
      </header>
      <div className={styles.field}>
        <input
          ref={line}
          type="text"
          autoComplete="off"
          dir="auto"
          disabled={!configured}
          aria-label="Message Morvane"
          placeholder={busy ? "Type the next task…" : "Describe a task…"}
          onFocus={() => void api.warm().catch(() => {})}
          onInput={root.keepLine}
          onKeyDown={onKeyDown}
        />
        <IconButton
          className={styles.send}
          label="Send message"
          title={busy ? "Current task is working — use Shift+Enter to run separately" : "Send (Enter)"}
          disabled={!configured || busy}
          onClick={() => void root.send({ separately: false })}
        >
          <ArrowUp size={16} />
        </IconButton>
      </div>
    </main>
  );
}
