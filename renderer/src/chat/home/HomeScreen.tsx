/** Where the user comes in: how their work goes, and what they may do next. */
import { useEffect, useMemo } from "react";
import { Button, LinkButton } from "../../../shared/controls/controls.tsx";
import { useStore } from "../../../shared/state/store.ts";
import { toolTitle } from "../../../shared/text/toolTitle.ts";
import type { ChatRoot } from "../state/chatRoot.ts";
import styles from "./HomeScreen.module.css";
import { createHome, type HomeState } from "./home.ts";
import { countNoun, type HomeStat, homeStats, percent, summarizeHomeActivity } from "./homeActivity.ts";
import { type HomeSuggestion, homeSuggestions, triggerOffer } from "./homeSuggestions.ts";

/**
 * Draws on two stores: the home store made here, which fills while the screen is open, and the
 * root store, which holds the tools and triggers. The pills and the recommended rows vanish with
 * their headings when there is nothing to show, whereas the trending part puts a sentence in place
 * of its list.
 */
export function HomeScreen({ root }: { root: ChatRoot }) {
  // One home for each root. A new one on every render would run the effect below again and again,
  // and lose what has been read so far.
  const home = useMemo(() => createHome(root.api, root), [root]);
  // `start` hands back its own clean-up, which React calls when the screen closes or `home`
  // changes, so the arrow has to return it.
  useEffect(() => home.start(), [home]);
  const state = useStore(home.store, (all) => all);
  const { toolCount, triggers } = useStore(root.store, (all) => ({
    toolCount: all.tools.length,
    triggers: all.triggers,
  }));
  // The sessions are empty until the activity has been read, so no offer shows before then. It
  // also goes away as soon as the root store has a trigger, for instance the one just saved.
  const toSave = triggerOffer(state.sessions, triggers);
  // Depends on the feed alone, so the trending list or the activity can arrive without building
  // the suggestions anew.
  const suggestions = useMemo(() => homeSuggestions(state.feed), [state.feed]);
  // Pills and rows share out one list of at most seven, each in the order of the feed: with two
  // pills among seven there are five rows.
  const pills = suggestions.filter(({ isPill }) => isPill);
  const rows = suggestions.filter(({ isPill }) => !isPill);
  // The handlers that pills and rows have in common, spread onto each button so that both kinds
  // act alike.
  const offer = (suggestion: HomeSuggestion) => ({
    onClick: () => home.run(suggestion),
    // Sent as soon as the pointer reaches the button, ahead of a possible click. A failure is
    // dropped, since `run` doesn't wait for this call or use its result.
    onPointerEnter: () => void root.api.warm().catch(() => {}),
  });
  return (
    <div className={styles.scroller}>
      <div className={styles.home}>
        <header>
          <h1>Welcome back</h1>
          <p>Here's how your work with Mivo is going. Start the next task below.</p>
        </header>
        <Investigation root={root} />
        <HomeActivity state={state} />
        {pills.length > 0 && (
          <section>
            <h2>Suggested next</h2>
            <div className={styles.pills}>
              {pills.map((suggestion) => (
                <button key={suggestion.id} type="button" title={suggestion.label} {...offer(suggestion)}>
                  {suggestion.label}
                </button>
              ))}
            </div>
          </section>
        )}
        {(rows.length > 0 || toSave) && (
          <section>
            <h2>Recommended for you</h2>
            <ul className={styles.rows}>
              {rows.map((suggestion) => (
                <li key={suggestion.id}>
                  <button type="button" title={suggestion.reason || undefined} {...offer(suggestion)}>
                    <b>{suggestion.label}</b>
                    {suggestion.reason && <small>{suggestion.reason}</small>}
                  </button>
                </li>
              ))}
              {toSave && (
                <li className={styles.offer}>
                  <b>{toSave.label}</b>
                  <small>Run it again in one click</small>
                  <Button onClick={() => void root.saveAsTrigger(toSave.id)}>Save</Button>
                </li>
              )}
            </ul>
          </section>
        )}
        <section>
          <h2>Popular with other users</h2>
          {state.trending.length === 0 ? (
            <p>As people use Mivo, the tools they reach for most will show up here.</p>
          ) : (
            <ul className={styles.trending}>
              {state.trending.map(({ tool, decisions, acceptRate }) => (
                <li key={tool}>
                  {toolTitle(tool)}
                  <small>
                    {decisions.toLocaleString()} uses
                    {acceptRate !== null && ` · ${percent(acceptRate)} accepted`}
                  </small>
                </li>
              ))}
            </ul>
          )}
        </section>
        <footer>
          <LinkButton onClick={() => root.openSettingsAt("tools:installed")}>
            {toolCount > 0
              ? `Browse all ${toolCount.toLocaleString()} tools →`
              : "Browse the tools Mivo can use →"}
          </LinkButton>
        </footer>
      </div>
    </div>
  );
}

/**
 * Chooses between three states, and their order matters: before loading ends the lists are still
 * empty, so without the check of `loaded` first, a user with a long history would briefly be told
 * that their first task will show up here.
 */
function HomeActivity({ state: { loaded, usage, sessions, recent } }: { state: HomeState }) {
  // The clock is read only when the usage or the sessions change, so "this week" is counted back
  // from the last reading and not from each render.
  const activity = useMemo(() => summarizeHomeActivity(usage, sessions, Date.now()), [usage, sessions]);
  // The bar of a tool is as wide as its share of the first tool, but at least 4%: a share of 0.5
  // gives 50%, and one of 0.01 gives 4% instead of 1%, so that something can still be seen. A tool
  // whose success rate is null shows its runs only.
  return (
    <section>
      <h2>Your work with Mivo</h2>
      {!loaded ? (
        <div className={styles.placeholder} aria-hidden="true" />
      ) : !activity.hasActivity ? (
        <p>
          Your first task will show up here. Mivo keeps a private, on-device tally of what you run and how it
          turned out — nothing leaves this computer.
        </p>
      ) : (
        <>
          <StatBand stats={homeStats(activity, recent)} />
          <ul className={styles.tools}>
            {activity.topTools.map(({ tool, invocations, successRate, share }) => (
              <li key={tool}>
                <span>{toolTitle(tool)}</span>
                <i aria-hidden="true">
                  <i style={{ width: `${Math.max(4, Math.round(share * 100))}%` }} />
                </i>
                <small>
                  {countNoun(invocations, "run")}
                  {successRate !== null && ` · ${percent(successRate)} kept`}
                </small>
              </li>
            ))}
          </ul>
        </>
      )}
    </section>
  );
}

/**
 * Takes two to five tiles, since `homeStats` leaves out what isn't known. Keys are the stats' ids
 * and not their places, so a tile stays the same one when a neighbour comes or goes.
 */
function StatBand({ stats }: { stats: readonly HomeStat[] }) {
  return (
    <dl className={styles.stats}>
      {stats.map((stat) => (
        <StatTile key={stat.id} {...stat} />
      ))}
    </dl>
  );
}

/**
 * One term with two descriptions, the figure and then what it refers to; the `div` groups them, as
 * a `dl` allows.
 */
function StatTile({ label, value, detail }: HomeStat) {
  return (
    <div>
      <dt>{label}</dt>
      <dd>{value}</dd>
      <dd>{detail}</dd>
    </div>
  );
}

function Investigation({ root }: { root: ChatRoot }) {
  // The settings may not be there yet, and may name no hotkey; in both cases the button shows its
  // text without a key.
  const hotkey = useStore(root.store, ({ settings }) => settings?.hotkeyInvestigate);
  return (
    <section className={styles.investigation}>
      <div>
        <h2>Investigate an incident</h2>
        <p>
          Run read-only cloud and repository probes, then follow cited findings to a root-cause hypothesis
          here.
        </p>
      </div>
      <Button onClick={() => void root.api.startInvestigation("").catch(() => {})}>
        Start investigation {hotkey && <kbd>{hotkey}</kbd>}
      </Button>
    </section>
  );
}
