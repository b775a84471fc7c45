/** All runs of one hook, in the place of a conversation. */
import { useCallback, useEffect, useState } from "react";
import type { HookInvocationView } from "../../../../common/hooks/hookViews.ts";
import { Button } from "../../../shared/controls/controls.tsx";
import { ArrowLeft, Webhook } from "../../../shared/controls/icons.ts";
import { usePageApi } from "../../../shared/state/pageApi.ts";
import { InvocationRow } from "./HookPieces.tsx";
import styles from "./Hooks.module.css";
import { discardText } from "./model/hookWords.ts";

export interface HookActivityProps {
  hookId: string;
  onOpenSession(id: string): void;
  onClose(): void;
}

/**
 * The words that each row gets for the states of its dot.
 */
const dotWords = { working: "Working", unread: "Unread", viewed: "Viewed" };

/**
 * Reads the hook and its runs when it opens and again on each change that may concern them, always
 * both together, so that title and list come from the same round.
 */
export function HookActivity({ hookId, onOpenSession, onClose }: HookActivityProps) {
  const api = usePageApi();
  // Stands until the hook's name is read, and stays if the hook can't be read or has no name.
  const [title, setTitle] = useState("Hook activity");
  // Null until the first answer, when neither the list nor the sentence for an empty one is shown.
  const [runs, setRuns] = useState<readonly HookInvocationView[] | null>(null);
  useEffect(() => {
    let isShown = true;
    const load = async () => {
      // The hook has a fallback of its own, so its runs can still be listed when it can't be read.
      const [hook, found] = await Promise.all([
        api.getHook(hookId).catch(() => null),
        api.hookInvocations(hookId).catch(() => []),
      ]);
      // Without this, an answer that comes late could put the runs of the previous hook under the
      // one now open.
      if (!isShown) return;
      if (hook?.name) setTitle(hook.name);
      setRuns(found);
    };
    void load();
    const end = api.onHookChanged((change) => {
      // A change that names no hook might concern this one, so it leads to a new reading as well.
      if (!change.hookId || change.hookId === hookId) void load();
    });
    return () => {
      isShown = false;
      end();
    };
  }, [api, hookId]);
  // Stays the same function as long as `onOpenSession` does, so a reload doesn't hand the rows a
  // new handler.
  const openRun = useCallback((run: HookInvocationView) => onOpenSession(run.sessionId), [onOpenSession]);
  return (
    <section className={styles.activity} aria-label={title}>
      <Button className={styles.back} onClick={onClose}>
        <ArrowLeft size={14} /> Session history
      </Button>
      <header className={styles.head}>
        <h2 dir="auto">
          {title} <Webhook size={18} aria-hidden />
        </h2>
        <p>Hook invocations · newest first</p>
      </header>
      {runs?.length === 0 && <p className={styles.empty}>No invocations yet.</p>}
      {runs && runs.length > 0 && (
        <ul className={styles.runs}>
          {runs.map((run) => {
            // A blank session id means that there is nothing to open. The row is then disabled,
            // and its title gives the discard text, or a general sentence if that is empty.
            const hasTranscript = run.sessionId.trim() !== "";
            return (
              <InvocationRow
                key={run.id}
                run={run}
                words={dotWords}
                disabled={!hasTranscript}
                title={
                  hasTranscript ? "Open transcript" : discardText(run) || "Transcript is not available yet"
                }
                onOpen={openRun}
              />
            );
          })}
        </ul>
      )}
    </section>
  );
}
