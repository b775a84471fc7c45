/*
 * Lists the hooks that match a search, either as a page of its own or as one section among other
 * search results. The rows are the same in both places; the page adds a button for a new hook,
 * messages, the settings and a text for an empty list. Hooks and settings come from the panel's
 * store, and clicks go to the panel's methods, which put their results back there. Filtering
 * happens here at each drawing and leaves the store untouched.
 */
import type { HookSummary } from "../../../../common/hooks/hookViews.ts";
import type { HookDeletionDisposition } from "../../../../common/settings/settings.ts";
import { countOf } from "../../../../common/text/text.ts";
import { Button } from "../../../shared/controls/controls.tsx";
import { Pause, Play, Plus } from "../../../shared/controls/icons.ts";
import { useStore } from "../../../shared/state/store.ts";
import { SectionHeading } from "../tools/cards/pieces.tsx";
import { HookActivityDot, HookStatusPill, Messages } from "./HookPieces.tsx";
import styles from "./Hooks.module.css";
import type { HooksPanel } from "./model/hooksPanel.ts";
import { foundHooks, hookActivity, hookSourceLine, hookTimeText } from "./model/hookWords.ts";

/**
 * Pairs of the stored value and the words for it, in the order of the menu. The type lets only
 * known values in, which is what makes the cast in the menu's change handler hold.
 */
const dispositions: readonly (readonly [HookDeletionDisposition, string])[] = [
  ["ask", "Always ask"],
  ["keep", "Do nothing — keep sessions"],
  ["archive", "Archive invocation sessions"],
  ["delete", "Delete invocation sessions"],
];

/**
 * With isHit it stands among other results and keeps itself small; otherwise it is the full page.
 */
export function HookList({ panel, search, isHit }: { panel: HooksPanel; search: string; isHit: boolean }) {
  const { hooks, notice, error } = useStore(panel.store, (state) => ({
    hooks: state.hooks,
    notice: state.notice,
    error: state.error,
  }));
  // Not loaded yet is different from loaded and empty: an empty list goes on and says that there
  // are no hooks.
  if (!hooks) return null;
  // An empty search keeps every hook, because every text contains the empty text.
  const shown = foundHooks(hooks, search);
  const rows = (
    <ul className={styles.rows}>
      {shown.map((hook) => (
        <HookListRow key={hook.id} panel={panel} hook={hook} />
      ))}
    </ul>
  );
  // Among search results, a section without a match disappears altogether, heading included: the
  // condition then gives false, which React draws as nothing.
  if (isHit) {
    return (
      shown.length > 0 && (
        <section aria-label="Hooks">
          <SectionHeading title="Hooks" />
          {rows}
        </section>
      )
    );
  }
  // An empty page has two causes. After a search it names the words that found nothing; without
  // one it offers to create the first hook.
  return (
    <section aria-label="Hooks" className={styles.page}>
      <SectionHeading sub="Events that start Mivo sessions on this device.">
        <Button kind="primary" onClick={panel.create}>
          <Plus size={14} /> New hook
        </Button>
      </SectionHeading>
      <Messages notice={notice} error={error} />
      <HooksSettingsSection panel={panel} />
      {shown.length > 0 && rows}
      {shown.length === 0 && (
        <div className={styles.empty}>
          <p>{search ? `No hooks match “${search}”.` : "No hooks yet."}</p>
          {!search && <Button onClick={panel.create}>Create your first hook</Button>}
        </div>
      )}
    </section>
  );
}

/**
 * The large button and Details both open the hook. The switch stands beside the large button, not
 * in it, since HTML allows no button inside another.
 */
function HookListRow({ panel, hook }: { panel: HooksPanel; hook: HookSummary }) {
  // A hook that never ran has no latest time and a count of 0, so it reads "No invocations yet"
  // with no count behind it.
  const { id, name, status, latestInvocationAt: latest, invocationCount: count } = hook;
  // Every status but "active" offers Resume. The whole hook is passed on, so the panel can tell
  // from its status which way to switch.
  const isActive = status === "active";
  const action = isActive ? "Pause" : "Resume";
  return (
    <li>
      <button type="button" className={styles.main} onClick={() => void panel.open(id)}>
        <span className={styles.name}>
          <HookActivityDot activity={hookActivity(hook)} />
          <b dir="auto">{name}</b>
          <HookStatusPill status={status} />
        </span>
        <small>{hookSourceLine(hook)}</small>
        <small>
          {latest ? `Last ran ${hookTimeText(latest)}` : "No invocations yet"}
          {count > 0 && ` · ${countOf(count, "invocation")}`}
        </small>
      </button>
      <div className={styles.actions}>
        <Button aria-label={`${action} ${name}`} onClick={() => void panel.switchHook(hook)}>
          {isActive ? <Pause size={14} /> : <Play size={14} />} {action}
        </Button>
        <Button onClick={() => void panel.open(id)}>Details</Button>
      </div>
    </li>
  );
}

/**
 * Each control sends only its own setting, so changing one doesn't send the other along. Both show
 * what the store holds, not what was just clicked, and both are locked while any action of the
 * panel runs.
 */
function HooksSettingsSection({ panel }: { panel: HooksPanel }) {
  const { settings, busy } = useStore(panel.store, (state) => ({
    settings: state.settings,
    busy: state.busy,
  }));
  return (
    <section className={styles.section} aria-label="Hooks settings">
      <h2>Hooks settings</h2>
      <p>Visibility is independent from whether a hook is running.</p>
      <label className={styles.box}>
        <input
          type="checkbox"
          disabled={busy !== ""}
          checked={settings.showHooksInHistory}
          onChange={({ target }) => void panel.saveSettings({ showHooksInHistory: target.checked })}
        />
        Show hooks in history
      </label>
      <label className={styles.choice}>
        <span>
          When deleting a hook
          <small>Choose what happens to its invocation sessions.</small>
        </span>
        <select
          disabled={busy !== ""}
          value={settings.deletionDisposition}
          onChange={({ target }) =>
            void panel.saveSettings({ deletionDisposition: target.value as HookDeletionDisposition })
          }
        >
          {dispositions.map(([value, text]) => (
            <option key={value} value={value}>
              {text}
            </option>
          ))}
        </select>
      </label>
    </section>
  );
}
