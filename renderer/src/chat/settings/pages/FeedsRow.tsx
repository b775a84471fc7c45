/** The feeds of the makers, with a policy for all, for each and for each of their items. */
import { useEffect, useMemo, useSyncExternalStore } from "react";
import type { FeedRow, FeedStatus } from "../../../../../common/settings/feedStatus.ts";
import type { FeedPolicy } from "../../../../../common/settings/settings.ts";
import { Button } from "../../../../shared/controls/controls.tsx";
import { usePageApi } from "../../../../shared/state/pageApi.ts";
import { useStore } from "../../../../shared/state/store.ts";
import { nowTicker, relativeTime } from "../../../../shared/text/relativeTime.ts";
import {
  createFeedsPanel,
  type FeedsPanel,
  feedEventText,
  feedItemText,
  feedPolicyLabels,
  feedVersionText,
} from "../model/feedsPanel.ts";
import { useHeldSetting } from "../rows/panelContext.ts";
import rows from "../rows/SettingRows.module.css";
import { SettingField } from "../rows/SettingRows.tsx";
import styles from "./FeedsRow.module.css";

/**
 * Policies are set on three levels through the same `panel.choose`, told apart by its first
 * argument: "*" for all feeds, the name of a feed, or the key of an item. The panel's store brings
 * back the new status, from which the whole tree is drawn again; the parts below keep no state of
 * their own.
 */
export function FeedsRow() {
  const api = usePageApi();
  const panel = useMemo(() => createFeedsPanel(api), [api]);
  // Returns what `start` gives back, so that React can run it as cleanup when the row goes away or
  // the panel is replaced.
  useEffect(() => panel.start(), [panel]);
  const { status, busy, message } = useStore(panel.store, (state) => state);
  // A shared clock, so that texts such as "Last checked …" move on even when no new status comes.
  // The value is handed down, and all times of one render are measured from the same moment.
  const now = useSyncExternalStore(nowTicker.subscribe, nowTicker.now);
  // Undefined when nothing holds the setting; otherwise the text shown under "All feeds".
  const held = useHeldSetting("feedUpdates");
  // Nothing is drawn before the first status. This must stay below the hooks, since React needs
  // the same hooks in the same order on each render.
  if (!status) return null;
  const { enabled, globalPolicy, feeds, lastError, lastCheckedAt } = status;
  // Closes the selects for all feeds and for each feed, and the check button, both during a
  // running action and while feeds are switched off.
  const isLocked = busy || !enabled;
  // A time of 0 means that no check has happened; without the test it would be read as a moment in
  // 1970. The text is the last resort of the status line: a message of the panel comes first, then
  // the last error.
  const checked = lastCheckedAt > 0 ? `Last checked ${relativeTime(lastCheckedAt, now)}` : "Not checked yet";
  return (
    <SettingField
      row="feedUpdates"
      help={
        enabled
          ? "Mivo improves between releases by downloading small data files — what it knows about its tools, and which connectors it can offer. Nothing about you is sent, and what arrives this way can only make Mivo ask more often, never less."
          : "Feeds are switched off for this install, so Mivo behaves exactly as it shipped."
      }
    >
      <div className={styles.feeds}>
        <div className={styles.line}>
          <div>
            <b>All feeds</b>
            <p>What Mivo does with newer data unless a feed or an item says otherwise.</p>
            {held && <b>{held}</b>}
          </div>
          <FeedPolicySelect
            label="Updates for all feeds"
            value={globalPolicy}
            disabled={isLocked}
            onChoose={(policy) => void panel.choose("*", policy)}
          />
        </div>
        {feeds.map((feed) => (
          <FeedBlock
            key={feed.feed}
            feed={feed}
            panel={panel}
            inherited={`Same as all feeds (${feedPolicyLabels[globalPolicy]})`}
            isLocked={isLocked}
            busy={busy}
            now={now}
          />
        ))}
        <div className={styles.check}>
          <Button disabled={isLocked} onClick={() => void panel.check()}>
            {busy ? "Checking…" : "Check for updates"}
          </Button>
          <span role="status">{message || lastError || checked}</span>
        </div>
      </div>
    </SettingField>
  );
}

/**
 * What a feed block passes on untouched to each of its items.
 */
interface FeedPartProps {
  panel: FeedsPanel;
  busy: boolean;
  now: number;
}

/**
 * `choice` is what was picked for this feed and fills its select, while `policy` is named to the
 * items as what "Same as feed" amounts to. The props not named here gather in `part` and are
 * spread into each item, so naming one of them here would take it away from the items.
 */
function FeedBlock({
  feed: { feed, title, summary, choice, policy, items },
  inherited,
  isLocked,
  ...part
}: FeedPartProps & { feed: FeedStatus["feeds"][number]; inherited: string; isLocked: boolean }) {
  return (
    <section aria-label={title}>
      <div className={styles.line}>
        <div>
          <b>{title}</b>
          <p>{summary}</p>
        </div>
        <FeedPolicySelect
          label={`${title} updates`}
          value={choice}
          inherited={inherited}
          disabled={isLocked}
          onChoose={(policy) => void part.panel.choose(feed, policy)}
        />
      </div>
      {items.length === 0 ? (
        <p className={styles.nothing}>Nothing delivered yet — Mivo is running on what it shipped with.</p>
      ) : (
        <ul>
          {items.map((item) => (
            <FeedItemRow
              key={item.key}
              item={item}
              inherited={`Same as feed (${feedPolicyLabels[policy]})`}
              {...part}
            />
          ))}
        </ul>
      )}
    </section>
  );
}

/**
 * The Update button needs something offered and a status other than "off". Update and policy both
 * address the item by its `key`, not by its title.
 */
function FeedItemRow({
  item,
  inherited,
  panel,
  busy,
  now,
}: FeedPartProps & { item: FeedRow; inherited: string }) {
  const { key, title, offered, status, choice, history } = item;
  // Binds the shared `now`, so the item's text and its history count from the same moment.
  const ago = (time: number) => relativeTime(time, now);
  return (
    <li className={styles.line}>
      <div>
        <b>{title}</b> {feedVersionText(item)}
        <p>{feedItemText(item, ago)}</p>
        <FeedHistoryList history={history} ago={ago} />
      </div>
      {offered && status !== "off" && (
        <Button disabled={busy} onClick={() => void panel.update(key)}>
          Update
        </Button>
      )}
      <FeedPolicySelect
        label={`Updates for ${key}`}
        value={choice}
        inherited={inherited}
        disabled={busy}
        onChoose={(policy) => void panel.choose(key, policy)}
      />
    </li>
  );
}

/**
 * An empty history yields false, which React draws as nothing. The list key joins time, kind and
 * revision, because the time alone would clash for two events of the same moment.
 */
function FeedHistoryList({ history, ago }: Pick<FeedRow, "history"> & { ago(time: number): string }) {
  return (
    history.length > 0 && (
      <details>
        <summary>History ({history.length})</summary>
        {history.map((event) => (
          <p key={`${event.at} ${event.event} ${event.revision}`}>{feedEventText(event, ago)}</p>
        ))}
      </details>
    )
  );
}

/**
 * Serves all three levels. The cast of the picked value holds because the options are just
 * "inherit" and the keys of `feedPolicyLabels`; an option added by hand must be a FeedPolicy as
 * well.
 */
function FeedPolicySelect({
  label,
  value,
  inherited,
  disabled,
  onChoose,
}: {
  label: string;
  /**
   * May be "inherit" only where `inherited` is given, as there is no such option otherwise.
   */
  value: FeedPolicy;
  /** What it means to choose nothing here; left out where that can't be. */
  inherited?: string;
  /**
   * The caller's own reason to close the select; a held setting closes it in addition.
   */
  disabled: boolean;
  onChoose(policy: FeedPolicy): void;
}) {
  // Asked here and not by the callers, so that a held setting closes the selects of all levels at
  // once.
  const held = useHeldSetting("feedUpdates");
  return (
    <select
      aria-label={label}
      className={`${rows.field} ${styles.policy}`}
      value={value}
      disabled={disabled || held !== undefined}
      onChange={({ target }) => onChoose(target.value as FeedPolicy)}
    >
      {inherited && <option value="inherit">{inherited}</option>}
      {Object.entries(feedPolicyLabels).map(([policy, text]) => (
        <option key={policy} value={policy}>
          {text}
        </option>
      ))}
    </select>
  );
}
