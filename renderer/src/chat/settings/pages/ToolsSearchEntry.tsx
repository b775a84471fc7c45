/** Lead from the search of the settings to pages whose lists it doesn't look into. */
import { Button } from "../../../../shared/controls/controls.tsx";
import { type SettingsPageId, settingsPageLabels, toolsPages } from "../model/settingsNav.ts";
import { settingsPageIcons } from "../rows/pageIcons.ts";
import { useSettingsInView, useSettingsPanel } from "../rows/panelContext.ts";
import { SettingField, SettingsSection } from "../rows/SettingRows.tsx";

/**
 * Each field carries its page id as its row, so the search filters the buttons one by one, while
 * the section as a whole goes by “tools”.
 */
export function ToolsSearchEntry() {
  if (!useSettingsInView().searching) return null;
  return (
    <SettingsSection id="tools" subtitle="What Mivo can do, and what it can be given.">
      {toolsPages.map(([page]) => (
        <SettingField key={page} row={page}>
          <PageButton page={page} />
        </SettingField>
      ))}
    </SettingsSection>
  );
}

/**
 * The field has no row id, so its button is there whenever the section itself is found.
 */
export function SkillsSearchEntry() {
  if (!useSettingsInView().searching) return null;
  return (
    <SettingsSection id="routines" subtitle="Tools you grew.">
      <SettingField>
        <PageButton page="routines" />
      </SettingField>
    </SettingsSection>
  );
}

/**
 * Icon, label and destination are all looked up by the same page id, so the three can't disagree.
 * showPage does the moving.
 */
function PageButton({ page }: { page: SettingsPageId }) {
  const panel = useSettingsPanel();
  const Icon = settingsPageIcons[page];
  return (
    <Button onClick={() => panel.showPage(page)}>
      <Icon size={14} /> {settingsPageLabels[page]}
    </Button>
  );
}
