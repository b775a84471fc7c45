/** Dictation, spoken replies, Live, and the key of the service behind them. */
import { settingLimits } from "../../../../../common/settings/settingDefaults.ts";
import { formatSpeakRate, speakRateOptions } from "../../../../../common/settings/speakRate.ts";
import { useStore } from "../../../../shared/state/store.ts";
import { useSetting, useSettingsInView, useSettingsPanel } from "../rows/panelContext.ts";
import styles from "../rows/SettingRows.module.css";
import { CheckboxSetting, SelectSetting, SettingRow, SettingsSection } from "../rows/SettingRows.tsx";

const consoleAddress = "console.deepgram.com";

/**
 * The Live rows are not a section of their own but stand in the “voice” card under a heading that
 * is itself a child of the card. The key is in a second section, which a search can find
 * separately.
 */
export function VoicePage() {
  return (
    <>
      <SettingsSection
        id="voice"
        subtitle="Talk to Mivo: dictation runs each task as you finish saying it, and spoken replies read the result back."
      >
        <CheckboxSetting field="voiceEnabled" />
        <CheckboxSetting field="dictationAutoSend" />
        <CheckboxSetting field="voiceReplies" />
        <SpeakRateRow />
        <SpeakVoiceRow />
        <LiveHeading />
        <CheckboxSetting field="liveAutoApproveReads" />
        <IdleTimeoutRow />
        <CheckboxSetting field="liveAnnounceExternalJobs" />
        <CheckboxSetting field="liveAnnounceExternalAgents" />
        <CheckboxSetting field="liveAnnounceExternalWatches" />
      </SettingsSection>
      <SettingsSection
        id="voiceProvider"
        subtitle="Voice uses Deepgram for speech-to-text and spoken replies. That is a different company from the one behind Mivo's own model, with its own account and its own key."
      >
        <VoiceKeyRow />
      </SettingsSection>
    </>
  );
}

/**
 * Choices are made with String(rate), and SelectSetting compares them strictly with the stored
 * text. The rate 1.5 matches “1.5”, whereas a value of “1.50” would match none and be added as an
 * extra option that can't be chosen. The current value is passed to speakRateOptions as well.
 */
function SpeakRateRow() {
  const { value } = useSetting("voiceSpeakRate");
  return (
    <SelectSetting
      field="voiceSpeakRate"
      help="How fast spoken replies are read. You can change this while a reply is playing; the new speed becomes your default."
      choices={speakRateOptions(value).map((rate) => [String(rate), formatSpeakRate(rate)])}
    />
  );
}

/**
 * Becomes a picker only when there is a choice to make; otherwise it shows the one voice's label,
 * or “Provider default” when the list is empty.
 */
function SpeakVoiceRow() {
  const panel = useSettingsPanel();
  const voices = useStore(panel.store, (state) => state.voices);
  const { value, ...state } = useSetting("voiceSpeakVoice");
  // Also decides whether there is an htmlFor. Without a select the label would point at nothing,
  // so the id is left out, and the help then gets no id either.
  const canChoose = voices.length > 1;
  // With no voice stored, the select shows the first one as chosen. That is display only: nothing
  // is saved until the user picks a voice. Picking stores it at once through onSetNow.
  return (
    <SettingRow
      row="voiceSpeakVoice"
      htmlFor={canChoose ? "setting-voiceSpeakVoice" : undefined}
      help={
        canChoose
          ? "Which voice reads replies aloud. Changing it while a reply is playing takes effect at the next sentence."
          : "Your speech provider publishes one voice to Mivo, so there is nothing to choose yet. A picker appears here, and on the player, as soon as it publishes more."
      }
      {...state}
    >
      {canChoose ? (
        <select
          id="setting-voiceSpeakVoice"
          className={styles.field}
          value={value || voices[0]?.id}
          aria-describedby="setting-voiceSpeakVoice-help"
          onChange={({ target }) => panel.onSetNow("voiceSpeakVoice", target.value)}
        >
          {voices.map(({ id, label }) => (
            <option key={id} value={id}>
              {label}
            </option>
          ))}
        </select>
      ) : (
        (voices[0]?.label ?? "Provider default")
      )}
    </SettingRow>
  );
}

/**
 * Rows hide themselves during a search, but this paragraph isn't a row, so it has to ask the view
 * on its own. When hidden it returns false, which React renders as nothing.
 */
function LiveHeading() {
  const { row } = useSettingsInView();
  const hasRows =
    row("liveAutoApproveReads") || row("liveIdleTimeoutMins") || row("liveAnnounceExternalJobs");
  return hasRows && <p className={`${styles.category} ${styles.row}`}>Live</p>;
}

/**
 * As a text field it reports through onSetText on every change, so unfinished entries such as an
 * empty box reach the panel too.
 */
function IdleTimeoutRow() {
  const panel = useSettingsPanel();
  const { value, ...state } = useSetting("liveIdleTimeoutMins");
  return (
    <SettingRow
      row="liveIdleTimeoutMins"
      htmlFor="setting-liveIdleTimeoutMins"
      help="End a Live conversation after this many minutes of silence."
      {...state}
    >
      <input
        id="setting-liveIdleTimeoutMins"
        className={styles.field}
        type="number"
        {...settingLimits.liveIdleTimeoutMins}
        value={value}
        aria-describedby="setting-liveIdleTimeoutMins-help"
        onChange={({ target }) => panel.onSetText("liveIdleTimeoutMins", target.value)}
      />
    </SettingRow>
  );
}

/**
 * The page learns where the key comes from, never the key itself. The input therefore has no value
 * bound to it: what is typed lives only in the box until it loses focus, and is then handed over
 * whole instead of letter by letter.
 */
function VoiceKeyRow() {
  const panel = useSettingsPanel();
  // While this is empty, “source && missing” yields no help text, so the row doesn't claim that a
  // key is missing before that is known.
  const source = useStore(panel.store, (state) => state.voiceKey);
  // Either origin counts as a key. Any other non-empty source leads to the message about the
  // missing one.
  const isSet = source === "settings" || source === "environment";
  const origin = source === "environment" ? "from DEEPGRAM_API_KEY environment" : "saved here";
  const missing = `No Deepgram key — dictation and spoken replies are off until you add one (${consoleAddress}).`;
  // This row doesn't go through useSetting, so it has no changed or saving mark and is never
  // inactive.
  return (
    <SettingRow
      row="deepgramKey"
      htmlFor="setting-deepgramKey"
      help={isSet ? `A key is set (${origin}). Type a new one to replace it.` : source && missing}
    >
      <input
        id="setting-deepgramKey"
        className={styles.field}
        type="password"
        autoComplete="off"
        spellCheck={false}
        placeholder={isSet ? "•••••••• — leave blank to keep the current key" : "Paste your Deepgram API key"}
        aria-describedby="setting-deepgramKey-help"
        onBlur={async ({ target }) => {
          // A box holding only spaces counts as blank, so leaving it keeps the current key.
          const key = target.value.trim();
          // The window that loses the focus leaves the box as it is.
          if (!key || document.activeElement === target) return;
          // The box is emptied only after the commit has resolved; if it rejects, the typed key
          // stays there to be tried again.
          await panel.onCommitDeepgramKey(key);
          target.value = "";
        }}
      />
    </SettingRow>
  );
}
