/** How fast replies are read aloud. */
import { clamp } from "../records.ts";
import { settingLimits, settingsStoreDefaults } from "./settingDefaults.ts";

export const speakRateChoices: readonly number[] = [0.5, 0.75, 1, 1.25, 1.5, 1.75, 2, 2.5, 3];

/** Any value as a rate that can be played. */
export function clampSpeakRate(value: unknown): number {
  const rate = Number(value);
  if (!Number.isFinite(rate) || rate <= 0) return settingsStoreDefaults.voiceSpeakRate;
  const { min, max } = settingLimits.voiceSpeakRate;
  return Math.round(clamp(rate, min, max) * 100) / 100;
}

/** Such as "1.25×". */
export function formatSpeakRate(rate: unknown): string {
  return `${clampSpeakRate(rate)}×`;
}

/** The choices, with the present rate among them. */
export function speakRateOptions(current: unknown): number[] {
  return [...new Set([...speakRateChoices, clampSpeakRate(current)])].sort((one, other) => one - other);
}
