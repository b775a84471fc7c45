/** Finds the coding-agent programs that are installed, and asks each for its version. */
import { execFile } from "node:child_process";
import { accessSync, constants } from "node:fs";
import { errorText } from "../../common/records.ts";
import type { HarnessDetection } from "../../common/settings/harnessDetection.ts";
import { findOnPath, type SearchPathOptions } from "../core/process/searchPath.ts";
import { frontierHarnesses, frontierHarnessIds } from "../core/settings/harnesses.ts";

const maxCharacters = 200;

export interface HarnessDetectionOptions extends SearchPathOptions {
  isExecutable?: (path: string) => boolean;
  probeVersion?: (path: string) => Promise<string | null>;
}

export function detectFrontierHarnesses({
  isExecutable = mayExecute,
  probeVersion = probeHarnessVersion,
  ...places
}: HarnessDetectionOptions = {}): Promise<HarnessDetection[]> {
  // The programs are probed side by side, and the results keep the order of frontierHarnessIds. A
  // lookup that throws becomes that agent's error, but isExecutable and probeVersion are called
  // outside the try: a replacement that throws would reject the whole list.
  return Promise.all(
    frontierHarnessIds.map(async (key): Promise<HarnessDetection> => {
      const { label, bin } = frontierHarnesses[key];
      const missing = { key, label, found: false, path: null, version: null, error: null };
      let path: string | null;
      try {
        path = findOnPath(bin, places);
      } catch (error) {
        const why = errorText(error).slice(0, maxCharacters) || "unknown error";
        return { ...missing, error: `Couldn't look for ${bin}: ${why}` };
      }
      if (!path) return missing;
      if (!isExecutable(path)) {
        return { ...missing, path, error: `Found ${path}, but it isn't executable.` };
      }
      // A program that tells no version still counts as found, with version null.
      return { ...missing, found: true, path, version: await probeVersion(path) };
    }),
  );
}

/** The first line of what a program says of its version; null when it says nothing in time. */
export function probeHarnessVersion(path: string, { timeoutMs = 1500 } = {}): Promise<string | null> {
  return new Promise((resolve) => {
    try {
      // At the timeout execFile sends SIGTERM, and output beyond maxBuffer ends in an error too;
      // both give null.
      const options = { timeout: timeoutMs, windowsHide: true, maxBuffer: 65_536 };
      const child = execFile(path, ["--version"], options, (error, output) => {
        // The callback runs only after execFile has returned, so guard is set by then.
        clearTimeout(guard);
        const [line = ""] = error ? [] : output.split(/\r?\n/);
        resolve(line.trim().slice(0, maxCharacters) || null);
      });
      // It may resist its end, or have left its output to a program of its own.
      const guard = setTimeout(() => {
        // With the default timeout this comes at 2500 ms. Resolving here matters because
        // execFile's callback waits until the output is closed, which a surviving child process
        // can delay. A later callback resolves again without effect.
        child.kill("SIGKILL");
        resolve(null);
      }, timeoutMs + 1000).unref();
    } catch {
      // Some failures are thrown at once instead of reaching the callback, such as a path with a
      // null byte.
      resolve(null);
    }
  });
}

export interface CachedDetectionOptions {
  detect?: () => Promise<HarnessDetection[]>;
  now?: () => number;
  ttlMs?: number;
}

/** Callers that ask shortly after another one share what was found. */
export function cachedHarnessDetection({
  detect = detectFrontierHarnesses,
  now = Date.now,
  ttlMs = 30_000,
}: CachedDetectionOptions = {}): (options?: { refresh?: boolean }) => Promise<HarnessDetection[]> {
  let last: { at: number; found: Promise<HarnessDetection[]> } | null = null;
  return ({ refresh = false } = {}) => {
    // The age counts from the start of a detection, and the promise itself is kept, so callers
    // during a running detection share it as well.
    if (last && !refresh && now() - last.at < ttlMs) return last.found;
    const detection = { at: now(), found: detect() };
    last = detection;
    detection.found.catch(() => {
      // A refresh may have replaced this detection while it ran; its late failure must not drop
      // the newer one. Callers still get the rejection through found.
      if (last === detection) last = null;
    });
    return detection.found;
  };
}

function mayExecute(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
