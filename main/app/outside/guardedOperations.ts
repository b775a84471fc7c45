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
import { indentText } from "../../../common/text/text.ts";
import { settingRow } from "../../core/settings/settingsTable.ts";
import type { MessageOptions, ShellDialogs } from "../../platform/desktopShell.ts";
import { sessionApprovalMode } from "../../turn/approval/sessionApproval.ts";
import type { PageHandlers } from "../process/pageHandlers.ts";
import type { PageWindows } from "../process/pageWindows.ts";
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
  dialogs: Pick<ShellDialogs, "message">;
  windows: Pick<PageWindows, "get">;
  now?: () => number;
}

/** What the user sees at once, with the buttons below it. */
const maxCharacters = 1000;
/** How long after a "no" nobody may ask again. */
const refusalMs = 60_000;

/**
 * The three operations share one question and one refusal: while a dialog is open for one, the
 * others fail if they need to ask, and a "no" to one holds for all of them for a minute.
 */
export function createGuardedOperations({
  ask,
  settings,
  dialogs,
  windows,
  now = Date.now,
}: GuardedOperationsOptions): GuardedOperations {
  let isAsking = false;
  // Makes the time since the last refusal infinite, so the first question is never held back.
  let refusedAt = Number.NEGATIVE_INFINITY;

  /** Fails unless the user agrees. `details` are all that they decide about. */
  async function askUser(message: string, details: UnknownRecord): Promise<void> {
    // As JSON, a line break inside a value shows as an escape and can't pass for another line of
    // the question.
    const lines = Object.entries(details).map(([name, value]) => `${name}: ${JSON.stringify(value)}`);
    const detail = indentText(lines.join("\n"), "");
    // Fails instead of cutting the text, since the user would otherwise agree to something that
    // they weren't shown.
    if (detail.length > maxCharacters) {
      throw new Error("That is too much to ask the user about at once. They can do it in Mivo's own window.");
    }
    // However many programs want something, the user has one question before them.
    if (isAsking) throw new Error("The user is being asked about something else. Try again later.");
    if (now() - refusedAt < refusalMs) {
      throw new Error("The user has just refused another program. Try again in a minute.");
    }
    // Nothing is awaited between the check above and this line, so two calls can't both get
    // through.
    isAsking = true;
    try {
      const question: MessageOptions = {
        type: "warning",
        title: "Another program asks",
        message,
        detail,
        buttons: ["Don't allow", "Allow"],
        defaultButton: 0,
        cancelButton: 0,
        quiet: true,
      };
      const answer = await dialogs.message(question, windows.get("chat") ?? undefined);
      // The place of "Allow" among the buttons. Any other answer counts as a refusal and starts
      // the minute.
      if (answer === 1) return;
      refusedAt = now();
      throw new Error("The user didn't allow it.");
    } finally {
      // Also runs when the dialog itself fails; otherwise no question could be asked until the
      // next start.
      isAsking = false;
    }
  }

  // Gives undefined for an unknown routine.
  async function routineSteps(id: string) {
    const { routines } = await ask("listRoutines");
    return routines.find((routine) => routine.id === id)?.steps;
  }

  return {
    async setSettings(given) {
      const { patch } = sanitizeSettingsPatch(given, settings.checks);
      const before: UnknownRecord = { ...settings.store.load() };
      // Only guarded settings whose value would really change need the user's word; sending the
      // present value again asks nothing.
      const guarded = Object.entries(patch).filter(
        ([key, value]) => settingRow(key)?.guarded && canonicalJson(value) !== canonicalJson(before[key]),
      );
      // One question covers all guarded changes. A "no" throws before the save, so the unguarded
      // changes in the same patch aren't made either.
      if (guarded.length > 0) {
        const message = "Another program on this computer wants to change what Mivo may do. Allow it?";
        await askUser(message, Object.fromEntries(guarded));
      }
      return settings.saveSettingsPatch(given);
    },
    async sessionApproval(request) {
      // Other modes, and a request that only wants to know the mode, go on without a question.
      if (sessionApprovalMode(request.mode) === "accept-edits") {
        const message =
          "Another program on this computer wants Mivo to edit files without asking in a chat. Allow it?";
        await askUser(message, { chat: request.id || "the next new one" });
      }
      return ask("sessionApproval", request);
    },
    async attemptRoutine(attempt) {
      // False for anything but a real run and undefined for an unknown routine; both go on to the
      // handler without a question. An empty list of steps is still asked about.
      const steps = attempt.dryRun === false && (await routineSteps(attempt.id));
      if (steps) {
        const { params, argumentOverrides } = attempt;
        const message = "Another program on this computer wants Mivo to run these steps. Allow it?";
        await askUser(message, { steps, params, argumentOverrides });
        // The routine can be edited while the dialog is open, so the steps are read again: the
        // user's word holds only for those they saw.
        if (canonicalJson(await routineSteps(attempt.id)) !== canonicalJson(steps)) {
          throw new Error("The routine has changed since the user was asked.");
        }
      }
      return ask("attemptRoutine", attempt);
    },
  };
}
