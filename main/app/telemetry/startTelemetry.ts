import { makerEndpoints } from "../../../common/makerEndpoints.ts";
import type { StoredEvent } from "../../../common/sessions/sessionEvent.ts";
import { telemetryConsent } from "../../core/settings/sharing.ts";
import type { Program } from "../process/programFrame.ts";
import { audienceOf } from "../settings/audience.ts";
import type { SettingsArea } from "../settings/startSettings.ts";
import { classifyAnalyticsEnvironment } from "./analyticsEnvironment.ts";
import {
  crashFingerprint,
  type ExceptionRecord,
  type FoldHome,
  homeFolder,
  toCrashRecord,
} from "./crashRecord.ts";
import { createTelemetryClient, type TelemetryClient } from "./telemetryClient.ts";
import { pairToolInvocations } from "./toolInvocations.ts";

const flushIntervalMs = 60_000;

export interface TelemetryArea {
  /** Counts one event, if the user agreed to that. Never fails. */
  record(name: string, props?: object): void;
  recordException(record: Partial<ExceptionRecord>): void;
  /** A turn that failed; `place` names whose turn it was, such as "main:chat". */
  recordTurnException(error: unknown, place: string): void;
  associateApiKey(apiKey: string): void;
  associateInternalUser(isInternal: boolean): void;
  /** Watches the events of one turn for the tools that it runs. */
  toolInvocationRecorder(): (event: StoredEvent) => void;
  /** Sends at once what waits, also after the program has begun to end. */
  flush(): Promise<void>;
  /** Where usage is sent to; empty when it is switched off. */
  telemetryUrl: string;
  foldHome: FoldHome;
}

/** What the program counts of its use, and sends with the user's consent. */
export function startTelemetry(
  { shell, env, home, writeLog, atQuit }: Program,
  { store, changes }: SettingsArea,
): TelemetryArea {
  const telemetryUrl = env.MORVANE_MIVO_TELEMETRY_URL ?? makerEndpoints.usage;
  const posthogHost = env.MORVANE_MIVO_POSTHOG_HOST || makerEndpoints.analyticsHost;
  const posthogKey = env.MORVANE_MIVO_POSTHOG_KEY || makerEndpoints.analyticsKey;
  const foldHome = homeFolder(home);
  let client: TelemetryClient = createTelemetryClient();

  /** Begins anew after the user's consent or account changed; what wasn't sent yet is dropped. */
  function buildTelemetry(): void {
    const settings = store.load();
    const consent = telemetryConsent(settings);
    client.stop();
    client = createTelemetryClient({
      enabledPostHog: consent.productAnalytics,
      enabledAws: consent.toolSafety,
      endpoint: telemetryUrl,
      postHog: { host: posthogHost, apiKey: posthogKey },
      appVersion: shell.app.version,
      installId: settings.installId,
      analytics: classifyAnalyticsEnvironment(env, shell.app.isPackaged),
      flushIntervalMs,
      log: writeLog,
    });
    client.associateApiKey(settings.apiKey);
    if (settings.account?.email) {
      client.associateInternalUser(audienceOf(settings.account) === "internal");
    }
  }

  let lastBatch = Promise.resolve();
  buildTelemetry();
  if (store.load().lockedSecrets.length > 0) {
    void store.opened().then(() => client.associateApiKey(store.load().apiKey));
  }
  changes.on("telemetry", buildTelemetry);
  atQuit("telemetry", () => {
    writeLog(`morvane-mivo: usage telemetry at quit — ${JSON.stringify(client.status())}`);
    lastBatch = client.flush();
    client.stop();
  });
  return {
    record: (name, props) => client.record(name, props),
    recordException: (record) => client.recordException(record),
    recordTurnException(error, place) {
      const record = toCrashRecord(error, place, foldHome);
      client.recordException({ ...record, fingerprint: crashFingerprint(record) });
    },
    associateApiKey: (apiKey) => client.associateApiKey(apiKey),
    associateInternalUser: (isInternal) => client.associateInternalUser(isInternal),
    toolInvocationRecorder: () => pairToolInvocations((name, props) => client.record(name, props)),
    async flush() {
      await Promise.all([lastBatch, client.flush()]);
    },
    telemetryUrl,
    foldHome,
  };
}
