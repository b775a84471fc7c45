/** How the program reaches its model. */
import { PairingCode } from "../../../../shared/account/PairingCode.tsx";
import type { SignIn } from "../../../../shared/account/signIn.ts";
import { Button } from "../../../../shared/controls/controls.tsx";
import { CircleCheck } from "../../../../shared/controls/icons.ts";
import { useStore } from "../../../../shared/state/store.ts";
import { modelLabel } from "../../composer/pickerChoices.ts";
import { useSetting, useSettingsPanel } from "../rows/panelContext.ts";
import styles from "../rows/SettingRows.module.css";
import {
  CheckboxSetting,
  SelectSetting,
  SettingField,
  SettingRow,
  SettingsSection,
} from "../rows/SettingRows.tsx";

/**
 * Draws the connection section: signing in, the endpoint, the key, the model and two switches.
 * Hints and choices come from the store of the settings panel, while the progress of a sign-in
 * comes from the store of signIn; AccountControl brings the two together. BaseUrlRow hands each
 * keystroke to the panel and tells it separately when to save or take back the text. The row of
 * the key has no control, only a hint.
 */
export function AccountPage({ signIn }: { signIn: SignIn }) {
  const panel = useSettingsPanel();
  const { keyHint, models, resolvedModel } = useStore(panel.store, (state) => ({
    keyHint: state.keyHint,
    models: state.models,
    resolvedModel: state.resolvedModel,
  }));
  // resolvedModel is empty while a model is chosen, or when it isn't known what "Automatic" comes
  // to. The sentence then speaks of a default model instead of ending in a gap.
  const used = resolvedModel ? modelLabel(resolvedModel) : "its default model";
  const alone = models.length <= 1 ? " No other model is published yet." : "";
  // The empty value stands for "Automatic". hintsOf drops empty names from the models, so none can
  // clash with it, and the Set keeps a model that is listed twice from being offered twice.
  return (
    <SettingsSection id="connection" subtitle="How Mivo reaches the Morvane model.">
      <SettingField
        row="account"
        help="Signs in through your browser and stores a secure key on this device."
      >
        <AccountControl signIn={signIn} />
      </SettingField>
      <BaseUrlRow />
      <SettingField row="apiKey" help={keyHint}>
        {null}
      </SettingField>
      <SelectSetting
        field="model"
        help={`Which model Mivo runs a task on unless the task picks its own. “Automatic” pins nothing, so Mivo uses ${used}.${alone}`}
        choices={[
          ["", "Automatic"],
          ...[...new Set(models)].map((model) => [model, modelLabel(model)] as const),
        ]}
        labelOf={modelLabel}
      />
      <CheckboxSetting field="toolsEnabled" />
      <CheckboxSetting field="morvaneReasoning" />
    </SettingsSection>
  );
}

function AccountControl({ signIn }: { signIn: SignIn }) {
  const panel = useSettingsPanel();
  const connected = useStore(panel.store, (state) => state.connected);
  // message is taken out so that it isn't passed on to PairingCode with the rest.
  const { loginState, message: _, ...pairing } = useStore(signIn.store, (state) => state);
  // Checked before connected, so a sign-in under way shows its code and can be cancelled even if
  // there is a key already.
  if (loginState === "pending") {
    return (
      <div className={styles.actions}>
        <PairingCode {...pairing} />
        <Button onClick={signIn.cancel}>Cancel</Button>
      </div>
    );
  }
  if (connected) {
    return (
      <div className={styles.actions}>
        <span className={styles.connected}>
          <CircleCheck size={15} /> Connected
        </span>
        <Button onClick={() => void panel.onDisconnect()}>Disconnect</Button>
      </div>
    );
  }
  // Reached only without a key. The button is disabled while the browser opens, so a second click
  // can't start another sign-in; after an error it works again for a new try.
  return (
    <div className={styles.actions}>
      <Button kind="primary" disabled={loginState === "starting"} onClick={signIn.connect}>
        {loginState === "starting" ? "Opening browser…" : "Connect Morvane account"}
      </Button>
      {loginState === "error" && <span role="alert">Sign-in didn't finish — try again.</span>}
    </div>
  );
}

function BaseUrlRow() {
  const panel = useSettingsPanel();
  const { value, ...state } = useSetting("baseUrl");
  const help = useStore(panel.store, ({ baseHint }) => baseHint);
  return (
    <SettingRow row="baseUrl" htmlFor="setting-baseUrl" help={help} {...state}>
      <input
        id="setting-baseUrl"
        className={styles.field}
        type="text"
        inputMode="url"
        placeholder="https://…"
        autoComplete="off"
        spellCheck={false}
        value={value}
        aria-describedby="setting-baseUrl-help"
        onChange={({ target }) => panel.onSetText("baseUrl", target.value)}
        // The window that loses the focus leaves the box as it is.
        onBlur={({ target }) => document.activeElement !== target && panel.flushText("baseUrl")}
        onKeyDown={({ key, nativeEvent }) => {
          // While an input method is composing, Enter accepts its suggestion and Escape dismisses
          // it. Without this return those keys would also save or revert the address.
          if (nativeEvent.isComposing) return;
          if (key === "Enter") panel.flushText("baseUrl");
          if (key === "Escape") panel.revert("baseUrl");
        }}
      />
    </SettingRow>
  );
}
