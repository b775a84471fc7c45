/** The files of a session's folder, and what they tell without being read. */
import fs from "node:fs";
import { join } from "node:path";

export const logName = "events.jsonl";
export const metaName = "meta.json";
export const screenshotName = "screenshot.png";
/** A scratch folder for tools. */
export const workspaceName = "workspace";
/** What the files were that turns changed. */
export const snapshotsName = "file-snapshots";

/** Fails when the folder doesn't let anybody look. */
export function hasLog(folder: string): boolean {
  return fs.statSync(join(folder, logName), { throwIfNoEntry: false })?.isFile() === true;
}

/** When the session last changed, in milliseconds. */
export function lastChange(folder: string): number {
  const times = [logName, metaName, screenshotName].map(
    (name) => fs.statSync(join(folder, name), { throwIfNoEntry: false })?.mtimeMs ?? 0,
  );
  return Math.max(...times);
}

/** The folder's own time for a session that can't be read; empty when even that is hidden. */
export function folderTime(folder: string): string {
  try {
    return fs.statSync(folder).mtime.toISOString();
  } catch {
    return "";
  }
}

/** Removes what turns write beside a session's log, and the folder when nothing else stands in it. */
export function removeLeftovers(folder: string): void {
  const written = [workspaceName, snapshotsName].map((name) => join(folder, name)).filter(fs.existsSync);
  for (const path of written) fs.rmSync(path, { recursive: true, force: true });
  if (written.length > 0 && fs.readdirSync(folder).length === 0) fs.rmdirSync(folder);
}
