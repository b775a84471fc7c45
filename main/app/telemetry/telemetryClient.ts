/** Counts what the program does, as far as the user agreed to that, and sends it in batches. */
import { createHash } from "node:crypto";
import { errorText } from "../../../common/records.ts";
import { tokenPrefixes } from "../../../common/settings/tokenPrefixes.ts";
import { type AnalyticsBatch, toAnalyticsBatch } from "./analyticsBatch.ts";
import type { AnalyticsEnvironment } from "./analyticsEnvironment.ts";
import { type ExceptionRecord, toExceptionRecord } from "./crashRecord.ts";
import { postAnalyticsBatch, postUsageBatch, type UsageBatch } from "./telemetryPosts.ts";
import { type BufferedEntry, sanitizeTelemetryProps, type TelemetryProps } from "./usageEvents.ts";

/**
 * Everything may be left out. A client made without options has both services off and buffers
 * nothing, which lets startTelemetry hold one before it has read the settings.
 */
export interface TelemetryClientOptions {
  enabledPostHog?: boolean;
  enabledAws?: boolean;
  /** Of the usage batches. */
  endpoint?: string;
  appVersion?: string;
  installId?: string;
  post?: (endpoint: string, batch: UsageBatch) => Promise<void>;
  postHog?: { host: string; apiKey: string };
  postHogPost?: (host: string, batch: AnalyticsBatch, log: (text: string) => void) => Promise<void>;
  now?: () => number;
  analytics?: AnalyticsEnvironment;
  /** Sends what waits as soon as there are this many events; 0: never for their number. */
  maxBatch?: number;
  /** How often what waits is sent; 0: never by time. */
  flushIntervalMs?: number;
  log?: (text: string) => void;
}

/**
 * "unconfigured" means that the user agreed but the endpoint or the key is lacking.
 */
type Readiness = "ready" | "unconfigured" | "off";

/**
 * The sent and failed counts and lastError concern usage posts alone; analytics posts don't change
 * them. lastFlushAt is when a flush began, whatever came of it.
 */
export interface TelemetryStatus {
  aws: Readiness;
  postHog: Readiness;
  buffered: number;
  eventsSent: number;
  batchesSent: number;
  batchesFailed: number;
  lastError: string | null;
  lastFlushAt: number | null;
}

export interface TelemetryClient {
  record(name: string, props?: object): void;
  recordException(record: Partial<ExceptionRecord>): void;
  associateApiKey(key: unknown): void;
  associateInternalUser(isInternal: unknown): void;
  flush(): Promise<void>;
  status(): TelemetryStatus;
  /** Ends the timer; what is buffered stays unsent. */
  stop(): void;
}

export function createTelemetryClient({
  enabledPostHog = false,
  enabledAws = false,
  endpoint = "",
  appVersion = "",
  installId = "",
  post = postUsageBatch,
  postHog,
  postHogPost = postAnalyticsBatch,
  now = Date.now,
  analytics = { environment: "test", exclusionReason: "unclassified" },
  maxBatch = 50,
  flushIntervalMs = 0,
  log = () => {},
}: TelemetryClientOptions = {}): TelemetryClient {
  // The two services are independent: either can be ready without the other, and entries are
  // buffered as soon as one is.
  const sendsUsage = enabledAws && endpoint !== "";
  const sendsAnalytics = enabledPostHog && Boolean(postHog?.apiKey);
  const isActive = sendsUsage || sendsAnalytics;
  const counts = { eventsSent: 0, batchesSent: 0, batchesFailed: 0 };
  let buffer: BufferedEntry[] = [];
  let lastError: string | null = null;
  let lastFlushAt: number | null = null;

  if (enabledAws && !sendsUsage) {
    log(
      "morvane-mivo: usage telemetry is opted in but no collector endpoint is configured (MORVANE_MIVO_TELEMETRY_URL is unset), so no usage batch will ever be sent.",
    );
  }
  // unref keeps the timer from holding the process open.
  const timer =
    isActive && flushIntervalMs > 0 ? setInterval(() => void flush(), flushIntervalMs).unref() : undefined;

  function add(entry: BufferedEntry): void {
    buffer.push(entry);
    // Nobody waits for this flush. It empties the buffer before it returns, so the next entry
    // starts a new batch.
    if (maxBatch > 0 && buffer.length >= maxBatch) void flush();
  }

  function setPerson(person: TelemetryProps): void {
    // Without an install id the event would go out as "anonymous" and mix the properties of
    // unrelated installations.
    if (sendsAnalytics && installId) add({ name: "$set", props: {}, ts: now(), person });
  }

  async function sendUsage(entries: readonly BufferedEntry[]): Promise<void> {
    // Exceptions and person properties are meant for analytics only, so a buffer of nothing else
    // causes no usage post.
    const events = entries.filter(({ exception, person }) => !exception && !person);
    if (!sendsUsage || events.length === 0) return;
    try {
      await post(endpoint, { installId, appVersion, events });
      counts.eventsSent += events.length;
      counts.batchesSent++;
    } catch (error) {
      lastError = errorText(error);
      // The old count is compared: the first failure sees 0 and is logged, later ones only update
      // lastError and the count. Nothing is rethrown, so analytics still gets its batch.
      if (counts.batchesFailed++ > 0) return;
      log(
        `morvane-mivo: usage telemetry POST to ${endpoint} failed (${lastError}); batches are being dropped.`,
      );
    }
  }

  async function flush(): Promise<void> {
    if (!isActive || buffer.length === 0) return;
    // The buffer is swapped before the first await. Entries recorded meanwhile wait for the next
    // flush, two overlapping flushes can't send the same entry, and stop may follow at once.
    // Entries of a failed post aren't put back.
    const entries = buffer;
    buffer = [];
    lastFlushAt = now();
    await sendUsage(entries);
    if (!sendsAnalytics || !postHog) return;
    const batch = toAnalyticsBatch(entries, { apiKey: postHog.apiKey, installId, appVersion, analytics });
    // A rejection is swallowed here, so flush doesn't fail because of analytics.
    await postHogPost(postHog.host, batch, log).catch(() => {});
  }

  return {
    record(name, props) {
      if (isActive && name) add({ name: String(name), props: sanitizeTelemetryProps(props), ts: now() });
    },
    recordException(record) {
      // Without analytics nobody would take the exception, so it isn't even buffered.
      const exception = sendsAnalytics ? toExceptionRecord(record) : null;
      if (exception) add({ name: "$exception", props: {}, ts: now(), exception });
    },
    associateApiKey(key) {
      // Keys with another prefix are ignored, as is the empty key of a user who has none.
      if (typeof key !== "string" || !key.startsWith(tokenPrefixes.apiKey)) return;
      setPerson({ api_key_digest: createHash("sha256").update(key).digest("hex") });
    },
    associateInternalUser(isInternal) {
      if (typeof isInternal === "boolean") setPerson({ internal_user: isInternal });
    },
    flush,
    status: () => ({
      aws: sendsUsage ? "ready" : enabledAws ? "unconfigured" : "off",
      postHog: sendsAnalytics ? "ready" : enabledPostHog ? "unconfigured" : "off",
      buffered: buffer.length,
      ...counts,
      lastError,
      lastFlushAt,
    }),
    // Only the timer ends: a later flush would still send what is buffered. Without a timer this
    // does nothing.
    stop: () => clearInterval(timer),
  };
}
