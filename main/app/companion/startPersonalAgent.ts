import { join } from "node:path";
import {
  createPersonalAgent,
  type PersonalAgentOptions,
} from "../../companion/personal/loop/personalAgent.ts";
import type { RemoteService } from "../../companion/remote/remoteService.ts";
import type { NotificationsArea } from "../notifications/startNotifications.ts";
import type { Program } from "../process/programFrame.ts";
import type { SettingsArea } from "../settings/startSettings.ts";

export interface PersonalOptions extends Pick<PersonalAgentOptions, "retentionPolicy" | "services"> {
  settings: Pick<SettingsArea, "changes">;
  notifications: Pick<NotificationsArea, "add">;
  remote: Pick<RemoteService, "publishBrief"> | null;
}

/** Looks every hour, if the user wants it, at what waits for them. */
export function startPersonalAgent(
  { env, userDataDir, log, atQuit }: Program,
  { settings, notifications, remote, ...options }: PersonalOptions,
): void {
  const agent = createPersonalAgent({
    ...options,
    folder: env.MORVANE_MIVO_PERSONAL_DIR || join(userDataDir, "personal"),
    env,
    notify: notifications.add,
    publishBrief: remote?.publishBrief,
    log,
  });
  settings.changes.on("personal agent", agent.sync);
  atQuit("personal agent", agent.dispose);
  agent.sync();
}
