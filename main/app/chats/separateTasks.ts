/** Runs prompts beside the chat, each in a session of its own. */

import type { DesktopContext } from "../../../common/sessions/desktopContext.ts";
import type { RunningTasks } from "../../jobs/registry/taskJobs.ts";
import { type ApprovalDeciderService, decideChatToolCall } from "../../turn/approval/approvalDecider.ts";
import { type BackgroundTaskRequest, runBackgroundTask } from "../../turn/runners/backgroundTaskRunner.ts";
import { askFields } from "../../turn/runners/turnRecall.ts";
import type { TurnServices } from "../../turn/runners/turnServices.ts";
import type { NotificationsArea } from "../notifications/startNotifications.ts";

export interface SeparateTasks {
  /** Completes with the session's id once there is one, and with null when there is nothing to do or to store it in. */
  start(task: BackgroundTaskRequest): Promise<string | null>;
  /** The same for what the user has fired: it may ask them. With `tellWhy` the notices say why it isn't in the chat. */
  startAsking(task: BackgroundTaskRequest, options?: { tellWhy: boolean }): Promise<string | null>;
}

export interface SeparateTasksOptions {
  services: TurnServices;
  decider: ApprovalDeciderService;
  jobs: RunningTasks;
  notifications: Pick<NotificationsArea, "add">;
}

export function createSeparateTasks({
  services,
  decider,
  jobs,
  notifications,
}: SeparateTasksOptions): SeparateTasks {
  const start = (task: BackgroundTaskRequest) =>
    new Promise<string | null>((resolve) => {
      const { running } = jobs;
      void runBackgroundTask({ services, decider, jobs, running }, { ...task, onSession: resolve }).then(
        resolve,
      );
    });

  const askingBackgroundDecide =
    (
      context: DesktopContext,
      sessionApproval: BackgroundTaskRequest["sessionApproval"],
    ): BackgroundTaskRequest["decideOverride"] =>
    (sessionId, signature) =>
    (call) =>
      decideChatToolCall(decider, call, {
        sessionId,
        sessionApproval,
        // Its own saved output is read unasked, as in a chat.
        named: [services.sessions.workspaceDir(sessionId)],
        props: askFields(services, signature, context),
        signal: jobs.running.get(sessionId)?.controller.signal,
      });

  return {
    start,
    async startAsking(task, { tellWhy } = { tellWhy: false }) {
      const context = task.capture?.context ?? task.sessionContext ?? services.baseContext();
      const id = await start({
        ...task,
        decideOverride: askingBackgroundDecide(context, task.sessionApproval),
      });
      if (id && tellWhy) {
        notifications.add({
          kind: "TRIGGER_BACKGROUND",
          title: "Trigger running separately",
          detail: "Mivo kept the current task running and started this trigger in its own session.",
          link: `session:${id}`,
        });
      }
      return id;
    },
  };
}
