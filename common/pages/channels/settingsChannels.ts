/** Settings, the account, updates and feeds. */

import type { NotificationFeed } from "../../notifications.ts";
import type { UnknownRecord } from "../../records.ts";
import type { RemotePatch, RemoteStatus } from "../../remote/remoteStatus.ts";
import type { ActivityHistoryCleared, ActivityHistoryStatus } from "../../settings/activityHistory.ts";
import type { CreditBalance, SignInOutcome } from "../../settings/consoleAccount.ts";
import type { FeedStatus, FeedUpdate } from "../../settings/feedStatus.ts";
import type { MachineShape } from "../../settings/machineShape.ts";
import type { SettingsSnapshot } from "../../settings/settingsSnapshot.ts";
import type { InstallOutcome, UpdateOffer } from "../../updateOffer.ts";
import { event, eventOnceLoaded, request } from "./pageOperation.ts";

/**
 * Lists the typed calls for settings, account, remote access, updates, feeds and notifications,
 * then the events that report on the same matters. An entry pairs a tuple of arguments with the
 * type of the answer, and its key names the operation. Many calls that change something answer
 * with the whole new state: `saveSettings`, `setPrivacy` and `logout` return a full
 * `SettingsSnapshot`, so a page can replace its copy without reading again. Sign-in runs through
 * both tables: `login` only confirms the start, and the outcome comes later with `loginDone`.
 */
export const settingsRequests = {
  // Settings, account, remote devices, updates and feeds
  getSettings: request<[], SettingsSnapshot>(),
  saveSettings: request<[patch: UnknownRecord], SettingsSnapshot>(),
  setPrivacy: request<[choice: unknown], SettingsSnapshot>(),
  completeOnboarding: request<[answers?: UnknownRecord], true>(),
  getCredit: request<[], CreditBalance | null>(),
  remoteStatus: request<[], RemoteStatus>(),
  setRemote: request<
    [patch: RemotePatch],
    { status: RemoteStatus; settings: SettingsSnapshot; error: string | null }
  >(),
  stopIncoming: request<[id: string], true>("mivo:remote-stop-incoming"),
  activityHistoryStatus: request<[], ActivityHistoryStatus>(),
  activityHistoryPause: request<[choice?: unknown], ActivityHistoryStatus>(),
  activityHistoryResume: request<[], ActivityHistoryStatus>(),
  activityHistoryClear: request<[choice?: unknown], ActivityHistoryCleared>(),
  /** Null before a newer version was found. */
  updateOffer: request<[], UpdateOffer | null>(),
  installUpdate: request<[], InstallOutcome>(),
  feedsStatus: request<[], FeedStatus>(),
  checkFeeds: request<[], FeedStatus>("mivo:feeds-check"),
  updateFeedItem: request<[key: string], FeedUpdate & { state: FeedStatus }>("mivo:feeds-update"),
  systemScan: request<[], MachineShape & { summary: string }>(),

  // Sign-in
  login: request<[], { ok: true; alreadyRunning?: true }>("mivo:login-start"),
  cancelLogin: request<[], true>("mivo:login-cancel"),
  logout: request<[], SettingsSnapshot>(),

  // Notifications
  notificationsFeed: request<[], NotificationFeed>(),
  markNotificationsSeen: request<[through: unknown], NotificationFeed>("mivo:notifications-seen"),
};

/**
 * Several payloads have the type that a request above answers with, such as `FeedStatus` for
 * `feedsChanged` and `feedsStatus`, so one piece of page code can take in both. `updateAvailable`
 * carries an offer and never null, while the request `updateOffer` may answer null.
 */
export const settingsEvents = {
  settingsChanged: event<SettingsSnapshot>("chat"),
  showSettings: eventOnceLoaded("chat"),
  notifications: event<NotificationFeed>(),
  updateAvailable: event<UpdateOffer>("chat"),
  feedsChanged: event<FeedStatus>(),
  loginPending: event<{
    userCode: string;
    verificationUri: string;
    /**
     * The name gives no unit here, unlike `handoffDelayMs`, so the two can't be compared or added
     * as they stand.
     */
    expiresIn: number;
    handoffDelayMs: number;
  }>(),
  loginDone: event<SignInOutcome>(),
  remotePresence: event<RemoteStatus>(),
};
