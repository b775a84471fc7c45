/** The settings, which take the place of everything else in the window while they are open. */
import { type ReactNode, useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import type { SignIn } from "../../../shared/account/signIn.ts";
import { Button, IconButton } from "../../../shared/controls/controls.tsx";
import { ArrowLeft, MessageSquareWarning, Settings } from "../../../shared/controls/icons.ts";
import { usePageApi } from "../../../shared/state/pageApi.ts";
import { useStore } from "../../../shared/state/store.ts";
import { CaptionButtons } from "../titleBar/CaptionButtons.tsx";
import type { ToolActions } from "../tools/ToolsView.tsx";
import { createActivityHistoryView } from "./model/activityHistory.ts";
import { announcementSettingKeys } from "./model/settingsForm.ts";
import type { SettingsOpening } from "./model/settingsNav.ts";
import { createSettingsPanel } from "./model/settingsPanel.ts";
import { settingsInView } from "./model/settingsSearch.ts";
import { Tooltip } from "./rows/Tooltip.tsx";
import { SettingsNav } from "./SettingsNav.tsx";
import { SettingsPages } from "./SettingsPages.tsx";
import styles from "./SettingsScreen.module.css";

/**
 * Width in CSS pixels below which the navigation collapses. The comparison is strict, so 819 is
 * narrow and 820 is not.
 */
const narrowPx = 820;

/**
 * What ToolActions adds is not used by the screen itself: it is gathered in the rest parameter and
 * handed on to SettingsPages.
 */
export interface SettingsScreenProps extends ToolActions {
  /** Another record each time that somebody asks for a page. */
  opening: SettingsOpening;
  signIn: SignIn;
  /** A yes/no question. */
  ask(question: string): Promise<boolean>;
  onBack(): void;
  onFeedback(): void;
  /** What waits for the user behind this screen. */
  pendingDecision?: ReactNode;
}

export function SettingsScreen({
  opening,
  signIn,
  ask,
  onBack,
  onFeedback,
  pendingDecision,
  ...toolActions
}: SettingsScreenProps) {
  const api = usePageApi();
  // The panel and the history are built together and live as long as api and ask stay the same. A
  // caller must therefore keep ask stable between renders, since a new function would build a new
  // panel with a new store.
  const { panel, history } = useMemo(() => {
    const history = createActivityHistoryView(api, ask);
    // Answers the function that cancels the timer, so that the panel can drop or postpone an
    // action without knowing about setTimeout.
    const schedule = (action: () => void, ms: number) => {
      const timer = setTimeout(action, ms);
      return () => clearTimeout(timer);
    };
    // The panel is given history.read bare. That works because read uses the api and store it
    // closes over and not "this".
    return {
      panel: createSettingsPanel({ api, schedule, ask, onActivityHistorySaved: history.read }),
      history,
    };
  }, [api, ask]);
  // What start returns becomes the cleanup, run on unmount or before another panel is started.
  useEffect(() => panel.start(), [panel]);
  // A layout effect runs before the browser paints, so the page that was asked for replaces the
  // earlier one without a flash. It also runs before the effect above, so on mount showPage comes
  // before start. It depends on the identity of opening, so asking twice for the same page takes
  // the user there twice.
  useLayoutEffect(() => panel.showPage(opening.page, opening.item), [panel, opening]);
  const body = useRef<HTMLDivElement>(null);
  const isNarrow = useIsNarrow(body);
  const { page, search, missing, announcesOthers } = useStore(panel.store, (state) => ({
    page: state.page,
    search: state.search,
    missing: state.missingPages,
    announcesOthers: state.form.liveAnnounceExternalJobs,
  }));
  // The keys of announcementSettingKeys count as missing rows while liveAnnounceExternalJobs is
  // off; once it is on, that list is empty and they can be shown.
  const shown = useMemo(
    () =>
      settingsInView(page, search, { pages: missing, rows: announcesOthers ? [] : announcementSettingKeys }),
    [page, search, missing, announcesOthers],
  );

  return (
    <div className={styles.screen}>
      <header className={styles.head}>
        <Tooltip label="Close settings (Esc)" side="right">
          <Button onClick={onBack}>
            <ArrowLeft size={15} /> Back
          </Button>
        </Tooltip>
        <b>
          <Settings size={15} /> Settings
        </b>
        <span className={styles.headEnd}>
          <IconButton label="Send feedback" onClick={onFeedback}>
            <MessageSquareWarning size={15} />
          </IconButton>
          <CaptionButtons />
        </span>
      </header>
      {pendingDecision}
      <div ref={body} className={styles.body}>
        <SettingsNav
          activeCat={page}
          search={search}
          searching={shown.searching}
          collapsed={isNarrow}
          missing={missing}
          onSearch={panel.setSearch}
          onSelect={(page) => panel.showPage(page)}
        />
        <SettingsPages {...{ panel, history, shown, signIn, ask }} {...toolActions} />
      </div>
    </div>
  );
}

/**
 * Measures the element and not the window. The answer is false until the observer first reports,
 * which it does soon after observe. The ref object never changes, so the effect looks at the
 * element once after mount: the element has to be there by then and must not be swapped later.
 */
function useIsNarrow(element: { current: HTMLElement | null }): boolean {
  const [isNarrow, setNarrow] = useState(false);
  useEffect(() => {
    // Without ResizeObserver the layout simply stays wide.
    if (!element.current || typeof ResizeObserver === "undefined") return;
    // A missing entry falls back to narrowPx, which is not below itself and so counts as wide.
    const observer = new ResizeObserver(([entry]) =>
      setNarrow((entry?.contentRect.width ?? narrowPx) < narrowPx),
    );
    observer.observe(element.current);
    return () => observer.disconnect();
  }, [element]);
  return isNarrow;
}
