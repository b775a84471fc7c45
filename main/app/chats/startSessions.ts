import { join } from "node:path";
import { RetentionPolicy } from "../../core/sessions/retentionPolicy.ts";
import { SessionStore } from "../../core/sessions/sessionStore.ts";
import { FileSnapshotStore } from "../../core/sessions/snapshots/fileSnapshots.ts";
import type { SettingsStore } from "../../core/settings/settingsStore.ts";
import { type ChatState, createChatState } from "../../turn/runners/chatSession.ts";
import { testClock } from "../doubles/testMode.ts";
import type { Program } from "../process/programFrame.ts";

export interface SessionsArea {
  sessionStore: SessionStore;
  fileSnapshots: FileSnapshotStore;
  retentionPolicy: RetentionPolicy;
  /** The chat that the user is in. */
  chat: ChatState;
  /** Whether requests to the model service are kept in the sessions' logs. */
  traceModel(): boolean;
}

/** What is kept of past chats, as long as the settings say. */
export function startSessions(
  { env, userDataDir, writeLog, atQuit }: Program,
  settings: SettingsStore,
): SessionsArea {
  const retentionPolicy = new RetentionPolicy(settings.load().sessionRetentionDays);
  const traceModel = () => settings.load().sessionModelTrace === true;
  const folder = env.MORVANE_MIVO_STATE_DIR || join(userDataDir, "sessions");
  const sessionStore = new SessionStore(folder, {
    ...testClock(env),
    modelTraceEnabled: traceModel,
    retentionPolicy,
    // Also when the machine's policy or a project says so, and not the user.
    cleanupOnStart:
      settings.hasStored("sessionRetentionDays") || "sessionRetentionDays" in settings.load().settingsSources,
  });
  const fileSnapshots = new FileSnapshotStore(folder);
  void sessionStore.ready.then(() => fileSnapshots.cleanup()).catch(() => {});
  atQuit("chats", () => sessionStore.finishCleanup());
  return {
    sessionStore,
    fileSnapshots,
    retentionPolicy,
    chat: createChatState({ sessions: sessionStore, log: writeLog }),
    traceModel,
  };
}
