/*
 * Tries up to three ways to bring an update to the user, each taking over when the one before
 * can't be used or fails. The desktop's updater comes first, if there is a feed for it; then the
 * file is downloaded and shown in its folder; last, a page is opened in the browser. Failures on
 * the way are logged, and the outcome names the way that worked. Only the absence of a usable web
 * address ends with "none".
 */
import { mkdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { errorText } from "../../../common/records.ts";
import type { InstallOutcome } from "../../../common/updateOffer.ts";
import { atomicWriteFile } from "../../core/files/atomicWrite.ts";
import type { HttpFetch } from "../../core/http/httpPool.ts";
import { readBody } from "../../core/http/responseBody.ts";
import type { ShellDesktop, ShellUpdater } from "../../platform/desktopShell.ts";
import type { UpdateInfo } from "./updateChecks.ts";

/**
 * 1,073,741,824 bytes, the limit given to `readBody`.
 */
const maxDownloadBytes = 1024 ** 3;
const maxSilenceMs = 60_000;

export interface InstallOptions {
  update: UpdateInfo;
  /** Where the desktop's own updater finds the update; empty when it can't install this program. */
  feed: string;
  updater: ShellUpdater;
  downloads: string;
  desktop: Pick<ShellDesktop, "openInBrowser" | "revealFile">;
  fetch: HttpFetch;
  log(text: string): void;
}

/** Installs an update where the desktop can, else downloads it, else shows where it is. */
export async function installUpdate(options: InstallOptions): Promise<InstallOutcome> {
  const { feed, updater, log } = options;
  if (feed) {
    try {
      return await installWithPlatformUpdater(updater, feed, log);
    } catch (error) {
      const why = errorText(error);
      log(`morvane-mivo: auto-update failed, falling back to manual download: ${why}`);
    }
  }
  return downloadUpdateArtifact(options);
}

async function installWithPlatformUpdater(
  updater: ShellUpdater,
  feed: string,
  log: InstallOptions["log"],
): Promise<InstallOutcome> {
  const ends: (() => void)[] = [];
  try {
    await new Promise<void>((resolve, reject) => {
      // Listeners are in place before the check begins, so an early event isn't missed. "upToDate"
      // counts as a failure, which sends the caller on to the manual download.
      ends.push(
        updater.on("downloaded", () => resolve()),
        updater.on("upToDate", () => reject(new Error("there was nothing to install"))),
        updater.on("error", reject),
      );
      updater.setFeed(feed);
      updater.check();
    });
  } finally {
    // Runs on success and failure alike; listeners left behind would also answer to a later
    // attempt.
    for (const end of ends) end();
  }
  log("morvane-mivo: update downloaded — relaunching to install");
  updater.quitAndInstall();
  return { strategy: "squirrel", installed: true };
}

async function downloadUpdateArtifact({
  update,
  downloads,
  desktop,
  fetch,
  log,
}: InstallOptions): Promise<InstallOutcome> {
  const { url, downloadHeaders } = update;
  // Without a page of its own the update falls back to the file's address, which the browser may
  // then open after a failed download.
  const page = update.pageUrl || url;
  if (!page) return { strategy: "none", error: "no artifact url" };
  let error: string | undefined;
  if (isWebAddress(url)) {
    try {
      const bytes = await download(fetch, url, downloadHeaders);
      const path = await saveUpdateArtifact(bytes, join(downloads, updateArtifactName(update)));
      await desktop.revealFile(path);
      return { strategy: "download", path };
    } catch (failure) {
      error = errorText(failure);
      log(`morvane-mivo: download failed, opening release page: ${error}`);
    }
  }
  // Only http and https addresses are handed to the browser.
  if (!isWebAddress(page)) return { strategy: "none", error: "no artifact url" };
  await desktop.openInBrowser(page);
  // `error` is there only when a download was tried and failed, not when it was skipped.
  return { strategy: "open", url: page, ...(error && { error }) };
}

async function saveUpdateArtifact(bytes: Buffer, path: string): Promise<string> {
  await mkdir(dirname(path), { recursive: true });
  await atomicWriteFile(path, bytes, { mode: 0o644 });
  return path;
}

/** May take as long as it likes while data keeps coming. */
async function download(fetch: HttpFetch, url: string, headers: Record<string, string>): Promise<Buffer> {
  const stalled = new AbortController();
  // One signal covers both the wait for the response and the reading of its body.
  const fail = () => stalled.abort(new Error("the download has stopped"));
  const timer = setTimeout(fail, maxSilenceMs);
  try {
    const response = await fetch(url, { headers, signal: stalled.signal });
    if (!response.ok) throw new Error(`download status ${response.status}`);
    // Each chunk starts the minute anew: with chunks at 50 and 100 seconds the download goes on,
    // and it is ended at 160 if nothing more comes.
    const watch = new TransformStream<Uint8Array, Uint8Array>({
      transform(chunk, out) {
        timer.refresh();
        out.enqueue(chunk);
      },
    });
    return await readBody(new Response(response.body?.pipeThrough(watch)), maxDownloadBytes);
  } finally {
    clearTimeout(timer);
  }
}

function isWebAddress(text: string): boolean {
  // `canParse` goes first because `new URL` throws on text that isn't an address.
  return URL.canParse(text) && /^https?:$/.test(new URL(text).protocol);
}

/** A name alone, never a place. */
export function updateArtifactName({ assetName, url, latestVersion }: UpdateInfo): string {
  const path = URL.canParse(url) ? new URL(url).pathname : "";
  // Keeps the part after the last slash or backslash, so "a/b/app.zip" gives "app.zip". A part
  // with a colon or without an ending, such as "..", is passed over, and the address's path is
  // tried after the asset name.
  const name = [assetName.trim(), path]
    .map((text) => text.split(/[\\/]/).at(-1) ?? "")
    .find((text) => /^[^:]+\.[A-Za-z0-9]+$/.test(text));
  // A version "2.0 beta" gives a name ending in "2.0-beta.zip", and an empty one ends in
  // "update.zip".
  return name ?? `Morvane Mivo ${latestVersion.replace(/[^\w.+-]+/g, "-") || "update"}.zip`;
}
