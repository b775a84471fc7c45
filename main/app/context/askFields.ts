import { isRecord } from "../../../common/records.ts";
import { instinctBucket } from "../../context/instincts/instinctBucket.ts";
import type { SettingsStore } from "../../core/settings/settingsStore.ts";
import { telemetryConsent } from "../../core/settings/sharing.ts";
import type { MemoryHooks } from "../../turn/runners/turnServices.ts";

/** The kind of an ask, and with the user's consent the kind of screen that it was made on. */
export function createAskFields(
  settings: Pick<SettingsStore, "load">,
): NonNullable<MemoryHooks["askFields"]> {
  return (signature, { screenFeatures }) => ({
    ...(signature && { bucket: instinctBucket(signature) }),
    ...(isRecord(screenFeatures) && telemetryConsent(settings.load()).screenContext && screenFeatures),
  });
}
