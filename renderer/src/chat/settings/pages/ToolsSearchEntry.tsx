/** Lead from the search of the settings to pages whose lists it doesn't look into. */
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

export function SkillsSearchEntry() {
  const panel = useSettingsPanel();
  if (!useShownSettings().searching) return null;
  return (
    <SettingsSection id="routines" subtitle="Tools you grew.">
      <SettingRow stacked>
        <Button onClick={() => panel.showPage("routines")}>{settingsPageLabels.routines}</Button>
      </SettingRow>
    </SettingsSection>
  );
}
