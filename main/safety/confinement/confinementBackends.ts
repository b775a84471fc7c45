/** The sandbox of each platform, and how pages tell about them. */
import type { ConfinementSummary } from "../../../common/tools/confinement.ts";
import type { ConfinementBackend } from "./confinementBackend.ts";
import { linuxBubblewrap } from "./linuxBubblewrap.ts";
import { macosSeatbelt } from "./macosSeatbelt.ts";
import { windowsAppContainer } from "./windowsAppContainer.ts";

export const confinementBackends: readonly ConfinementBackend[] = [
  linuxBubblewrap,
  macosSeatbelt,
  windowsAppContainer,
];

const platformLabels: Record<string, string> = { darwin: "macOS", linux: "Linux", win32: "Windows" };

/**
 * Compares the name exactly and answers null for a platform without a sandbox, such as "freebsd".
 * Callers have to handle that: describeConfinement then reports "unavailable".
 */
export function backendFor(platform: string): ConfinementBackend | null {
  return confinementBackends.find((backend) => backend.platform === platform) ?? null;
}

export function describeConfinement(platform: string = process.platform): ConfinementSummary {
  const backend = backendFor(platform);
  if (!backend) {
    // The platform may be any text, and a plain look-up would also find what objects inherit:
    // "constructor" would give a function instead of a label.
    const platformLabel = Object.hasOwn(platformLabels, platform)
      ? (platformLabels[platform] as string)
      : platform;
    return {
      platform,
      platformLabel,
      best: "unavailable",
      backend: "none",
      helper: null,
      helperLabel: null,
      filesystem: "none",
      summary: `${platformLabel} has no filesystem confinement backend in Mivo: a connector runs with the full file access of your Mivo user account`,
    };
  }
  const { id, platformLabel, helper, helperLabel } = backend;
  // Tells what the platform can do at best. The probe's state isn't consulted, so the answer is
  // the same before, during and after a probe.
  return {
    platform,
    platformLabel,
    best: "partial",
    backend: id,
    helper,
    helperLabel,
    filesystem: "write-roots",
    summary: `${platformLabel} uses ${helperLabel} when its capability probe passes: ${backend.reason({ readAll: false })}`,
  };
}

/** What a reviewer of a connector bundle reads about all platforms. */
export function confinementDisclosure(): string {
  // The functions are taken out of their objects and called alone, so no reason may rely on
  // "this". This list stands apart from confinementBackends, and a new platform has to be added to
  // both.
  const told = [macosSeatbelt, linuxBubblewrap, windowsAppContainer].map(
    ({ platformLabel, helperLabel, reason }) =>
      `On ${platformLabel} (${helperLabel}), when the sandbox helper passes its capability probe, Mivo reports: ${reason({ readAll: false })}`,
  );
  return [
    ...told,
    "on any host whose helper is missing or fails its probe, the bundle is blocked before launch because Mivo cannot enforce the filesystem confinement it requires",
  ].join("; ");
}
