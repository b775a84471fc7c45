import { recordOf, textOf, type UnknownRecord } from "../../../../common/records.ts";
import type { DeviceDescriptor, DeviceRole } from "../../../../common/remote/remoteStatus.ts";
import { isOneOf, neutralizeFrameText } from "./frames.ts";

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

/** The devices of a list, each with whether it can be reached. */
export function rosterOf(devices: unknown): DeviceDescriptor[] {
  return (Array.isArray(devices) ? devices : []).map((device: UnknownRecord) => ({
    ...normalizeDevice(device),
    ...(recordOf(device).online === true && { online: true }),
  }));
}

function deviceText(value: unknown, limit: number): string {
  return neutralizeFrameText(textOf(value).trim(), limit) ?? "";
}
