/** The small documents that the makers deliver between releases, as the settings show them. */
import type { FeedPolicy } from "./settings.ts";

export type AppliedFeedPolicy = Exclude<FeedPolicy, "inherit">;

/** One revision of one document. */
export interface FeedRelease {
  version: string;
  revision: number;
  notes: string;
  issuedAt: string;
}

export interface FeedEvent extends FeedRelease {
  /** Milliseconds since 1970; 0 when it isn't known. */
  at: number;
  event: "applied" | "withdrawn";
  title: string;
  /** Empty when nothing was replaced. */
  previousVersion: string;
}

export interface FeedRow extends FeedRelease {
  /** "<feed>/<id>" */
  key: string;
  feed: string;
  id: string;
  title: string;
  /** 0 when it isn't installed; its version is empty then, and its revision -1. */
  appliedAt: number;
  /** A newer one that waits for the user. */
  offered: FeedRelease | null;
  status: "off" | "update-available" | "installed" | "available" | "withdrawn";
  policy: AppliedFeedPolicy;
  policySource: "item" | "feed" | "global" | "default";
  /** What the user chose for just this. */
  choice: FeedPolicy;
  /** Newest first. */
  history: FeedEvent[];
}

export interface FeedStatus {
  enabled: boolean;
  /** Milliseconds since 1970; 0 before the first check of this run. */
  lastCheckedAt: number;
  lastError: string;
  globalPolicy: AppliedFeedPolicy;
  feeds: {
    feed: string;
    title: string;
    summary: string;
    policy: AppliedFeedPolicy;
    choice: FeedPolicy;
    items: FeedRow[];
  }[];
}

export interface FeedUpdate {
  status: "applied" | "unavailable" | "error";
  error: string;
}
