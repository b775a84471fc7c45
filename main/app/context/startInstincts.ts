import { isDeepStrictEqual } from "node:util";
import {
  type CommunityInstincts,
  createInstinctsCache,
  type TrendingTool,
} from "../../context/instincts/communityInstincts.ts";
import { instinctBucket } from "../../context/instincts/instinctBucket.ts";
import { telemetryConsent } from "../../core/settings/sharing.ts";
import { toolUseCounts } from "../../tools/registry/toolRanking.ts";
import type { MemorySignature } from "../../turn/runners/turnMemory.ts";
import type { MemoryHooks } from "../../turn/runners/turnServices.ts";
import type { NotificationsArea } from "../notifications/startNotifications.ts";
import type { SettingsArea } from "../settings/startSettings.ts";
import type { TelemetryArea } from "../telemetry/startTelemetry.ts";

export interface InstinctsArea {
  /** Which tools were useful in work like this, to the user and, where both sides agreed to share, to others. */
  communityInstinctsFor: NonNullable<MemoryHooks["instincts"]>;
  /** What others make of tools in situations like this one; null where the user doesn't share. */
  ofOthers(signature: MemorySignature): CommunityInstincts | null;
  /** What others use most; nothing where the user doesn't share. */
  trending(): Promise<TrendingTool[]>;
  /** Runs when others have come to judge tools otherwise than was known. */
  onChanged(run: () => void): void;
}

export function startInstincts(
  { store, changes }: SettingsArea,
  telemetry: Pick<TelemetryArea, "telemetryUrl">,
  notifications: Pick<NotificationsArea, "noteTrendingChanges">,
): InstinctsArea {
  const communityInstincts = createInstinctsCache();
  const followers: (() => void)[] = [];
  const usageUrl = () => (telemetryConsent(store.load()).toolSafety ? telemetry.telemetryUrl : "");
  const refresh = (bucket?: string) => communityInstincts.refresh({ usageUrl: usageUrl(), bucket });

  async function trending(): Promise<TrendingTool[]> {
    const known = communityInstincts.instincts();
    const judged = await refresh();
    notifications.noteTrendingChanges(communityInstincts.trending());
    if (!isDeepStrictEqual(judged, known)) for (const run of followers) run();
    return communityInstincts.trending();
  }

  void trending();
  changes.on("model client", () => void trending());

  function ofOthers(signature: MemorySignature): CommunityInstincts | null {
    if (!usageUrl()) return null;
    const bucket = instinctBucket(signature);
    const shared = communityInstincts.instinctsFor(bucket);
    // Serves who asks next.
    void refresh(bucket);
    return shared;
  }

  return {
    communityInstinctsFor(signature, precedents) {
      const isWanted = signature && store.load().useCommunityInstincts === true;
      return { local: toolUseCounts(precedents), shared: isWanted ? ofOthers(signature) : null };
    },
    ofOthers,
    trending,
    onChanged: (run) => void followers.push(run),
  };
}
