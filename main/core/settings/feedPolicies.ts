/** Whether a delivered feed, or one item of it, is taken over by itself, on request or never. */
import { isRecord } from "../../../common/records.ts";
import type { FeedPolicy } from "../../../common/settings/settings.ts";

export interface ResolvedFeedPolicy {
  policy: Exclude<FeedPolicy, "inherit">;
  source: "item" | "feed" | "global" | "default";
}

const maxKeys = 128;
/** "*", a feed, or a feed and one of its items. */
const policyKey = /^(?:\*|[a-z0-9][a-z0-9._-]{0,63}(?:\/[a-z0-9][a-z0-9._-]{0,63})?)$/;
const policies: readonly unknown[] = ["auto", "manual", "off", "inherit"] satisfies FeedPolicy[];

export function normalizeFeedUpdates(value: unknown): Record<string, FeedPolicy> {
  if (!isRecord(value)) return {};
  const kept = Object.entries(value).filter(
    ([key, policy]) => policyKey.test(key) && policies.includes(policy),
  );
  return Object.fromEntries(kept.slice(0, maxKeys)) as Record<string, FeedPolicy>;
}

/** The policy stored under exactly this key. */
export function feedPolicyOf(choices: Record<string, FeedPolicy>, key: string): FeedPolicy {
  const policy = Object.hasOwn(choices, key) ? choices[key] : undefined;
  return policy && policies.includes(policy) ? policy : "inherit";
}

export function resolveFeedUpdatePolicy(
  choices: Record<string, FeedPolicy>,
  feed: string,
  item?: string,
): ResolvedFeedPolicy {
  const places: [key: string, source: ResolvedFeedPolicy["source"]][] = [
    [feed, "feed"],
    ["*", "global"],
  ];
  if (item) places.unshift([`${feed}/${item}`, "item"]);
  for (const [key, source] of places) {
    const policy = feedPolicyOf(choices, key);
    if (policy !== "inherit") return { policy, source };
  }
  return { policy: "auto", source: "default" };
}
