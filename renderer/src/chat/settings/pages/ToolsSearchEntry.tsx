/** Leads from the search of the settings to the tools pages, which have a search of their own. */
import { Button } from "../../../../shared/controls/controls.tsx";
import { settingsPageLabels, toolsPages } from "../model/settingsSearch.ts";
import { useSettingsPanel, useShownSettings } from "../rows/panelContext.ts";
import { SettingRow, SettingsSection } from "../rows/SettingRows.tsx";

export function ToolsSearchEntry() {
  const panel = useSettingsPanel();
  if (!useShownSettings().searching) return null;
  return (
    <SettingsSection id="tools" subtitle="What Mivo can do, and what it can be given.">
      {toolsPages.map(([page]) => (
        <SettingRow key={page} row={page} stacked>
          <Button onClick={() => panel.showPage(page)}>{settingsPageLabels[page]}</Button>
        </SettingRow>
      ))}
    </SettingsSection>
  );
}
