import { isOneOf, isRecord, recordOf, textOf } from "../../../../common/records.ts";
import type { DeviceDescriptor, DeviceRole } from "../../../../common/remote/remoteStatus.ts";
import { neutralizeFrameText } from "./frames.ts";

const roles = ["controller", "executor", "both"] as const satisfies readonly DeviceRole[];

/** A device as it may be shown, made from whatever the relay says of it. */
export function normalizeDevice(value: unknown): DeviceDescriptor {
  const device = recordOf(value);
  const id = deviceText(device.id, 128);
  return {
    id,
    name: deviceText(device.name, 128) || id,
    platform: deviceText(device.platform, 32),
    app: deviceText(device.app, 48),
    role: isOneOf(device.role, roles) ? device.role : "controller",
    ...(device.relayAudio === true && { relayAudio: true }),
  };
}

/** Whether a device does what others ask of it. */
export function isExecutorRole(role: DeviceRole): boolean {
  return role !== "controller";
}

/** The devices of a list, each with whether it can be reached; null for what is no such list. */
export function rosterOf(devices: unknown = []): DeviceDescriptor[] | null {
  if (!Array.isArray(devices) || !devices.every(isRecord)) return null;
  return devices.map((device) => ({
    ...normalizeDevice(device),
    ...(device.online === true && { online: true }),
  }));
}

function deviceText(value: unknown, limit: number): string {
  return neutralizeFrameText(textOf(value).trim(), limit) ?? "";
}
