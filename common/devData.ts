/** What developers of the program see of its records: those on this computer, and those of the makers' services. */

/** "gap": something should be recorded and isn't. "off": a setting says so. "unknown": there is nothing to judge. */
export type FindingSeverity = "ok" | "gap" | "off" | "unknown";

export interface DataFinding {
  id: string;
  title: string;
  severity: FindingSeverity;
  detail: string;
}

/** How many times each kind occurs, the most frequent first. */
export type Counted<Key extends string> = Record<Key, string> & { count: number };

export interface EpisodeUsage {
  total: number;
  /** With a record of what the turn used. */
  measured: number;
  unmeasured: number;
  withTokens: number;
  withoutTokens: number;
  withoutModel: number;
  tokenTotal: number;
  promptTotal: number;
  completionTotal: number;
  approvalWaits: number;
  approvalMs: number;
  oldestTs: number | null;
  newestTs: number | null;
  byOutcome: Counted<"outcome">[];
  byModel: Counted<"model">[];
}

export interface SessionCounts {
  count: number;
  eventTotal: number;
  eventCounts: Record<string, number>;
  rows: { id: string; eventTotal: number; eventCounts: Record<string, number> }[];
}

export interface ObservationCounts {
  total: number;
  withTitle: number;
  titleDenied: number;
  titleUnavailable: number;
  oldestTs: number | null;
  newestTs: number | null;
  byApp: (Counted<"app"> & { withTitle: number })[];
}

export interface DevDataReport {
  now: number;
  episodes: EpisodeUsage;
  sessions: SessionCounts;
  observations: ObservationCounts;
  settings: { sessionModelTrace: boolean; activityHistoryEnabled: boolean; speculation: boolean };
  health: DataFinding[];
}

export interface FeedbackRow {
  id: string;
  createdAt: number | null;
  status: string;
  category: string;
  source: string;
  origin: string;
  description: string;
  beadId: string;
  dismissedReason: string;
  /** The names of what was sent along. */
  diagnostics: string[];
  environment: { appVersion: string; platform: string; arch: string };
  attachments: { key: string; kind: string; contentType: string; bytes: number | null; name: string }[];
  hasScreenshot: boolean;
  hasMessage: boolean;
  crash: { name: string; message: string; process: string } | null;
}

export interface FeedbackInbox {
  table: string | null;
  total: number;
  truncated: boolean;
  withScreenshot: number;
  withMessage: number;
  withAttachments: number;
  crashes: number;
  untriaged: number;
  oldestAt: number | null;
  newestAt: number | null;
  byCategory: Counted<"category">[];
  byStatus: Counted<"status">[];
  bySource: Counted<"source">[];
  byOrigin: Counted<"origin">[];
  rows: FeedbackRow[];
}

export interface ReputationCounters {
  table: string | null;
  total: number;
  truncated: boolean;
  globalCells: number;
  contextCells: number;
  decisions: number;
  autos: number;
  rows: {
    tool: string;
    bucket: string;
    accepts: number;
    rejects: number;
    edits: number;
    autos: number;
    decisions: number;
    acceptRate: number | null;
    updatedAt: number | null;
  }[];
}

export interface UsageRollups {
  bucket: string | null;
  objects: number;
  rows: {
    dt: string;
    activeInstalls: number | null;
    meanL7: number | null;
    medianL7: number | null;
    generatedAt: number | null;
  }[];
}

export interface GlobalDevDataReport {
  now: number;
  profile: string;
  region: string;
  /** All that the user's AWS configuration names. */
  profiles: string[];
  account: string | null;
  identityArn: string | null;
  feedback: FeedbackInbox;
  reputation: ReputationCounters;
  rollups: UsageRollups;
  health: DataFinding[];
}
