/*
 * Keeps the result of the latest update check in one variable and builds the rest on it: the offer
 * for the chat page, the menu dialog and the installation. A check asks the feed if one is set,
 * otherwise the GitHub releases, and when it finds a newer version it records that, tells the page
 * and announces it. Pages reach the offer and the installation through two handlers, while the
 * caller gets the two ways to check. Whether an update can install itself is worked out anew on
 * each use.
 */
import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { makerEndpoints } from "../../../common/makerEndpoints.ts";
import type { InstallOutcome, UpdateOffer } from "../../../common/updateOffer.ts";
import { type HttpFetch, pooledFetch } from "../../core/http/httpPool.ts";
import type { NotificationCenter } from "../notifications/notificationCenter.ts";
import type { Program } from "../process/programFrame.ts";
import type { TelemetryArea } from "../telemetry/startTelemetry.ts";
import { installUpdate } from "./installUpdate.ts";
import { checkGitHubReleases, checkUpdateFeed, type UpdateInfo } from "./updateChecks.ts";

export interface UpdatesOptions {
  telemetry: Pick<TelemetryArea, "record">;
  notifications: Pick<NotificationCenter, "announceOnce">;
  fetch?: HttpFetch;
}

export interface UpdatesArea {
  /** Looks for an update and offers it in the chat window. Null when there is nowhere to look. */
  checkForUpdate(): Promise<UpdateInfo | null>;
  /** The same for somebody who waits for the answer. */
  checkForUpdatesFromMenu(): Promise<void>;
}

/** Tells of newer versions of the program, and fetches them when the user wants. */
export function startUpdates(
  { shell, env, writeLog, pages, tell, windows }: Program,
  { telemetry, notifications, fetch = pooledFetch }: UpdatesOptions,
): UpdatesArea {
  const { version, platform, arch, execPath } = shell.app;
  const updateFeedUrl = env.MORVANE_MIVO_UPDATE_FEED?.trim() ?? "";
  // `??` fills in only for an unset variable. An empty or blank value stays, is trimmed to "" and
  // so switches the repository lookup off.
  const updateRepo = (env.MORVANE_MIVO_UPDATE_REPO ?? makerEndpoints.updateRepository).trim();
  // Started once and shared as a promise, so codesign runs a single time for each start. Failures
  // inside it become false, so it can wait unread without an unhandled rejection.
  const signedBuild = platform === "darwin" ? checkCodeSignature(execPath) : Promise.resolve(false);
  // Also holds failed checks: a failure replaces an update found earlier with a record whose
  // `available` is false.
  let availableUpdate: UpdateInfo | null = null;

  // The feed goes to the updater only after the first two conditions hold. A true answer therefore
  // also means that the updater has just accepted that feed.
  const canAutoInstall = async () =>
    updateFeedUrl !== "" && (await signedBuild) && takesFeed(shell.updater, updateFeedUrl);

  async function checkForUpdate(): Promise<UpdateInfo | null> {
    if (!updateFeedUrl && !updateRepo) return null;
    availableUpdate = updateFeedUrl
      ? await checkUpdateFeed(version, updateFeedUrl, fetch)
      : await checkGitHubReleases(version, {
          repo: updateRepo,
          token: env.MORVANE_MIVO_UPDATE_TOKEN?.trim() ?? "",
          includePrereleases: /^(?:1|true|yes)$/i.test(env.MORVANE_MIVO_UPDATE_PRERELEASES?.trim() ?? ""),
          platform,
          arch,
          fetch,
        });
    // Works on the result stored just above. A failed check or an old version gives null here and
    // returns without telemetry or a notification.
    const found = await offer();
    if (!found) return availableUpdate;
    const { latestVersion, signed } = found;
    telemetry.record("update_available", { latest: latestVersion });
    tell("updateAvailable", found);
    notifications.announceOnce(`update-${latestVersion}`, {
      kind: "UPDATE_AVAILABLE",
      title: `Morvane Mivo ${latestVersion} is available`,
      detail: signed ? "Install and relaunch from the update banner." : "Download it from the update banner.",
    });
    return availableUpdate;
  }

  // Answers from the stored result without asking the network, so it is null until a check has
  // found something newer.
  async function offer(): Promise<UpdateOffer | null> {
    if (!availableUpdate?.available) return null;
    const { latestVersion, notes } = availableUpdate;
    return { latestVersion, notes, signed: await canAutoInstall() };
  }

  async function installAvailableUpdate(): Promise<InstallOutcome> {
    // A page may ask for the installation before any check has succeeded, so one is made first.
    if (!availableUpdate?.available) await checkForUpdate();
    if (!availableUpdate?.available) return { strategy: "none", upToDate: true };
    telemetry.record("update_install_start", {
      signed: await signedBuild,
      latest: availableUpdate.latestVersion,
    });
    const outcome = await installUpdate({
      update: availableUpdate,
      feed: (await canAutoInstall()) ? updateFeedUrl : "",
      updater: shell.updater,
      downloads: shell.app.folder("downloads"),
      desktop: shell.desktop,
      fetch,
      log: writeLog,
    });
    telemetry.record("update_install_done", { strategy: outcome.strategy });
    return outcome;
  }

  async function checkForUpdatesFromMenu(): Promise<void> {
    const found = await checkForUpdate();
    // Looked up after the check, which may take a while, so the dialog belongs to the chat window
    // as it is by then.
    const parent = windows.get("chat") ?? undefined;
    const running = `Morvane Mivo ${version}.`;
    if (found?.available) {
      const answer = await shell.dialogs.message(
        {
          type: "info",
          message: `Morvane Mivo ${found.latestVersion} is available`,
          detail: found.notes || `You're running ${version}.`,
          buttons: [(await canAutoInstall()) ? "Install and Relaunch" : "Download", "Later"],
          defaultButton: 0,
          cancelButton: 1,
        },
        parent,
      );
      if (answer === 0) await installAvailableUpdate();
      return;
    }
    const message = !found || found.error ? "Mivo couldn't check for updates" : "You're up to date";
    const why = found ? found.error : "No place to look for them is set.";
    const detail = why ? `${running}\n\n${why}` : running;
    await shell.dialogs.message({ type: "info", message, detail }, parent);
  }

  pages.handle("updateOffer", offer);
  pages.handle("installUpdate", installAvailableUpdate);
  return { checkForUpdate, checkForUpdatesFromMenu };
}

/**
 * An exception from `setFeed` counts as a refusal, which leaves the download as the way to update.
 */
function takesFeed(updater: Program["shell"]["updater"], feed: string): boolean {
  try {
    updater.setFeed(feed);
    return true;
  } catch {
    return false;
  }
}

/** The desktop only replaces programs whose maker it knows. */
async function checkCodeSignature(executable: string): Promise<boolean> {
  try {
    const run = promisify(execFile);
    const { stdout, stderr } = await run("codesign", ["--display", "--verbose=2", executable], {
      timeout: 10_000,
    });
    // codesign prints its details to stderr, so looking at stdout alone would miss the authority
    // lines.
    const told = stdout + stderr;
    return /Authority=Developer ID Application/i.test(told) && !/Signature=adhoc/i.test(told);
  } catch {
    return false;
  }
}
