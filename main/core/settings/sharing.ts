/** What of the user's work may leave the machine besides the requests themselves. */
import type { UnknownRecord } from "../../../common/records.ts";
import { boolSetting } from "../../../common/settings/settingReaders.ts";
import type { StoredSettings } from "../../../common/settings/settings.ts";

type Sharing = Pick<StoredSettings, "shareModelImprovement" | "shareProductAnalytics" | "shareToolSafety">;

const shareKeys = ["shareModelImprovement", "shareProductAnalytics", "shareToolSafety"] as const;

/** The three consents. One stored key makes the absent ones a no; the older single key counts without any. */
export function sharingConsent(record: UnknownRecord): Sharing {
  const read = (key: string) => boolSetting(record, key, false);
  if (shareKeys.some((key) => Object.hasOwn(record, key))) {
    return {
      shareModelImprovement: read("shareModelImprovement"),
      shareProductAnalytics: read("shareProductAnalytics"),
      shareToolSafety: read("shareToolSafety"),
    };
  }
  const consent = !Object.hasOwn(record, "telemetryEnabled") || record.telemetryEnabled === true;
  return { shareModelImprovement: false, shareProductAnalytics: consent, shareToolSafety: consent };
}

export interface TelemetryConsent {
  productAnalytics: boolean;
  toolSafety: boolean;
  screenContext: boolean;
}

/** Nothing is consented to before the user has been asked. */
export function telemetryConsent(settings: object): TelemetryConsent {
  const record = settings as UnknownRecord;
  const shares = (key: string) => boolSetting(record, key, false);
  const prompted = boolSetting(record, "telemetryPrompted", false);
  const toolSafety = prompted && shares("shareToolSafety");
  return {
    productAnalytics: prompted && shares("shareProductAnalytics"),
    toolSafety,
    screenContext: toolSafety && shares("shareScreenContext"),
  };
}
