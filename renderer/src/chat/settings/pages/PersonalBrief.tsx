/** What the personal agent found last, and the rules by which it tells of events. */
import { type ReactNode, useEffect, useMemo, useRef, useSyncExternalStore } from "react";
import type { BriefItem, PersonalAgentView } from "../../../../../common/personalAgent.ts";
import { Markdown } from "../../../../markdown/Markdown.tsx";
import { Button, LinkButton } from "../../../../shared/controls/controls.tsx";
import { usePageApi } from "../../../../shared/state/pageApi.ts";
import { useStore } from "../../../../shared/state/store.ts";
import { nowTicker, relativeTime } from "../../../../shared/text/relativeTime.ts";
import { EventAnswers } from "../../personal/EventAnswers.tsx";
import { createPersonalPanel, type PersonalPanel } from "../../personal/personalPanel.ts";
import { personalBriefItem } from "../model/settingsNav.ts";
import { useSetting, useSettingsInView, useSettingsPanel } from "../rows/panelContext.ts";
import rows from "../rows/SettingRows.module.css";
import { SettingsSection } from "../rows/SettingRows.tsx";
import styles from "./PersonalBrief.module.css";

/**
 * Draws what the panel's store holds: the last brief, then the rules and proposals, then an error.
 * Answers, adoptions and removals go back through the same panel. A brief stays visible after the
 * agent is switched off; with the agent off and no brief its section is left out, and with the
 * agent on and no brief it says that there is nothing yet.
 */
export function PersonalBrief() {
  const api = usePageApi();
  const panel = useMemo(() => createPersonalPanel(api), [api]);
  // Follows the agent only while this part is mounted: what `follow` returns goes to React as the
  // cleanup.
  useEffect(() => panel.follow(), [panel]);
  const { view, error } = useStore(panel.store, (state) => state);
  const { value: isOn } = useSetting("personalAgentEnabled");
  const now = useSyncExternalStore(nowTicker.subscribe, nowTicker.now);
  const { row } = useSettingsInView();
  // True when the settings were opened at this very item, which asks for a scroll to it.
  const isAskedFor = useStore(useSettingsPanel().store, ({ item }) => item === personalBriefItem);
  // A boolean and not the view itself, because it is a dependency of the scroll effect: each new
  // view would otherwise pull the page back here while the user reads elsewhere.
  const isLoaded = view !== null;
  const place = useRef<HTMLDivElement>(null);
  // Needs both flags, since the element to scroll to doesn't exist before the first view. If the
  // request comes first, the effect runs again when the view arrives. Where a search hides the
  // part, the ref is null and nothing scrolls.
  useEffect(() => {
    if (isAskedFor && isLoaded) place.current?.scrollIntoView();
  }, [isAskedFor, isLoaded]);
  // Stands after all hooks, which React must meet in the same order on each render.
  if (!view || !row("personalBrief")) return null;
  const { brief, rules, proposals, skillProposals } = view;
  return (
    <div ref={place} className={styles.place}>
      {(isOn || brief) && (
        <SettingsSection
          id="proactive"
          part="Last brief"
          subtitle="What the personal agent found when it last looked. It learns from your answers which events may interrupt you."
          status={brief && <small className={styles.time}>{relativeTime(brief.at, now)}</small>}
        >
          {brief ? (
            <Brief brief={brief} panel={panel} />
          ) : (
            <p className={`${rows.row} ${styles.line}`}>Nothing yet. It looks every hour while Mivo runs.</p>
          )}
        </SettingsSection>
      )}
      {rules.length + proposals.length + skillProposals.length > 0 && (
        <SettingsSection
          id="proactive"
          part="Rules for events"
          subtitle="What becomes of the events that the personal agent hears of."
        >
          <Rules view={view} panel={panel} />
        </SettingsSection>
      )}
      {error && (
        <p role="alert" className={styles.error}>
          {error}
        </p>
      )}
    </div>
  );
}

/** A longer list of things that can wait is folded at first. */
const maxOpenQuiet = 5;

/**
 * Draws the parts of a brief from the most to the least pressing and leaves out empty ones. Five
 * quiet items start open, six start folded; React touches `open` again only when that comparison
 * changes, so the user's own folding lasts. The "all quiet" line counts `attention`, `quiet` and
 * `unseen` only, so it can stand beside parked actions or a prepared text.
 */
function Brief({ brief, panel }: { brief: NonNullable<PersonalAgentView["brief"]>; panel: PersonalPanel }) {
  const { attention, quiet, parked, unseen, prepared } = brief;
  // Shared by the urgent and the quiet list, so items of both can be answered in the same way.
  const items = (list: readonly BriefItem[]) => (
    <ul className={styles.list}>
      {list.map((item) => (
        <Item key={item.id} item={item} panel={panel} />
      ))}
    </ul>
  );
  return (
    <>
      {unseen.map((text) => (
        <p key={text} className={`${rows.row} ${styles.line}`} data-unseen>
          {text}
        </p>
      ))}
      {attention.length > 0 && <Part title="Needs your attention">{items(attention)}</Part>}
      {parked.length > 0 && (
        <Part title="Would need your approval">
          <ul className={styles.list}>
            {parked.map((action) => (
              <li key={action}>{action}</li>
            ))}
          </ul>
        </Part>
      )}
      {quiet.length > 0 && (
        <details className={rows.row} open={quiet.length <= maxOpenQuiet}>
          <summary>Quiet ({quiet.length})</summary>
          {items(quiet)}
        </details>
      )}
      {prepared && (
        <details className={rows.row}>
          <summary>Prepared</summary>
          <Markdown text={prepared} />
        </details>
      )}
      {attention.length + quiet.length + unseen.length === 0 && (
        <p className={`${rows.row} ${styles.line}`}>Nothing observed — all quiet.</p>
      )}
    </>
  );
}

function Part({ title, children }: { title: string; children: ReactNode }) {
  return (
    <div className={rows.row}>
      <h3 className={styles.title}>{title}</h3>
      {children}
    </div>
  );
}

/**
 * The title is a link only if the item has a `url`. `answer` is compared with undefined and not
 * tested for truth: undefined means that the item takes no answer, while another empty value still
 * brings up the buttons.
 */
function Item({
  item: { id, title, detail, url, answer },
  panel,
}: {
  item: BriefItem;
  panel: PersonalPanel;
}) {
  // Opens the link outside the window. A failure to open is swallowed on purpose of the empty
  // `catch`, so it causes no unhandled rejection and shows no message.
  const api = usePageApi();
  return (
    <li>
      <div>
        {url ? (
          <LinkButton title={url} onClick={() => void api.openExternal(url).catch(() => {})}>
            {title}
          </LinkButton>
        ) : (
          <span>{title}</span>
        )}
        <small>{detail}</small>
      </div>
      {answer !== undefined && (
        <EventAnswers title={title} answer={answer} onAnswer={(given) => void panel.answer(id, given)} />
      )}
    </li>
  );
}

/**
 * Turns rules, proposals and skill proposals into the same four-part entries, so that one list can
 * draw them all. The `as const` on each entry keeps it a tuple; without it the parts would merge
 * into an array of mixed type that `list` doesn't accept.
 */
function Rules({
  view: { rules, proposals, skillProposals },
  panel,
}: {
  view: PersonalAgentView;
  panel: PersonalPanel;
}) {
  // Needed for skill proposals only: they can't be adopted here, so their button leads to the
  // "routines" page instead. They have no id, and their text serves as the list key.
  const settings = useSettingsPanel();
  // The button's accessible name joins label and text, since many buttons in a list share a
  // visible word such as "Remove".
  const list = (
    entries: readonly (readonly [key: string, text: string, label: string, run: () => void])[],
  ) => (
    <ul className={styles.list}>
      {entries.map(([key, text, label, run]) => (
        <li key={key}>
          <div>{text}</div>
          <Button aria-label={`${label}: ${text}`} onClick={run}>
            {label}
          </Button>
        </li>
      ))}
    </ul>
  );
  return (
    <>
      {proposals.length + skillProposals.length > 0 && (
        <Part title="Proposed">
          {list([
            ...proposals.map(({ id, text }) => [id, text, "Adopt", () => void panel.adopt(id)] as const),
            ...skillProposals.map(
              (text) => [text, text, "Skills", () => settings.showPage("routines")] as const,
            ),
          ])}
        </Part>
      )}
      {rules.length > 0 && (
        <Part title="In force">
          {list(rules.map(({ id, text }) => [id, text, "Remove", () => void panel.remove(id)] as const))}
        </Part>
      )}
    </>
  );
}
