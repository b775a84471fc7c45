/** The chat window: past chats on the left, the conversation and the composer beside them. */
import { useEffect, useMemo, useRef } from "react";
import { pageApi } from "../../pageApi.ts";
import { escapeConsumed } from "../../popUps.ts";
import { useStore } from "../../store.ts";
import styles from "./ChatApp.module.css";
import { MainPane } from "./MainPane.tsx";
import { Sidebar } from "./sidebar/Sidebar.tsx";
import { createChatRoot } from "./state/chatRoot.ts";

export function ChatApp() {
  const textbox = useRef<HTMLTextAreaElement>(null);
  const root = useMemo(
    () =>
      createChatRoot({
        api: pageApi(),
        storage: localStorage,
        focusComposer: () => textbox.current?.focus(),
      }),
    [],
  );
  useEffect(() => root.start(), [root]);
  useEffect(() => {
    const onKey = (event: KeyboardEvent) => {
      if (event.key !== "Escape" || event.isComposing || escapeConsumed(event)) return;
      root.stop();
    };
    document.addEventListener("keydown", onKey);
    return () => document.removeEventListener("keydown", onKey);
  }, [root]);
  const isCollapsed = useStore(root.store, ({ sidebarCollapsed }) => sidebarCollapsed);
  return (
    <div className={styles.window}>
      {!isCollapsed && <Sidebar root={root} />}
      <MainPane root={root} textbox={textbox} />
    </div>
  );
}
