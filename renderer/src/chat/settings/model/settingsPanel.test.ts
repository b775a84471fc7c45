/*
 * Drives a settings panel against a fake main process and compares the calls it received with the
 * state in the store. Time stands still here: scheduled actions gather in a set until pause runs
 * them, while settled lets pending promises finish. A test therefore types or chooses, pauses, and
 * waits for settled where the answer to a save matters. The setup before each test leaves the
 * panel started and its settings loaded.
 */
import { beforeEach, expect, test } from "vitest";
import { type Answers, fakeMain } from "../../../../../testing/fakeMain.ts";
import { createSettingsPanel, retentionLabel, type SettingsPanel } from "./settingsPanel.ts";
import { markFor } from "./settingsPanelState.ts";

/**
 * A timeout of zero fires after the promise callbacks already queued, so loads and saves have
 * reached the store by then.
 */
const settled = () => new Promise((done) => setTimeout(done, 0));
const stored = {
  configured: true,
  baseUrl: "https://one.example",
  baseUrlSource: "settings",
  apiKeySet: false,
  apiKeySource: "none",
  models: [],
  allowlist: ["ls", "pwd"],
  roundBudget: 16,
  sessionRetentionDays: 30,
  settingsSources: { sessionRetentionDays: "user" } as Record<string, string>,
  defaults: { roundBudget: 16, baseUrl: "https://maker.example", allowlist: [] },
};

let answers: Answers;
let main: ReturnType<typeof fakeMain>;
let timers: Set<() => void>;
let says: boolean;
let questions: string[];
let panel: SettingsPanel;
let close: () => void;

beforeEach(async () => {
  answers = { getSettings: () => stored, saveSettings: () => stored, setPrivacy: () => stored };
  main = fakeMain(answers);
  timers = new Set();
  questions = [];
  says = false;
  panel = createSettingsPanel({
    api: main.api,
    // The delay is ignored, so the pauses of typed text and the delays of spinners land in the
    // same set.
    schedule(action) {
      timers.add(action);
      return () => timers.delete(action);
    },
    async ask(question) {
      questions.push(question);
      return says;
    },
  });
  // This comes before start, while loaded is still false, so the change reaches the form but no
  // save. Loading then replaces it: stored has no toolsEnabled, and the default is true.
  panel.onSetNow("toolsEnabled", false);
  close = panel.start();
  await settled();
});

const pause = () => {
  // Runs over a copy, because a save that starts here schedules its spinner in the same set; that
  // one has to wait for the next pause.
  for (const run of [...timers]) {
    timers.delete(run);
    run();
  }
};
const saved = () => main.called("saveSettings").map(([patch]) => patch);
const form = () => panel.store.get().form;

test("nothing is saved before the settings are there; then typed text once it rests, and what is closed on as well", () => {
  expect(saved()).toEqual([]);
  expect(form().toolsEnabled).toBe(true);
  panel.onSetText("roundBudget", "2");
  // Typing again cancels the first pause, so "2" is never sent and "20" goes out as a number.
  panel.onSetText("roundBudget", "20");
  pause();
  expect(saved()).toEqual([{ roundBudget: 20 }]);
  // An empty box gives no number, so the pause ends without a save.
  panel.onSetText("roundBudget", "");
  pause();
  panel.onSetText("customInstructions", "Be brief.");
  // A trigger that is pulled closes the settings over what is being typed.
  panel.onSetText("baseUrl", "https://tw");
  close();
  // No waiting is needed, as a save calls the main process before its first await. Closing flushes
  // the instructions but leaves out the address.
  expect(saved().slice(1)).toEqual([{ customInstructions: "Be brief." }]);
});

test("an address is saved when its box is left, never half typed, and forgotten when the user goes back on it", () => {
  panel.onSetText("baseUrl", "https://tw");
  // No pause is scheduled for baseUrl, so there is nothing to run; the typed text stays in the
  // form until it is flushed or reverted.
  pause();
  expect(saved()).toEqual([]);
  panel.revert("baseUrl");
  expect(form().baseUrl).toBe("https://one.example");
  panel.onSetText("baseUrl", "https://two.example");
  panel.flushText("baseUrl");
  // The first flush removed the waiting entry, so this one finds nothing to save.
  panel.flushText("baseUrl");
  expect(saved()).toEqual([{ baseUrl: "https://two.example" }]);
});

test("a device's name that is being typed stays when a sign-in brings the settings anew", async () => {
  panel.onDeviceNameChange("Stu");
  answers.getSettings = () => ({ ...stored, deviceName: "desk" });
  // The sign-in loads the settings again, but the remote fields are filled at the first load
  // alone, so "desk" doesn't replace "Stu".
  main.send("onLoginDone", { ok: true });
  await settled();
  expect(panel.store.get().remote.deviceName).toBe("Stu");
});

test("of the allowed commands only changes are sent, again with each save in case one failed", async () => {
  answers.saveSettings = () => Promise.reject(new Error("full"));
  panel.onSetText("allowlist", "pwd\nma");
  pause();
  await settled();
  expect(panel.store.get().status.kind).toBe("error");
  panel.onSetText("allowlist", "pwd\nmake");
  pause();
  // A failed save may still have been stored, so "ma" is listed as removed the second time though
  // it was never confirmed. For the same reason "ls" is added again below, while "pwd" was left
  // alone throughout and appears in neither list.
  expect(saved()).toEqual([
    { allowlist: { added: ["ma"], removed: ["ls"] } },
    { allowlist: { added: ["make"], removed: ["ls", "ma"] } },
  ]);
  panel.onSetText("allowlist", "ls\npwd");
  pause();
  expect(saved().at(-1)).toEqual({ allowlist: { added: ["ls"], removed: ["ma", "make"] } });
});

test("allowed commands that were no rules stay as typed, and are named", async () => {
  answers.saveSettings = () => ({ ...stored, allowlist: ["ls", "make"] });
  panel.onSetText("allowlist", "ls\nmake\nmake build (in ~/shop)\ncat notes.txt");
  pause();
  await settled();
  expect(form().allowlist).toContain("make build (in ~/shop)");
  // Refused are the added rules that the answer lacks. "make" came back and "ls" was there before,
  // so neither is named.
  expect(panel.store.get().refusedRules).toEqual(["make build (in ~/shop)", "cat notes.txt"]);
});

test("what the organisation's policy holds can't be reset; its lists can be changed", async () => {
  const settingsSources = { roundBudget: "policy", allowlist: "policy" };
  const modified = () =>
    (["roundBudget", "allowlist"] as const).map((key) => markFor(panel.store.get(), key).modified);
  answers.getSettings = () => ({ ...stored, roundBudget: 8, settingsSources });
  // Starting again loads the changed answer into the same store.
  panel.start();
  await settled();
  // A roundBudget of 8 differs from its default of 16 but is held by policy, so it isn't marked.
  // The allowlist is marked under the same policy.
  expect(modified()).toEqual([false, true]);
});

test("the applications stand as they were stored, but what is typed on stays", async () => {
  let answer = (_: unknown) => {};
  // Holds the save open until store answers it, so that typing can go on in between.
  answers.saveSettings = () => new Promise((resolve) => (answer = resolve));
  const store = async (activityHistoryApps: string[]) => {
    answer({ ...stored, activityHistoryApps });
    await settled();
  };
  panel.onSetText("activityHistoryApps", "Slack, slack");
  pause();
  panel.onSetText("activityHistoryApps", "Slack, slack, Ter");
  // The first save answers while new text waits for its pause, and waiting text wins over what
  // arrives. After the next pause nothing waits, so the answer is shown, one application to a
  // line.
  await store(["Slack"]);
  expect(form().activityHistoryApps).toBe("Slack, slack, Ter");
  pause();
  await store(["Slack", "Ter"]);
  expect(form().activityHistoryApps).toBe("Slack\nTer");
});

test("a first retention is asked about, as nothing was removed before; until then none is shown as chosen", async () => {
  answers.getSettings = () => ({ ...stored, settingsSources: {} });
  panel.start();
  await settled();
  expect(retentionLabel(form().sessionRetentionDays)).toBe("Not chosen: everything is kept");
  // The placeholder for no choice isn't a number, so choosing it again saves nothing.
  panel.onSetNow("sessionRetentionDays", form().sessionRetentionDays);
  await panel.setRetention("365");
  expect(questions).toHaveLength(1);
  expect(saved()).toEqual([]);
});

test("a shorter retention is asked about first", async () => {
  await panel.setRetention("7");
  expect(questions).toEqual([expect.stringContaining("only 7 days")]);
  // The question comes before the form is changed, so a refusal leaves the old period standing.
  expect(form().sessionRetentionDays).toBe("30");
  await panel.setRetention("90");
  says = true;
  await panel.setRetention("0");
  // 90 is longer than the stored 30 and goes through unasked; 0 is shorter, is asked about and
  // gets a yes.
  expect(saved()).toEqual([{ sessionRetentionDays: 90 }, { sessionRetentionDays: 0 }]);
  expect(questions).toHaveLength(2);
});

test("the sharing choices are saved together, and a reset goes back to what holds without any", () => {
  panel.onSetNow("shareToolSafety", false);
  // One switch was changed, yet all four go out with the values the form holds.
  expect(main.called("setPrivacy")).toEqual([
    [
      {
        shareModelImprovement: false,
        shareProductAnalytics: true,
        shareToolSafety: false,
        useCommunityInstincts: false,
      },
    ],
  ]);
  panel.reset("baseUrl");
  expect(saved()).toEqual([{ baseUrl: "https://maker.example" }]);
});

test("errors in the user's own tools stay until a save finds none, whichever page is shown", () => {
  const errors = () => panel.store.get().userToolErrors;
  main.send("onSettingsChanged", { ...stored, userToolErrors: ["bad"] });
  panel.showPage("account");
  // This message has no userToolErrors at all, which leaves the old ones standing; the empty list
  // further down is what clears them.
  main.send("onSettingsChanged", stored);
  expect(errors()).toEqual(["bad"]);
  main.send("onSettingsChanged", { ...stored, userToolErrors: [] });
  expect(errors()).toEqual([]);
});
