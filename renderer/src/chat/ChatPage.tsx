/*
 * Greets the user and shows the label of the working directory, asked for once on mount. The
 * paragraph is empty until the answer comes, or if it has no label.
 */
import { useEffect, useState } from "react";
import { MorvaneMark } from "../../MorvaneMark.tsx";
import { pageApi } from "../../pageApi.ts";
import styles from "./ChatPage.module.css";

export function ChatPage() {
  const [folder, setFolder] = useState("");
  useEffect(() => {
    void pageApi()
      .workingDirectory()
      .then((answer) => setFolder(String(answer.label ?? "")));
  }, []);
  return (
    <main className={styles.empty}>
      <MorvaneMark className={styles.mark} />
      <h1>What shall we do?</h1>
      <p>{folder}</p>
    </main>
  );
}
