import { LinkButton } from "../../../shared/controls/controls.tsx";
import { voiceSettingsLabel } from "../../../shared/voice/dictationClient.ts";

/** A message in which the name of the voice settings leads there. */
export function VoiceSettingsMessage({
  message,
  onOpenVoiceSettings,
}: {
  message: string;
  onOpenVoiceSettings: () => void;
}) {
  const at = message.indexOf(voiceSettingsLabel);
  if (at < 0) return message;
  return (
    <>
      {message.slice(0, at)}
      <LinkButton onClick={onOpenVoiceSettings}>{voiceSettingsLabel}</LinkButton>
      {message.slice(at + voiceSettingsLabel.length)}
    </>
  );
}
