/** The settings, which take the place of everything else in the window while they are open. */
import { type ReactNode, useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import type { SignIn } from "../../../shared/account/signIn.ts";
import { Button, IconButton } from "../../../shared/controls/controls.tsx";
import { ArrowLeft, MessageSquareWarning, Settings } from "../../../shared/controls/icons.ts";
import { usePageApi } from "../../../shared/state/pageApi.ts";
import { useStore } from "../../../shared/state/store.ts";
import { SkillsPage } from "../skills/SkillsPage.tsx";
import { createSkillsPanel } from "../skills/skillsPanel.ts";
import { CaptionButtons } from "../titleBar/CaptionButtons.tsx";
import { type ToolActions, ToolsView } from "../tools/ToolsView.tsx";
import { CustomModelsPage } from "./developer/CustomModelsPage.tsx";
import { LocalDataPage } from "./developer/LocalDataPage.tsx";
import { createActivityHistoryView } from "./model/activityHistory.ts";
import { createArchivedChats } from "./model/archivedChats.ts";
import { createSettingsPanel } from "./model/settingsPanel.ts";
import {
  announcementRows,
  type SettingsOpening,
  settingsPageLabels,
  shownSettings,
  toolsSectionOf,
} from "./model/settingsSearch.ts";
import { AccountPage } from "./pages/AccountPage.tsx";
import { ArchivePage } from "./pages/ArchivePage.tsx";
import { CustomizationPage } from "./pages/CustomizationPage.tsx";
import { DelegationPage } from "./pages/DelegationPage.tsx";
import { PrivacyPage } from "./pages/PrivacyPage.tsx";
import { ProactivePage } from "./pages/ProactivePage.tsx";
import { RemotePage } from "./pages/RemotePage.tsx";
import { SafetyPage } from "./pages/SafetyPage.tsx";
import { ShortcutsPage } from "./pages/ShortcutsPage.tsx";
import { SkillsSearchEntry, ToolsSearchEntry } from "./pages/ToolsSearchEntry.tsx";
import { TriggersPage } from "./pages/TriggersPage.tsx";
import { VoicePage } from "./pages/VoicePage.tsx";
import { SettingsPanelProvider, ShownSettingsProvider } from "./rows/panelContext.ts";
import { Tooltip } from "./rows/Tooltip.tsx";
import { SettingsNav } from "./SettingsNav.tsx";
import { SettingsRecoveryBanner } from "./SettingsRecoveryBanner.tsx";
import styles from "./SettingsScreen.module.css";

const narrowPx = 820;

export interface SettingsScreenProps {
  /** Another record each time that somebody asks for a page. */
  opening: SettingsOpening;
  signIn: SignIn;
  /** A yes/no question. */
  ask(question: string): Promise<boolean>;
  toolActions: ToolActions;
  onBack(): void;
  onFeedback(): void;
  /** What waits for the user behind this screen. */
  pendingDecision?: ReactNode;
}

export function SettingsScreen({
  opening,
  signIn,
  ask,
  toolActions,
  onBack,
  onFeedback,
  pendingDecision,
}: SettingsScreenProps) {
  const api = usePageApi();
  const { panel, archive, history, skills } = useMemo(() => {
    const history = createActivityHistoryView(api, ask);
    const schedule = (action: () => void, ms: number) => {
      const timer = setTimeout(action, ms);
      return () => clearTimeout(timer);
    };
    return {
      panel: createSettingsPanel({ api, schedule, ask, onActivityHistorySaved: history.read }),
      history,
      archive: createArchivedChats(api, ask),
      skills: createSkillsPanel(api, ask),
    };
  }, [api, ask]);
  useEffect(() => panel.start(), [panel]);
  useLayoutEffect(() => panel.showPage(opening.page, opening.item), [panel, opening]);
  const body = useRef<HTMLDivElement>(null);
  const isNarrow = useIsNarrow(body);
  const { loaded, page, item, search, recovery, status, missing, announcesOthers } = useStore(
    panel.store,
    (state) => ({
      loaded: state.loaded,
      page: state.page,
      item: state.item,
      search: state.search,
      recovery: state.recovery,
      status: state.status,
      missing: state.missingPages,
      announcesOthers: state.form.liveAnnounceExternalJobs,
    }),
  );
  const shown = useMemo(
    () => shownSettings(page, search, { pages: missing, rows: announcesOthers ? [] : announcementRows }),
    [page, search, missing, announcesOthers],
  );
  const toolsSection = shown.searching ? undefined : toolsSectionOf(page);
  const column = useRef<HTMLElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each page begins at its top.
  useEffect(() => {
    if (column.current) column.current.scrollTop = 0;
  }, [page, shown.searching]);

  return (
    <div className={styles.screen}>
      <header className={styles.head}>
        <Tooltip label="Close settings (Esc)">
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
          page={page}
          search={search}
          collapsed={isNarrow}
          missing={missing}
          onSearch={panel.setSearch}
          onSelect={(page) => panel.showPage(page)}
        />
        <main ref={column} className={styles.column}>
          <div className={styles.content}>
            <h1>{shown.searching ? `Search: “${search.trim()}”` : settingsPageLabels[page]}</h1>
            <SettingsRecoveryBanner recovery={recovery} />
            {/* Nothing can be changed before it is known what there is. */}
            <fieldset disabled={!loaded} className={styles.pages} aria-busy={!loaded}>
              <SettingsPanelProvider value={panel}>
                <ShownSettingsProvider value={shown}>
                  <AccountPage signIn={signIn} />
                  <RemotePage />
                  <SafetyPage />
                  <ProactivePage />
                  <CustomizationPage />
                  <ToolsSearchEntry />
                  <TriggersPage />
                  <SkillsSearchEntry />
                  <DelegationPage />
                  <VoicePage />
                  <ShortcutsPage onOpenTool={(tool) => panel.showPage("tools:installed", tool)} />
                  <ArchivePage archive={archive} />
                  <PrivacyPage history={history} />
                  {!missing.includes("dev:models") && <CustomModelsPage />}
                  {!missing.includes("dev:data") && <LocalDataPage />}
                </ShownSettingsProvider>
              </SettingsPanelProvider>
            </fieldset>
            {page === "routines" && !shown.searching && <SkillsPage panel={skills} />}
            {toolsSection && <ToolsView section={toolsSection} item={item} ask={ask} actions={toolActions} />}
            {shown.searching && shown.sections.size === 0 && <p>No settings match “{search.trim()}”.</p>}
            <p role="status" className={styles.status} data-kind={status.kind}>
              {status.text}
            </p>
          </div>
        </main>
      </div>
    </div>
  );
}

function useIsNarrow(element: { current: HTMLElement | null }): boolean {
  const [isNarrow, setNarrow] = useState(false);
  useEffect(() => {
    if (!element.current || typeof ResizeObserver === "undefined") return;
    const observer = new ResizeObserver(([entry]) =>
      setNarrow((entry?.contentRect.width ?? narrowPx) < narrowPx),
    );
    observer.observe(element.current);
    return () => observer.disconnect();
  }, [element]);
  return isNarrow;
}
