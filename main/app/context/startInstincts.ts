import { createInstinctsCache } from "../../context/instincts/communityInstincts.ts";
import { instinctBucket } from "../../context/instincts/instinctBucket.ts";
import { telemetryConsent } from "../../core/settings/sharing.ts";
import { toolUseCounts } from "../../tools/registry/toolRanking.ts";
import type { MemoryHooks } from "../../turn/runners/turnServices.ts";
import type { SettingsArea } from "../settings/startSettings.ts";
import type { TelemetryArea } from "../telemetry/startTelemetry.ts";

/** Which tools were useful in work like this, to the user and, where both sides agreed to share, to others. */
export function startInstincts(
  { store, changes }: SettingsArea,
  telemetry: Pick<TelemetryArea, "usageUrl">,
): NonNullable<MemoryHooks["instincts"]> {
  const community = createInstinctsCache();
  const usageUrl = () => (telemetryConsent(store.load()).toolSafety ? telemetry.usageUrl : "");
  const refresh = (bucket?: string) => void community.refresh({ usageUrl: usageUrl(), bucket });
  refresh();
  changes.on("model client", () => refresh());

  return (signature, precedents) => {
    const local = toolUseCounts(precedents);
    if (!signature || !usageUrl() || store.load().useCommunityInstincts !== true)
      return { local, shared: null };
    const bucket = instinctBucket(signature);
    const shared = community.instinctsFor(bucket);
    // Serves the next turn.
    refresh(bucket);
    return { local, shared };
  };
}
