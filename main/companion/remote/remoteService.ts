import type { JobRecord } from "../../../common/jobs/jobRecord.ts";
import { errorText, type UnknownRecord } from "../../../common/records.ts";
import type {
  DeviceDescriptor,
  DeviceRole,
  PersonalBrief,
  RemoteStatus,
} from "../../../common/remote/remoteStatus.ts";
import { compositeKey } from "../../../common/text/text.ts";
import type { TurnServices } from "../../turn/runners/turnServices.ts";
import { createSpokenTasks } from "../voice/live/spokenTasks.ts";
import type { VoiceHost } from "../voice/provider/voiceHost.ts";
import {
  createLiveAudioHost,
  type LiveAudioHostOptions,
  type LiveConversation,
  type LiveTaskRunner,
} from "./liveAudioHost.ts";
import { isExecutorRole } from "./protocol/devices.ts";
import { makeFrame, type RelayFrame } from "./protocol/frames.ts";
import { createLink, type RelayLink } from "./relayLink.ts";
import { createRelayTransport, type RelayTransport, type RelayTransportOptions } from "./relayTransport.ts";
import { createRemoteRequests, type RemoteTag } from "./remoteRequests.ts";
import type { ControllerOptions } from "./sessions/controller.ts";
import type { ExecutorOptions } from "./sessions/executor.ts";
import { jobSnapshots } from "./sessions/jobSnapshots.ts";

/** Bursts of changes are told at once. */
const jobsDebounceMs = 250;

/** What the settings say of it; asked for at each use. */
export interface RemoteConfig {
  relayUrl: string;
  managementToken: string;
  deviceId: string;
  deviceName: string;
  /** Others may run tasks here. */
  isSharing: boolean;
}

export interface RemoteServiceOptions
  extends Pick<ExecutorOptions, "onJobAnswer" | "onInvalidFrame">,
    Pick<LiveAudioHostOptions, "destinationClearsBar"> {
  getConfig(): RemoteConfig;
  liveAudio: VoiceHost;
  services: TurnServices;
  platform: string;
  saveAllowlist(rules: string[]): void;
  /** A new token when the relay refused the last one. */
  renewToken(): Promise<string | null>;
  onPresence(): void;
  onError(detail: UnknownRecord): void;
  makeTransport?: (options: RelayTransportOptions) => RelayTransport;
}

export type RemoteService = ReturnType<typeof createRemoteService>;

interface Connection {
  /** What it was made for. */
  key: string;
  token: string;
  transport: RelayTransport;
  link: RelayLink;
  live: ReturnType<typeof createLiveAudioHost>;
}

/** The program's place among the user's devices: it works for them, and tells them how its own work goes. */
export function createRemoteService({
  getConfig,
  liveAudio,
  services,
  platform,
  saveAllowlist,
  renewToken,
  onPresence,
  onError,
  makeTransport = createRelayTransport,
  ...options
}: RemoteServiceOptions) {
  let connection: Connection | null = null;
  let roster: DeviceDescriptor[] = [];
  let jobs: readonly JobRecord[] = [];
  let brief: PersonalBrief | null = null;
  let hasToldJobs = false;
  const pauses = new Map<string, NodeJS.Timeout>();

  const isSharing = () => getConfig().isSharing;
  /** The tasks of the last conversation that another device held. */
  let spoken: { from: string; tasks: ReturnType<typeof createSpokenTasks> } | null = null;
  const remoteTag = (from: string | undefined): RemoteTag => ({
    role: "executor",
    peer: roster.find(({ id }) => id === from)?.name || from || "a device",
    from,
  });
  const requests = createRemoteRequests({
    services,
    saveAllowlist,
    remoteTag,
    onChange: onPresence,
  });

  const ownRole = (): DeviceRole => (isSharing() ? "both" : "controller");

  function ownDevice(): DeviceDescriptor {
    const { deviceId, deviceName, isSharing } = getConfig();
    const canSpeak = isSharing && liveAudio.unavailableReason() === null;
    return {
      id: deviceId,
      name: deviceName || deviceId,
      platform,
      app: "Morvane Mivo",
      role: ownRole(),
      ...(canSpeak && { relayAudio: true }),
    };
  }

  function makeLiveTaskRunner({ conversationId, from, ask }: LiveConversation): LiveTaskRunner {
    const remote = remoteTag(from);
    const tasks = createSpokenTasks({ services, conversationId, remote, ask, onChange: onPresence });
    spoken = { from: remote.peer, tasks };
    return tasks;
  }

  function connectRelay(): void {
    const { relayUrl: url, managementToken: token, deviceName } = getConfig();
    const key = compositeKey(url, deviceName, ownRole());
    if (connection?.key === key) {
      if (connection.token !== token) updateToken(token);
      return;
    }
    const former = leave();
    former?.transport.close();

    // What the tasks of a former connection still have to tell goes by the one after it.
    const send = (frame: RelayFrame) => connection?.transport.send(frame);
    const live = createLiveAudioHost({
      ...liveAudio,
      hostBusy: liveAudio.busy,
      destinationClearsBar: options.destinationClearsBar,
      send,
      allowRemote: isSharing,
      getSettings: services.settings,
      getJobs: () => jobs,
      makeTaskRunner: makeLiveTaskRunner,
    });
    const link = createLink({
      ...options,
      send,
      self: ownDevice,
      allowRemote: isSharing,
      runSession: requests.runRemoteRequest,
      liveAudio: live,
      onError,
      onPresence(devices) {
        roster = devices;
        onPresence();
        tellSoon("jobs", tellJobs);
        if (brief) tellSoon("brief", tellBrief);
        tellSoon("questions", link.askAgain);
      },
    });
    const transport = makeTransport({
      url,
      token,
      hello: link.hello,
      onFrame: link.receive,
      onStateChange: onPresence,
      onSendError: link.sendFailed,
      async onAuthenticationFailed() {
        try {
          const renewed = await renewToken();
          // Storing it may have told the connection already.
          const isNews = connection?.transport === transport && connection.token !== renewed;
          if (renewed && isNews) updateToken(renewed);
        } catch (error) {
          onError({ code: "auth_refresh_failed", error: errorText(error) });
        }
      },
    });
    connection = { key, token, transport, link, live };
    former?.link.close();
  }

  function updateToken(token: string): void {
    if (!connection) return;
    connection.transport.updateToken(token);
    connection.token = token;
  }

  function leave(): Connection | null {
    for (const pause of pauses.values()) clearTimeout(pause);
    pauses.clear();
    const left = connection;
    connection = null;
    roster = [];
    return left;
  }

  function disconnect(): void {
    connection?.link.close();
    leave()?.transport.close();
  }

  function tellSoon(what: string, tell: () => void): void {
    clearTimeout(pauses.get(what));
    pauses.set(what, setTimeout(tell, jobsDebounceMs).unref());
  }

  function tellJobs(): void {
    // Once the devices are there, they are told anyway: until then lists would pile up before what matters.
    if (connection?.transport.connectionState().status !== "connected") return;
    const snapshots = jobSnapshots(jobs, options.destinationClearsBar);
    // An empty list is only news after another one, which a device that was away may still show.
    hasToldJobs ||= snapshots.length > 0;
    if (hasToldJobs) connection.transport.send(makeFrame("jobs.update", { jobs: snapshots }));
  }

  function tellBrief(told = brief): void {
    connection?.transport.send(makeFrame("brief.update", { brief: told }));
  }

  const isConfigured = () => {
    const { relayUrl, managementToken, deviceId } = getConfig();
    return Boolean(relayUrl && managementToken && deviceId);
  };

  function status(): RemoteStatus {
    const state = connection?.transport.connectionState() ?? { status: "closed" as const, error: null };
    return {
      configured: isConfigured(),
      connected: state.status === "connected",
      enabled: isSharing(),
      self: ownDevice(),
      devices: roster,
      executors: roster.filter(({ role }) => isExecutorRole(role)),
      connection: state,
      incoming: [
        ...requests.incoming(),
        ...(spoken?.tasks.running().map((sessionId) => ({ sessionId, from: spoken?.from ?? "" })) ?? []),
      ],
    };
  }

  return {
    status,
    /** Connects as the settings say now, or disconnects. */
    sync(): RemoteStatus {
      if (isConfigured()) connectRelay();
      else disconnect();
      return status();
    },
    close: disconnect,
    /** Others learn whether this device can hear and speak now. */
    followVoice(): void {
      if (!connection) return;
      if (liveAudio.unavailableReason()) connection.live.stopAll();
      connection.transport.send(connection.link.hello());
    },
    /** Steers a task on another device. */
    control(request: Omit<ControllerOptions, "send">) {
      if (!connection) throw new Error("remote: not connected");
      return connection.link.start(request);
    },
    /** Takes a session here, or the relay's id of it. */
    stopIncoming(id: string): void {
      connection?.link.stopIncoming(requests.relayIdOf(id) ?? id);
      spoken?.tasks.stop(id);
    },
    publishJobs(list: readonly JobRecord[]): void {
      jobs = list;
      connection?.live.syncJobs(list);
      tellSoon("jobs", tellJobs);
    },
    /** Interrupts go at once, so that none is lost to the next, and only once. */
    publishBrief(given: PersonalBrief, { isInterrupt = false } = {}): void {
      if (isInterrupt) tellBrief(given);
      else {
        brief = given;
        tellSoon("brief", tellBrief);
      }
    },
    liveAudioActive: () => connection?.live.isActive() ?? false,
  };
}
