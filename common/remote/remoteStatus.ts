/** The user's other devices, as far as they are reached through the relay. */

/** "controller" only steers others; "executor" does what others ask. */
export type DeviceRole = "controller" | "executor" | "both";

export interface DeviceDescriptor {
  id: string;
  name: string;
  platform: string;
  app: string;
  role: DeviceRole;
  /** Holds spoken conversations for other devices. */
  relayAudio?: true;
  /** Of other devices. */
  online?: true;
}

export interface RelayConnectionState {
  status: "connecting" | "connected" | "error" | "closed";
  error: { code: string; message: string } | null;
}

export interface RemoteStatus {
  /** There is an address, a sign-in and an id. */
  configured: boolean;
  connected: boolean;
  /** Others may run tasks here. */
  enabled: boolean;
  self?: DeviceDescriptor;
  devices: DeviceDescriptor[];
  executors: DeviceDescriptor[];
  connection?: RelayConnectionState;
  incoming: IncomingTask[];
}

/** A task that another device runs here now. */
export interface IncomingTask {
  sessionId: string;
  /** How that device is called. */
  from: string;
}

/** The personal agent's brief as other devices get it. */
export interface PersonalBrief {
  /** As an ISO time; empty when not known. */
  generatedAt: string;
  /** One line; empty when nothing needs attention. */
  headline: string;
  salient: { id: string; title: string; reason: string }[];
  parked: { id: string; action: string }[];
  quiet: { id: string; title: string }[];
  markdown: string;
}

/** What a page may change of it. */
export interface RemotePatch {
  remoteEnabled?: boolean;
  /** Empty for the makers' own. */
  remoteRelayUrl?: string;
  deviceName?: string;
}
