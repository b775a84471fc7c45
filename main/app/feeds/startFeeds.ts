/** Takes in what the makers deliver between releases, and tells the user and the program's areas about it. */
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { makerEndpoints } from "../../../common/makerEndpoints.ts";
import { textOf } from "../../../common/records.ts";
import type { Settings } from "../../../common/settings/settings.ts";
import {
  DeliveryFeeds,
  type FeedCheckResult,
  type FeedHandler,
} from "../../connectors/feeds/deliveryFeeds.ts";
import { feedHandlers } from "../../connectors/feeds/feedHandlers.ts";
import { atomicWriteFileSync } from "../../core/files/atomicWrite.ts";
import type { AccountArea } from "../account/startAccount.ts";
import type { NotificationCenter } from "../notifications/notificationCenter.ts";
import type { Program } from "../process/programFrame.ts";
import type { SettingsArea } from "../settings/startSettings.ts";
import type { TelemetryArea } from "../telemetry/startTelemetry.ts";

export interface FeedsOptions {
  settings: Pick<SettingsArea, "store" | "changes">;
  account: Pick<AccountArea, "renewManagementToken"> | null;
  telemetry: Pick<TelemetryArea, "record">;
  notifications: Pick<NotificationCenter, "announceOnce">;
  /** Takes in the routines of others. */
  routines: FeedHandler;
}

export interface FeedsArea {
  /** Runs whenever something else of a feed is in force. */
  follow(feed: string, run: () => void): void;
}

/**
 * Six hours in milliseconds, 21,600,000.
 */
const feedCheckInterval = 6 * 3_600_000;

export function startFeeds(
  { shell, env, userDataDir, writeLog, pages, tell, attempt }: Program,
  { settings: { store, changes }, account, telemetry, notifications, routines }: FeedsOptions,
): FeedsArea {
  const feedsUrl = env.MORVANE_MIVO_FEEDS_URL ?? makerEndpoints.feeds;
  const feedsFile = join(userDataDir, "feeds.json");
  const deliveryFeeds = new DeliveryFeeds({
    url: feedsUrl,
    appVersion: shell.app.version,
    platform: shell.app.platform,
    handlers: feedHandlers(routines),
    // Null stands for a first run, when no state has been written yet.
    readState: () => (existsSync(feedsFile) ? readFileSync(feedsFile, "utf8") : null),
    writeState: (text) => atomicWriteFileSync(feedsFile, text),
    // Scope, token and choices are functions that load the settings at each call, because the user
    // may sign in, sign out or change the choices while the program runs.
    readScope: () => scopeOf(store.load()),
    readToken: () => store.load().managementToken,
    renewToken: account?.renewManagementToken,
    choices: () => store.load().feedUpdates,
    onChange: tellFollowers,
    log: writeLog,
  });
  // Set up after DeliveryFeeds, whose onChange reads it. That holds as long as nothing is loaded
  // or checked above this line.
  const followers: [feed: string, run: () => void][] = [];

  function tellFollowers(changed: readonly string[]): void {
    // A follower runs once per change, however many documents of its feed are behind it, and pages
    // are told after all followers have run.
    for (const [feed, run] of followers) if (changed.includes(feed)) attempt(`${feed} feed`, run);
    tell("feedsChanged", deliveryFeeds.status());
  }

  /** Each revision is told once, however often it is found. */
  function raiseFeedNotices({ applied, available }: FeedCheckResult): void {
    const rows = deliveryFeeds.status().feeds.flatMap(({ items }) => items);
    for (const { key, title, version, revision, notes, offered, history } of rows) {
      const previous = history[0]?.previousVersion;
      // Without a previous version the item is new rather than updated, and no notice is raised.
      if (applied.includes(key) && previous) {
        // The revision is part of the id, so the next revision of the same item gets a notice of
        // its own.
        notifications.announceOnce(`feed-applied-${key}-${revision}`, {
          kind: "FEED_ITEM_APPLIED",
          title: `${title} updated to v${version}`,
          detail: notes || `Mivo took this on its own, replacing v${previous}.`,
          link: "settings",
        });
      }
      if (available.includes(key) && offered) {
        // Here the id carries the offered revision, as the one in the row belongs to what is
        // installed.
        notifications.announceOnce(`feed-available-${key}-${offered.revision}`, {
          kind: "FEED_ITEM_AVAILABLE",
          title: `${title} v${offered.version} is available`,
          detail: offered.notes || "This install asks before taking data updates.",
          link: "settings",
        });
      }
    }
  }

  // The part that background checks and the page's own request share. It raises notices, but
  // leaves logging and telemetry to checkFeedsNow.
  async function check(): Promise<FeedCheckResult> {
    // Without the account's token, all that its workspace was delivered would seem to be withdrawn.
    await store.opened();
    const result = await deliveryFeeds.check();
    raiseFeedNotices(result);
    return result;
  }

  async function checkFeedsNow(): Promise<void> {
    const { errors, applied, available } = await check();
    for (const error of errors) writeLog(`morvane-mivo: feed check — ${error}`);
    for (const item of applied) telemetry.record("feed_item_applied", { item });
    // What comes into force reaches the pages through tellFollowers. An offer that only waits for
    // the user changes nothing in force, so it is told here.
    if (available.length > 0) tell("feedsChanged", deliveryFeeds.status());
  }

  // Puts the documents of earlier runs in force before any check. It runs before startFeeds
  // returns, so no follower is registered yet and none is run for them.
  function loadCachedFeeds(): void {
    const { applied, errors } = deliveryFeeds.loadCached();
    for (const error of errors) writeLog(`morvane-mivo: feed not applied — ${error}`);
    if (applied.length > 0) writeLog(`morvane-mivo: applied from cache — ${applied.join(", ")}`);
  }

  pages.handle("feedsStatus", () => deliveryFeeds.status());
  pages.handle("checkFeeds", async () => {
    await check();
    return deliveryFeeds.status();
  });
  // The status is read after the update has been awaited, so the page gets the state that the
  // update led to.
  pages.handle("updateFeedItem", async (_, key) => ({
    ...(await deliveryFeeds.update(textOf(key))),
    state: deliveryFeeds.status(),
  }));

  // The page handlers above stay registered when feeds are off; only loading, checks and listeners
  // depend on this.
  if (deliveryFeeds.enabled) {
    loadCachedFeeds();
    // Put off until the current work of the start is done, which lets other areas register as
    // followers before the first check.
    setImmediate(() => void checkFeedsNow());
    // The timer is unreferenced, so it doesn't keep the process alive by itself.
    setInterval(() => void checkFeedsNow(), feedCheckInterval).unref();
    // A changed choice is applied from the cached documents, without asking the service.
    changes.on("feeds", () => deliveryFeeds.loadCached());
    // Each change of the account leads the remote devices anew, also when the console ends the sign-in.
    changes.on("remote devices", ({ before, after }) => {
      // Otherwise, whoever signs in or out would have no documents for hours.
      if (scopeOf(before) !== scopeOf(after)) void checkFeedsNow();
    });
  }
  return { follow: (feed, run) => void followers.push([feed, run]) };
}

/** Whose documents count. */
function scopeOf({ managementToken, workspaceId, lockedSecrets }: Settings): string {
  // A token listed among the locked secrets counts as signed in although its value is missing.
  // Otherwise the scope would fall back to "public" for a user who never signed out. Someone
  // signed in without a workspace is "public" too.
  const isSignedIn = managementToken || lockedSecrets.includes("managementToken");
  return isSignedIn && workspaceId ? `workspace:${workspaceId}` : "public";
}
