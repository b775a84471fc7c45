/*
 * Builds the personal agent from the running program's parts and connects it to the pages, the
 * settings and the program's end. What a page asks for is done on the agent first, and the answer
 * is the agent's view after it. A new brief goes the other way, pushed to the pages through
 * `tell`. The agent is synced once more at the end, when the handlers, the settings listener and
 * the quit hook are all in place.
 */
import { join } from "node:path";
import { eventAnswers } from "../../../common/personalAgent.ts";
import { isOneOf, textOf } from "../../../common/records.ts";
import { maintenanceProposals } from "../../automation/routines/maintenanceProposals.ts";
import type { RoutineEngine } from "../../automation/routines/routineEngine.ts";
import {
  createPersonalAgent,
  type PersonalAgent,
  type PersonalAgentOptions,
} from "../../companion/personal/loop/personalAgent.ts";
import type { RemoteService } from "../../companion/remote/remoteService.ts";
import type { ContextArea } from "../context/startContext.ts";
import type { NotificationsArea } from "../notifications/startNotifications.ts";
import type { Program } from "../process/programFrame.ts";
import type { SettingsArea } from "../settings/startSettings.ts";

export interface PersonalOptions extends Pick<PersonalAgentOptions, "retentionPolicy" | "services"> {
  settings: Pick<SettingsArea, "changes">;
  notifications: Pick<NotificationsArea, "add" | "noteAnswer">;
  remote: Pick<RemoteService, "publishBrief"> | null;
  routines: Pick<RoutineEngine, "list"> | null;
  recentEpisodes: ContextArea["recentEpisodes"];
}

/** The last turns by which it is told how routines fared. */
const episodesForMaintenance = 2000;

/** Looks every hour, if the user wants it, at what waits for them. */
export function startPersonalAgent(
  { env, userDataDir, writeLog, atQuit, pages, tell }: Program,
  { settings, notifications, remote, routines, recentEpisodes, ...options }: PersonalOptions,
): Pick<PersonalAgent, "personalBriefStatus"> {
  const agent: PersonalAgent = createPersonalAgent({
    ...options,
    folder: env.MORVANE_MIVO_PERSONAL_DIR || join(userDataDir, "personal"),
    env,
    notify: notifications.add,
    // Reads `agent` only when it is called. During `createPersonalAgent` itself the constant isn't
    // set yet, and reading it would throw.
    onBrief: () => tell("personalBrief", agent.view()),
    publishBrief: remote?.publishBrief,
    // The record is spread first, so the routines and episodes given here win over fields of the
    // same name. Without a routine engine the list is empty.
    maintenanceProposals: (record) =>
      maintenanceProposals({
        ...record,
        routines: routines?.list() ?? [],
        episodes: recentEpisodes?.(episodesForMaintenance),
      }),
    log: writeLog,
  });
  pages.handle("personalAgent", agent.view);
  pages.handle("answerPersonalEvent", (_, id, answer) => {
    // An answer outside `eventAnswers` changes neither the agent nor the notifications, but the
    // page still gets the current view.
    if (isOneOf(answer, eventAnswers)) {
      agent.answerEvent(textOf(id), answer);
      notifications.noteAnswer(textOf(id), answer);
    }
    return agent.view();
  });
  pages.handle("adoptPersonalRule", (_, id) => {
    agent.adoptRule(textOf(id));
    return agent.view();
  });
  pages.handle("removePersonalRule", (_, id) => {
    agent.removeRule(textOf(id));
    return agent.view();
  });
  settings.changes.on("personal agent", agent.syncPersonalAgent);
  atQuit("personal agent", agent.dispose);
  agent.syncPersonalAgent();
  return agent;
}
