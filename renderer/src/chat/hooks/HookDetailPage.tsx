/*
 * Shows one hook in full: its state, instruction, latest runs, approvals and offline delivery.
 * Everything on it is read from the panel's store, and every change goes back through a method of
 * the panel, so the page keeps no state of its own. A new state in the store draws the page again.
 * Showing the activity is the exception: it is handed to the parent with the hook's id.
 */
import { Button, LinkButton } from "../../../shared/controls/controls.tsx";
import { ArrowLeft, Pause, Pencil, Play, Trash2, Zap } from "../../../shared/controls/icons.ts";
import { useStore } from "../../../shared/state/store.ts";
import { HookApprovals, HookSafety } from "./HookApprovals.tsx";
import { ErrorLine, HookStatusPill, InvocationRow, Messages } from "./HookPieces.tsx";
import styles from "./Hooks.module.css";
import type { HooksPanel } from "./model/hooksPanel.ts";
import { hookSourceLine, offlineDeliveryText } from "./model/hookWords.ts";

/**
 * Longer lists are cut to this many rows from the front; the button below them leads to the rest.
 */
const maxRecentRuns = 8;

export interface HookDetailPageProps {
  panel: HooksPanel;
  onShowActivity(hookId: string): void;
}

/**
 * Until the store holds a hook, only the way back, a loading line and a possible error are drawn.
 */
export function HookDetailPage({ panel, onShowActivity }: HookDetailPageProps) {
  const { hook, invocations, busy, notice, error } = useStore(panel.store, (state) => state);
  // Built ahead of the check for a hook, so that the user can also leave a page that is still
  // loading or has failed to load.
  const back = (
    <Button className={styles.back} onClick={panel.showList}>
      <ArrowLeft size={14} /> Hooks
    </Button>
  );
  // Nothing above this may read a field of the hook, as there is none until the panel has loaded
  // it.
  if (!hook) {
    return (
      <section className={styles.page}>
        {back}
        <p>Loading hook…</p>
        <ErrorLine error={error} />
      </section>
    );
  }
  const { id, name, status } = hook;
  // The store names the action under way, such as "test" or "save", and an empty text means none.
  // Any action locks the buttons that change the hook, while only "test" changes the words on its
  // own button.
  const isBusy = busy !== "";
  // A deleted hook can still be looked at. Its switch and the small edit link go away, testing and
  // editing are disabled, and Delete stays usable.
  const isDeleted = status === "deleted";
  const isActive = status === "active";
  // A row passes its run to this callback, which ignores it: every row opens the activity of the
  // whole hook, as the button below the rows does.
  const showActivity = () => onShowActivity(id);
  return (
    <section className={styles.page} aria-label={name}>
      {back}
      <header className={styles.head}>
        <h2 dir="auto">{name}</h2>
        <HookStatusPill status={status} />
        <p>{hookSourceLine(hook)}</p>
      </header>
      <div className={styles.actions}>
        {!isDeleted && (
          <Button disabled={isBusy} onClick={() => void panel.switchHook(hook)}>
            {isActive ? <Pause size={14} /> : <Play size={14} />} {isActive ? "Pause" : "Resume"}
          </Button>
        )}
        <Button disabled={isBusy || isDeleted} onClick={() => void panel.test()}>
          <Zap size={14} /> {busy === "test" ? "Testing…" : "Test event"}
        </Button>
        <Button disabled={isBusy || isDeleted} onClick={panel.edit}>
          <Pencil size={14} /> Edit
        </Button>
        <Button disabled={isBusy} onClick={panel.askDeletion}>
          <Trash2 size={14} /> Delete
        </Button>
      </div>
      <Messages notice={notice} error={error} />

      <section className={styles.section} aria-label="Instruction">
        <h3>
          Instruction
          {!isDeleted && (
            <LinkButton disabled={isBusy} onClick={panel.edit}>
              Edit
            </LinkButton>
          )}
        </h3>
        <p>Runs as a new session for every accepted event.</p>
        <div className={styles.instruction} dir="auto">
          {hook.instruction}
        </div>
      </section>

      <section className={styles.section} aria-label="History and activity">
        <h3>History and activity</h3>
        <p>Keep a visible record without adding one row per event.</p>
        <label className={styles.box}>
          <input
            type="checkbox"
            disabled={isBusy}
            checked={hook.historyVisible}
            onChange={({ target }) => void panel.setVisible(target.checked)}
          />
          Show in session history
        </label>
        {invocations.length === 0 && <p>No invocations yet. Use Test event to check the local path.</p>}
        {invocations.length > 0 && (
          <>
            <ul className={styles.runs}>
              {invocations.slice(0, maxRecentRuns).map((run) => (
                <InvocationRow key={run.id} run={run} onOpen={showActivity} />
              ))}
            </ul>
            <Button onClick={showActivity}>View all activity</Button>
          </>
        )}
      </section>

      <HookSafety panel={panel} hook={hook} disabled={isBusy || isDeleted} />
      <HookApprovals panel={panel} hook={hook} disabled={isBusy} />

      <section className={styles.section} aria-label="Offline delivery">
        <h3>Offline delivery</h3>
        <p>Remote buffering is configured per hook and remains bounded.</p>
        <div>{offlineDeliveryText(hook.offlineDelivery)}</div>
      </section>
    </section>
  );
}
