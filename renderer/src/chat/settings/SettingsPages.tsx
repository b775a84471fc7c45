/** The column of the settings: one page, or what a search finds on all of them. */
import { useEffect, useMemo, useRef } from "react";
import type { SignIn } from "../../../shared/account/signIn.ts";
import { usePageApi } from "../../../shared/state/pageApi.ts";
import { useStore } from "../../../shared/state/store.ts";
import { SkillsPage } from "../skills/SkillsPage.tsx";
import { createSkillsPanel } from "../skills/skillsPanel.ts";
import { type ToolActions, ToolsView } from "../tools/ToolsView.tsx";
import { CustomModelsPage } from "./developer/CustomModelsPage.tsx";
import { LocalDataPage } from "./developer/LocalDataPage.tsx";
import type { ActivityHistoryView } from "./model/activityHistory.ts";
import { createArchivedChats } from "./model/archivedChats.ts";
import { settingsPageLabels, toolsSectionOf } from "./model/settingsNav.ts";
import type { SettingsPanel } from "./model/settingsPanel.ts";
import type { SettingsInView } from "./model/settingsSearch.ts";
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
import { SettingsInViewProvider, SettingsPanelProvider } from "./rows/panelContext.ts";
import { SettingsRecoveryBanner } from "./SettingsRecoveryBanner.tsx";
import styles from "./SettingsScreen.module.css";

/**
 * Besides its own props it takes the tool actions, which the component doesn't use itself but
 * hands on to the tools view.
 */
export interface SettingsPagesProps extends ToolActions {
  panel: SettingsPanel;
  history: ActivityHistoryView;
  /**
   * Worked out by the caller. It tells whether a search is on and whether it finds anything, and
   * it reaches the pages through a provider.
   */
  shown: SettingsInView;
  signIn: SignIn;
  /** A yes/no question. */
  ask(question: string): Promise<boolean>;
}

/**
 * The pages inside the fieldset are all rendered whatever the current page is, and get what is in
 * view from the provider. The skills page and the tools view are different: they are rendered only
 * for their own page and never during a search. They also stand outside the fieldset, so they
 * aren't disabled while the settings load.
 */
export function SettingsPages({ panel, history, shown, signIn, ask, ...toolActions }: SettingsPagesProps) {
  const api = usePageApi();
  // Kept across renders, so that what the archive holds isn't lost each time the settings change.
  // That works only as long as the caller passes the same ask function; a new one builds a new
  // archive.
  const archive = useMemo(() => createArchivedChats(api, ask), [api, ask]);
  // Created here and not where it is shown, so it outlives a visit to another page. The same
  // condition on ask applies.
  const skills = useMemo(() => createSkillsPanel(api, ask), [api, ask]);
  // Until loaded is true, the fieldset disables every control inside it. The item and the user
  // tool errors are only passed on to the tools view.
  const { loaded, page, item, search, recovery, status, userToolErrors } = useStore(panel.store, (state) => ({
    loaded: state.loaded,
    page: state.page,
    item: state.item,
    search: state.search,
    recovery: state.recovery,
    status: state.status,
    userToolErrors: state.userToolErrors,
  }));
  const { searching, anyShown } = shown;
  // Undefined during a search, which takes the tools view off the page even if a tools page was
  // open; it comes back when the search ends.
  const toolsSection = searching ? undefined : toolsSectionOf(page);
  // The element that scrolls, needed for going back to the top.
  const column = useRef<HTMLElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each page begins at its top.
  useEffect(() => {
    // Beginning or ending a search counts as a change of page too. Typing more letters doesn't, so
    // the results keep their scroll position while the search is refined.
    if (column.current) column.current.scrollTop = 0;
  }, [page, searching]);
  return (
    <main ref={column} className={styles.column}>
      <div className={styles.content} data-page={searching ? undefined : page}>
        <h1>{searching ? `Search: “${search.trim()}”` : settingsPageLabels[page]}</h1>
        <SettingsRecoveryBanner recovery={recovery} />
        {/* Nothing can be changed before it is known what there is. */}
        <fieldset disabled={!loaded} className={styles.pages} aria-busy={!loaded}>
          <SettingsPanelProvider value={panel}>
            <SettingsInViewProvider value={shown}>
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
              <CustomModelsPage />
              <LocalDataPage />
            </SettingsInViewProvider>
          </SettingsPanelProvider>
        </fieldset>
        {page === "routines" && !searching && <SkillsPage panel={skills} />}
        {toolsSection && (
          <ToolsView section={toolsSection} {...{ item, userToolErrors, ask }} {...toolActions} />
        )}
        {searching && !anyShown && <p>No settings match “{search.trim()}”.</p>}
        <p role="status" className={styles.status} data-kind={status.kind}>
          {status.text}
        </p>
      </div>
    </main>
  );
}
