/** What would loosen what the program asks the user about: programs outside do it only with the user's word. */
import type { SessionApprovalView } from "../../../common/pages/pageRecords.ts";
import type { UnknownRecord } from "../../../common/records.ts";
import type {
  RoutineAttempt,
  RoutineAttemptRequest,
  RoutineReply,
} from "../../../common/routines/routine.ts";
import type { SettingsSnapshot } from "../../../common/settings/settingsSnapshot.ts";
import { canonicalJson } from "../../../common/text/canonicalJson.ts";
import { settingRow } from "../../core/settings/settingsTable.ts";
import { approvalFields } from "../../turn/approval/approvalDecider.ts";
import type { PendingApprovals } from "../../turn/approval/pendingApprovals.ts";
import { sessionApprovalMode } from "../../turn/approval/sessionApproval.ts";
import type { PageHandlers } from "../process/pageHandlers.ts";
import { sanitizeSettingsPatch } from "../settings/settingsPatch.ts";
import type { SettingsArea } from "../settings/startSettings.ts";

export interface GuardedOperations {
  setSettings(patch: unknown): Promise<SettingsSnapshot>;
  /** Without a mode it only tells the present one. */
  sessionApproval(request: { id: string; mode?: string }): Promise<SessionApprovalView>;
  attemptRoutine(attempt: RoutineAttemptRequest): Promise<RoutineReply<RoutineAttempt>>;
}

export interface GuardedOperationsOptions {
  ask: PageHandlers["ask"];
  settings: Pick<SettingsArea, "store" | "checks" | "saveSettingsPatch">;
  approvals: Pick<PendingApprovals, "request">;
}

const reason = "Another program on this computer asks for it.";

export function createGuardedOperations({
  ask,
  settings,
  approvals,
}: GuardedOperationsOptions): GuardedOperations {
  let isAsking = false;

  /** Fails unless the user agrees. `args` hold all that they decide about. */
  async function askUser(tool: string, summary: string, args: UnknownRecord): Promise<void> {
    // However many programs want something, the user has one question before them.
    if (isAsking) throw new Error("The user is being asked about something else. Try again later.");
    isAsking = true;
    try {
      const call = { name: tool, args, command: null, summary, place: { root: "", cwd: "" } };
      const fields = approvalFields(call, { tier: "danger", danger: true, reason }, null, []);
      const { verdict } = await approvals.request(fields);
      if (verdict !== "run") throw new Error("The user didn't allow it.");
    } finally {
      isAsking = false;
    }
  }

  async function routineSteps(id: string) {
    const { routines } = await ask("listRoutines");
    return routines.find((routine) => routine.id === id)?.steps;
  }

  return {
    async setSettings(given) {
      const { patch } = sanitizeSettingsPatch(given, settings.checks);
      const before: UnknownRecord = { ...settings.store.load() };
      const guarded = Object.entries(patch).filter(
        ([key, value]) => settingRow(key)?.guarded && canonicalJson(value) !== canonicalJson(before[key]),
      );
      if (guarded.length > 0) {
        const changed = Object.fromEntries(guarded);
        await askUser("mivo_set_settings", "Change what Mivo does without asking", { settings: changed });
      }
      return settings.saveSettingsPatch(given);
    },
    async sessionApproval(request) {
      if (sessionApprovalMode(request.mode) === "accept-edits") {
        const summary = "Let Mivo edit files without asking";
        await askUser("mivo_session_approval", summary, { chat: request.id || "the next one" });
      }
      return ask("sessionApproval", request);
    },
    async attemptRoutine(attempt) {
      const steps = attempt.dryRun === false && (await routineSteps(attempt.id));
      if (steps) {
        const { params, argumentOverrides } = attempt;
        await askUser("mivo_attempt_routine", "Run a skill with all its steps", {
          steps,
          params,
          argumentOverrides,
        });
        if (canonicalJson(await routineSteps(attempt.id)) !== canonicalJson(steps)) {
          throw new Error("The routine has changed since the user was asked.");
        }
      }
      return ask("attemptRoutine", attempt);
    },
  };
}
