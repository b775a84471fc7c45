/** Lead from the search of the settings to pages whose lists it doesn't look into. */
import { Button } from "../../../../shared/controls/controls.tsx";
import { settingsPageLabels, toolsPages } from "../model/settingsNav.ts";
import { useSettingsPanel, useShownSettings } from "../rows/panelContext.ts";
import { SettingField, SettingsSection } from "../rows/SettingRows.tsx";

export function ToolsSearchEntry() {
  const panel = useSettingsPanel();
  if (!useShownSettings().searching) return null;
  return (
    <SettingsSection id="tools" subtitle="What Mivo can do, and what it can be given.">
      {toolsPages.map(([page]) => (
        <SettingField key={page} row={page}>
          <Button onClick={() => panel.showPage(page)}>{settingsPageLabels[page]}</Button>
        </SettingField>
      ))}
    </SettingsSection>
  );
}

export function SkillsSearchEntry() {
  const panel = useSettingsPanel();
  if (!useShownSettings().searching) return null;
  return (
    <SettingsSection id="routines" subtitle="Tools you grew.">
      <SettingField>
        <Button onClick={() => panel.showPage("routines")}>{settingsPageLabels.routines}</Button>
      </SettingField>
    </SettingsSection>
  );
}
