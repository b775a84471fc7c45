import { createInstinctsCache, type TrendingTool } from "../../context/instincts/communityInstincts.ts";
import { instinctBucket } from "../../context/instincts/instinctBucket.ts";
import { telemetryConsent } from "../../core/settings/sharing.ts";
import { toolUseCounts } from "../../tools/registry/toolRanking.ts";
import type { MemoryHooks } from "../../turn/runners/turnServices.ts";
import type { NotificationsArea } from "../notifications/startNotifications.ts";
import type { SettingsArea } from "../settings/startSettings.ts";
import type { TelemetryArea } from "../telemetry/startTelemetry.ts";

export interface InstinctsArea {
  /** Which tools were useful in work like this, to the user and, where both sides agreed to share, to others. */
  forTurn: NonNullable<MemoryHooks["instincts"]>;
  /** What others use most; nothing where the user doesn't share. */
  trending(): Promise<TrendingTool[]>;
}

export function startInstincts(
  { store, changes }: SettingsArea,
  telemetry: Pick<TelemetryArea, "usageUrl">,
  notifications: Pick<NotificationsArea, "noteTrendingChanges">,
): InstinctsArea {
  const community = createInstinctsCache();
  const usageUrl = () => (telemetryConsent(store.load()).toolSafety ? telemetry.usageUrl : "");
  const refresh = (bucket?: string) => community.refresh({ usageUrl: usageUrl(), bucket });

  async function trending(): Promise<TrendingTool[]> {
    await refresh();
    notifications.noteTrendingChanges(community.trending());
    return community.trending();
  }

  void trending();
  changes.on("model client", () => void trending());

  const forTurn: InstinctsArea["forTurn"] = (signature, precedents) => {
    const local = toolUseCounts(precedents);
    if (!signature || !usageUrl() || store.load().useCommunityInstincts !== true)
      return { local, shared: null };
    const bucket = instinctBucket(signature);
    const shared = community.instinctsFor(bucket);
    // Serves the next turn.
    void refresh(bucket);
    return { local, shared };
  };
  return { forTurn, trending };
}
