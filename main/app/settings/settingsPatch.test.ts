/*
 * Pins down what survives the checks between a window's request and the stored settings. Tables of
 * inputs and results cover single values and the answers of the first start; separate tests cover
 * the merging of allowed commands, the checks handed in from other areas and the values that a
 * policy holds.
 */
import { expect, onTestFinished, test } from "vitest";
import type { Settings } from "../../../common/settings/settings.ts";
import { setGateOverrides } from "../../safety/commands/commandClassification.ts";
import {
  baseChecks,
  checkedAllowlist,
  onboardingPatch,
  sanitizeSettingsPatch,
  withoutHeld,
} from "./settingsPatch.ts";

// An empty result means that the key is dropped, so the stored value stays as it was. Numbers out
// of range are moved to a limit instead: a `roundBudget` of 0 becomes 16 and 250.7 becomes 100,
// while the text "20" is dropped. An empty `hotkey` is a value of its own and is kept. `userTools`
// falls away because `baseChecks` brings no check for it.
test.each([
  [{ voiceSpeakRate: 5 }, { voiceSpeakRate: 3 }],
  [{ voiceSpeakRate: "fast" }, { voiceSpeakRate: 1 }],
  [{ roundBudget: 0 }, { roundBudget: 16 }],
  [{ roundBudget: 250.7 }, { roundBudget: 100 }],
  [{ roundBudget: "20" }, {}],
  [{ sessionRetentionDays: -3 }, { sessionRetentionDays: 0 }],
  [{ liveIdleTimeoutMins: 0.5 }, {}],
  [{ deepgramApiKey: "  " }, {}],
  [{ deepgramApiKey: " key " }, { deepgramApiKey: "key" }],
  [{ hotkey: "" }, { hotkey: "" }],
  [{ captureContextLevel: "everything" }, {}],
  [{ morvaneEffort: "xhigh" }, { morvaneEffort: "xhigh" }],
  [{ morvaneEffort: "thinking" }, {}],
  [{ frontierModelByHarness: { claude: "no such model", shell: "x" } }, {}],
  [{ feedUpdates: {} }, {}],
  [{ feedUpdates: { "*": "manual", "Bad Name": "auto" } }, { feedUpdates: { "*": "manual" } }],
  [{ personalSources: "Mail, mail\nChat" }, { personalSources: ["mail", "chat"] }],
  [{ awsRegion: "us-west-2" }, { awsRegion: "us-west-2" }],
  [{ awsRegion: "us-west-2; rm" }, {}],
  [{ toolsEnabled: "true" }, {}],
  [
    { apiKey: "k", account: {}, liveConsentAccepted: true, onboarded: true, triggers: [], constructor: 1 },
    {},
  ],
  [{ userTools: [{}], allowlist: "ls\n# no\nls" }, { allowlist: ["ls"] }],
  ["no record", {}],
])("of %j a window may set %j", (patch, expected) => {
  expect(sanitizeSettingsPatch(patch).patch).toEqual(expected);
});

test("a page's changes to the allowed commands leave those of other windows", () => {
  const change = { added: ["make", "make", "# no"], removed: ["ls", "unknown"] };
  // Removal comes first and leaves "pwd"; then "make" is added once, and the "# no" line is
  // dropped as no rule. Removing "unknown" matches nothing and does no harm.
  expect(checkedAllowlist(change, ["ls", "pwd"])).toEqual(["pwd", "make"]);
  // An `added` that isn't a list counts as empty, so a malformed change can't wipe the stored
  // rules.
  expect(checkedAllowlist({ added: "make" }, ["pwd"])).toEqual(["pwd"]);
  const deploy = "./deploy now (in /p)";
  // With this phrase marked as dangerous, a new rule containing it is refused, but the one already
  // stored stays, because stored rules aren't checked again.
  setGateOverrides({ dangerPhrases: [{ phrase: "deploy now", why: "It deploys" }] });
  // The overrides outlast the test unless they are reset, and would then change the results of
  // later ones.
  onTestFinished(() => setGateOverrides({}));
  expect(checkedAllowlist({ added: ["make", "./deploy now (in /q)"] }, [deploy])).toEqual([deploy, "make"]);
});

test("what other areas check is taken as far as they accept it", () => {
  const checks = {
    ...baseChecks,
    userTools: () => ({ tools: ["good"], errors: ["One is wrong."] }),
    // Accepting no field at all must leave the key out, not store an empty record.
    connectorConfig: () => ({}),
  };
  expect(sanitizeSettingsPatch({ userTools: "[]", connectorConfig: { x: {} } }, checks)).toEqual({
    patch: { userTools: ["good"] },
    userToolErrors: ["One is wrong."],
  });
  // A number is neither list, text nor record, so the check isn't even called and its error
  // doesn't appear.
  expect(sanitizeSettingsPatch({ userTools: 1 }, checks)).toEqual({ patch: {}, userToolErrors: [] });
});

// One telemetry answer sets both sharing choices and notes that the user was asked, for `false` as
// well. The text "no" is no answer, and a key such as `apiKey` is never taken from here.
test.each([
  [undefined, {}],
  [
    { role: "dev", baseUrl: " https://a ", remoteEnabled: true },
    { role: "dev", baseUrl: "https://a", remoteEnabled: true },
  ],
  [{ role: 1, baseUrl: " ", remoteEnabled: "true", telemetryEnabled: "no", apiKey: "k" }, {}],
  [
    { telemetryEnabled: false },
    { shareProductAnalytics: false, shareToolSafety: false, telemetryPrompted: true },
  ],
])("of the first start's answers %j is kept %j", (answers, kept) => {
  expect(onboardingPatch(answers)).toEqual({ onboarded: true, ...kept });
});

test("what the organisation decides isn't stored as the user's choice, but lists are", () => {
  // Being held takes both a policy as the source and a value that isn't a list: `allowlist` stays
  // in spite of its policy, and `model` stays because a project set it.
  const settingsSources = { shareToolSafety: "policy", allowlist: "policy", model: "project" } as const;
  const chosen = { shareToolSafety: false, allowlist: ["make"], model: "m", roundBudget: 8 };
  const { shareToolSafety: _, ...own } = chosen;
  expect(withoutHeld(chosen, { ...chosen, settingsSources } as object as Settings)).toEqual(own);
});
