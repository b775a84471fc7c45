/*
 * Checks the settings store against real files in a temporary folder. Each test writes settings as
 * raw text or JSON, loads or saves through a store, then compares the returned record with what
 * stands on disk. The two differ on purpose: a loaded record is complete and normalized, while the
 * file holds the user's own values. Later tests add project and policy files, a secret box whose
 * answers the test controls, and a process killed in the middle of writing. Stores keep state
 * between calls, so the order of steps within a test matters.
 */
import fs from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { makerEndpoints } from "../../../common/makerEndpoints.ts";
import { settingsStoreDefaults } from "../../../common/settings/settingDefaults.ts";
import { killWhileRunning } from "../../../testing/killWhileRunning.ts";
import { type SecretBox, SettingsStore, type SettingsStoreOptions } from "./settingsStore.ts";

let folder: string;
let file: string;
beforeEach(() => {
  folder = fs.mkdtempSync(join(tmpdir(), "settings-"));
  file = join(folder, "settings.json");
});
afterEach(() => fs.rmSync(folder, { recursive: true }));

/**
 * No policy file unless a test names one: the options are spread last, so a test's own
 * `policyFile` replaces the null.
 */
const storeOf = (options: SettingsStoreOptions = {}) =>
  new SettingsStore(folder, { policyFile: null, ...options });
/**
 * A string goes to disk untouched, which lets a test write broken JSON or a byte order mark;
 * anything else is serialized first.
 */
const store = (values: unknown) =>
  fs.writeFileSync(file, typeof values === "string" ? values : JSON.stringify(values));
const stored = () => JSON.parse(fs.readFileSync(file, "utf8")) as Record<string, unknown>;

test("without any file the defaults hold, and the first save makes a private one", () => {
  const settings = storeOf();
  expect(settings.load()).toEqual({
    ...settingsStoreDefaults,
    credentialsSealed: false,
    lockedSecrets: [],
    apiKeyEncrypted: false,
    managementTokenEncrypted: false,
    settingsRecovery: null,
    settingsSources: {},
  });
  expect(settings.save({ role: " tester " }).role).toBe("tester");
  // The mask drops the file type bits from the mode, leaving the permissions: read and write for
  // the owner, nothing for others.
  expect(fs.statSync(file).mode & 0o777).toBe(0o600);
  // The role's row has no `stored` form, so its spaces reach the file and are trimmed only on
  // reading.
  expect(stored()).toEqual({ role: " tester ", schemaVersion: 1 });
});

// Numbers are brought into range ("250" becomes 100) and unreadable ones fall back to the default,
// 16. Turning `{ toString: 1 }` into text or a number would throw, so it must be caught by type.
// The two "maybe" rows differ because `allowNetworkReads` reads anything unclear as no, whereas
// `confinePlacelessReads` keeps its default, yes.
test.each([
  ["roundBudget", "250", 100],
  ["roundBudget", 7.9, 7],
  ["roundBudget", "many", 16],
  ["roundBudget", { toString: 1 }, 16],
  ["voiceSpeakRate", 0.333, 0.5],
  ["voiceSpeakRate", 2.345, 2.35],
  ["sessionRetentionDays", -5, 0],
  ["sessionRetentionDays", " ", 30],
  ["captureContextLevel", "Rich", "standard"],
  ["awsRegion", "EU-central-1", "us-west-2"],
  ["activityHistoryApps", "Mail, mail,  Slack  Two", ["Mail", "Slack Two"]],
  ["account", { workspace: "w" }, null],
  ["morvaneEffort", "xhigh", "xhigh"],
  [
    "frontierModelByHarness",
    { claude: "gone", codex: "gpt-5.6" },
    { claude: "claude-opus-5", codex: "gpt-5.6" },
  ],
  ["chatBounds", { x: 1, y: 2, width: 3, height: "4" }, null],
  ["allowNetworkReads", "maybe", false],
  ["confinePlacelessReads", "maybe", true],
])("%s stored as %j loads as %j", (key, value, expected) => {
  store({ [key]: value, schemaVersion: 1 });
  expect((storeOf().load() as unknown as Record<string, unknown>)[key]).toEqual(expected);
});

test("one stored consent makes the others a no, and the older key counts without any", () => {
  const consents = (values: unknown) => {
    store(values);
    const { shareModelImprovement, shareProductAnalytics, shareToolSafety } = storeOf().load();
    return [shareModelImprovement, shareProductAnalytics, shareToolSafety];
  };
  // The other two would be true by default, as the empty file below shows; a single stored answer
  // is enough to turn them off.
  expect(consents({ shareModelImprovement: true })).toEqual([true, false, false]);
  expect(consents({ telemetryEnabled: false })).toEqual([false, false, false]);
  expect(consents({})).toEqual([false, true, true]);
});

test("a damaged file is moved aside, told without its content, and doesn't block saving", () => {
  store('{"apiKey": sk-secret}');
  const settings = storeOf();
  const { settingsRecovery } = settings.load();
  // A JSON parser's message may quote the text it failed on, so passing it through as the detail
  // could reveal a key.
  expect(settingsRecovery).toMatchObject({
    reason: "corrupt",
    detail: expect.not.stringContaining("secret"),
  });
  expect(fs.readFileSync(settingsRecovery?.backupPath ?? "", "utf8")).toContain("sk-secret");
  // Saving writes a good file again, but the same store goes on reporting the recovery, so the
  // user can still learn of the backup.
  expect(settings.save({ role: "x" }).settingsRecovery?.reason).toBe("corrupt");
});

// The preparations are functions because the table is built before `beforeEach` has set `file`.
// The huge file is one byte past the limit of 8,388,608.
test.each([
  [
    "a newer version",
    () => store({ schemaVersion: 2, role: "x" }),
    "unsupported schema version 2 (this build supports 1)",
  ],
  ["a folder in its place", () => fs.mkdirSync(file), "is a directory, not a regular file"],
  ["a huge file", () => fs.writeFileSync(file, " ".repeat(8_388_609)), "past the 8388608-byte ceiling"],
])("%s is neither used nor overwritten, until it is mended", (_, prepare, detail) => {
  prepare();
  const settings = storeOf();
  expect(settings.load()).toMatchObject({ role: "", settingsRecovery: { reason: "unreadable" } });
  // Loading falls back to defaults, but saving must throw: writing those defaults plus the patch
  // would destroy a file that may still be good.
  expect(() => settings.save({ role: "y" })).toThrow(detail);
  // Recursive because in one case a folder stands at this path.
  fs.rmSync(file, { recursive: true });
  expect(settings.save({ role: "y" }).settingsRecovery).toBeNull();
});

const box: SecretBox = {
  available: true,
  ask: async () => true,
  encrypt: (text) => `sealed:${text}`,
  // Keeps the contract of `SecretBox` by throwing for foreign text. The prefix is seven characters
  // long, hence the slice.
  decrypt(sealed) {
    if (!sealed.startsWith("sealed:")) throw new Error("not ours");
    return sealed.slice(7);
  },
};

test("secrets are sealed where that can be had, and cleared as a pair", () => {
  const settings = storeOf({ secretBox: box });
  expect(settings.save({ apiKey: " k1 " })).toMatchObject({ apiKey: "k1", apiKeyEncrypted: true });
  expect(stored()).toEqual({ apiKeyEnc: "sealed:k1", schemaVersion: 1 });
  // Without a box the sealed key can't be opened: it reads as empty, and `credentialsSealed` tells
  // that apart from having no key.
  expect(storeOf().load()).toMatchObject({ apiKey: "", credentialsSealed: true });
  // Plain keys of the patch are applied before its secrets, so the new mode already governs the
  // key saved with it. Both old forms are deleted first, so no sealed k1 is left beside k2.
  expect(settings.save({ credentialsStore: "file", apiKey: "k2" }).apiKeyEncrypted).toBe(false);
  expect(stored()).toMatchObject({ apiKey: "k2" });
  expect(settings.save({ apiKey: null }).apiKey).toBe("");
  expect(Object.keys(stored())).toEqual(["credentialsStore", "schemaVersion"]);

  const plain = storeOf();
  plain.save({ credentialsStore: "keyring", apiKey: "k3" });
  // Only the refresh token insists on a box in keyring mode; the API key above was stored as text.
  // The error comes before the file is written, so k3 survives.
  expect(() => plain.save({ managementRefreshToken: "t" })).toThrow("Secure credential storage is required");
  expect(stored()).toMatchObject({ apiKey: "k3" });
});

test("a secret that the system doesn't open yet is tried again", () => {
  store({ apiKeyEnc: "sealed:k1", schemaVersion: 1 });
  let isLocked = true;
  const settings = storeOf({
    secretBox: {
      ...box,
      decrypt(sealed) {
        // A failed decrypt makes the record incomplete, and the store doesn't keep such a record.
        // The next `load` therefore tries again although no file has changed.
        if (isLocked) throw new Error("locked");
        return box.decrypt(sealed);
      },
    },
  });
  expect(settings.load().apiKey).toBe("");
  isLocked = false;
  expect(settings.load()).toMatchObject({ apiKey: "k1", apiKeyEncrypted: true });
  expect(settings.load()).toBe(settings.load());
});

test("what is sealed waits for the keyring, and a secret that is saved meanwhile never stands in the clear", async () => {
  store({ apiKeyEnc: "sealed:k1", deepgramApiKey: "d1", schemaVersion: 1 });
  // Replaced at once, since a promise runs its executor synchronously; calling `unlock` later
  // plays the user's answer.
  let unlock = (_: boolean) => {};
  const answer = new Promise<boolean>((resolve) => {
    unlock = resolve;
  });
  let available: boolean | null = null;
  const ask = vi.fn(async () => {
    available = await answer;
    return available;
  });
  const encrypt = (text: string) => {
    if (!available) throw new Error("locked");
    return box.encrypt(text);
  };
  // Spreading `box` would fix `available` at true. The getter keeps it live, so the store sees it
  // go from null to the answer.
  const secretBox = Object.defineProperty({ ...box, ask, encrypt }, "available", { get: () => available });
  const settings = storeOf({ secretBox });
  expect(settings.load()).toMatchObject({ apiKey: "", deepgramApiKey: "d1", lockedSecrets: ["apiKey"] });
  // Neither this patch nor the next has anything to seal: an empty secret only clears, and "file"
  // in the patch itself overrides the stored mode.
  expect(settings.beforeSave({ role: "x", apiKey: "" })).toBeNull();
  expect(settings.beforeSave({ apiKey: "k2", credentialsStore: "file" })).toBeNull();
  const ready = settings.beforeSave({ apiKey: "k2" });
  // An unanswered box still counts as the one to use, so `encrypt` throws before anything is
  // written, rather than the key being stored as text.
  expect(() => settings.save({ apiKey: "k2" })).toThrow("locked");
  unlock(true);
  await Promise.all([ready, settings.opened()]);
  // Still k1, as the failed save left the file alone. The answer is part of the state that `load`
  // compares, so a new record is made without a file change.
  expect(settings.load()).toMatchObject({ apiKey: "k1", lockedSecrets: [] });
  expect(settings.save({ apiKey: "k2" }).apiKey).toBe("k2");
  expect(stored()).toMatchObject({ apiKeyEnc: "sealed:k2" });

  // Nobody is asked for what isn't there.
  ask.mockClear();
  // Back to unanswered, because a box that has answered isn't asked again and the check below
  // would prove nothing.
  available = null;
  store({ role: "x" });
  await storeOf({ secretBox }).opened();
  expect(ask).not.toHaveBeenCalled();
});

test("a patch merges into records, replaces lists, and older keys give way", () => {
  store({ feedUpdates: { news: "off", "*": "manual" }, allowlist: ["a"], autoApprove: true, baseUrl: "x" });
  const settings = storeOf();
  // `feedUpdates` is merged entry by entry, so `news` stays and null removes `*`. The list is
  // replaced, then trimmed and rid of blanks and duplicates. "é" takes two bytes in UTF-8, so 5000
  // of them make 10,000 bytes, over the limit of 8192 although the character count is under it.
  const after = settings.save({
    feedUpdates: { "news/item-1": "auto", "*": null } as never,
    allowlist: ["b", " b ", ""],
    baseUrl: ` ${makerEndpoints.modelService}`,
    customInstructions: "é".repeat(5000),
  });
  expect(after).toMatchObject({
    feedUpdates: { news: "off", "news/item-1": "auto" },
    allowlist: ["b"],
    autoApproveReads: true,
  });
  expect(Buffer.byteLength(after.customInstructions)).toBeLessThanOrEqual(8192);
  // The built-in address is stored as empty, even with a space before it, so the file doesn't pin
  // it.
  expect(stored()).toMatchObject({ baseUrl: "" });
  expect(stored()).not.toHaveProperty("autoApprove");
  expect(settings.addAllowlistRules(["c", "b"]).allowlist).toEqual(["b", "c"]);
});

test("other scopes add to the user's settings, each only what it may", () => {
  const project = join(folder, "repo");
  fs.mkdirSync(join(project, ".mivo"), { recursive: true });
  // The store starts in this subfolder, so the project's settings have to be found from further
  // up.
  fs.mkdirSync(join(project, "src"));
  fs.writeFileSync(
    join(project, ".mivo/settings.json"),
    JSON.stringify({ model: "m", allowlist: ["rm"], apiKey: "k" }),
  );
  const policyFile = join(folder, "policy.json");
  fs.writeFileSync(
    policyFile,
    JSON.stringify({
      autoApproveReads: false,
      commandSandboxEnabled: true,
      allowlist: ["a", "p"],
      personalSources: ["GitHub"],
      openToken: "t",
    }),
  );
  store({ allowlist: ["u", "a"], autoApprove: true, commandSandboxEnabled: false });
  const settings = storeOf({ cwd: join(project, "src"), policyFile });
  // Of the project's three keys only `model` counts. The policy's rules come after the user's, and
  // "a", which both hold, appears once.
  expect(settings.load()).toMatchObject({
    model: "m",
    apiKey: "",
    allowlist: ["u", "a", "p"],
    autoApproveReads: false,
    commandSandboxEnabled: true,
    settingsSources: { model: "project", commandSandboxEnabled: "policy" },
  });
  // As a page does that shows the whole lists.
  settings.save({ allowlist: ["u", "a", "p"], personalSources: ["github", "slack"] });
  // "p" is dropped as the policy's alone, but "a" stays because the user had it too. The policy's
  // "GitHub" is normalized before comparing, so "github" counts as the same entry.
  expect(stored()).toMatchObject({ allowlist: ["u", "a"], personalSources: ["slack"] });
  fs.writeFileSync(policyFile, "broken");
  expect(settings.load()).toMatchObject({ autoApproveReads: true, commandSandboxEnabled: false });
  settings.addAllowlistRules(["n"]);
  // Adding starts from the user's own list, not from the loaded one that includes other scopes.
  expect(stored()).toMatchObject({ allowlist: ["u", "a", "n"] });
});

test.each([
  [{ autoApprove: true }, { autoApproveReads: false }, { autoApproveReads: true }],
  [{ autoApprove: false }, { autoApproveReads: true }, { autoApproveReads: false }],
  [{ telemetryEnabled: false }, { shareProductAnalytics: true }, { shareProductAnalytics: false }],
])("the policy %j holds over the user's %j", (policy, own, held) => {
  const policyFile = join(folder, "policy.json");
  fs.writeFileSync(policyFile, JSON.stringify(policy));
  store(own);
  // The source is expected under the current key, even though the policy used the older name.
  const settingsSources = Object.fromEntries(Object.keys(held).map((key) => [key, "policy"]));
  expect(storeOf({ policyFile }).load()).toMatchObject({ ...held, settingsSources });
});

test("what other people's files hold, or where they lie, never stops the settings from loading", () => {
  const project = join(folder, "repo");
  fs.mkdirSync(join(project, ".mivo"), { recursive: true });
  // Deep enough that a function calling itself for each level would run out of stack.
  const deepList = "[".repeat(200_000) + "]".repeat(200_000);
  fs.writeFileSync(join(project, ".mivo/settings.json"), `{"model": ${deepList}}`);
  const policyFile = join(folder, "loop");
  // A link to itself can't be resolved, so opening it fails with an error other than "not found".
  fs.symlinkSync(policyFile, policyFile);
  store({ model: "mine" });
  expect(storeOf({ cwd: project, policyFile }).load().model).toBe("mine");
});

test("the same record is handed out to read until a file changes, also by hand", () => {
  store({ triggers: [{ id: "t" }], schemaVersion: 1 });
  const settings = storeOf();
  const loaded = settings.load();
  expect(settings.load()).toBe(loaded);
  // Freezing reaches nested records too. All readers share one record, so a change by one would
  // show up for the others.
  expect(() => Object.assign(loaded.triggers[0] as object, { id: "changed" })).toThrow("read only");
  // `sources` hands out a copy, so this change must not reach the values the store keeps.
  (settings.sources().values.triggers as { id: string }[])[0]!.id = "changed";
  expect(settings.load().triggers).toEqual([{ id: "t" }]);
  // `JSON.parse` makes `__proto__` an ordinary own key, but copying it by assignment would set the
  // prototype, and `model` would then be inherited as "x".
  store('\ufeff{"role": "by hand", "__proto__": {"model": "x"}}');
  expect(settings.load()).toMatchObject({ role: "by hand", model: "", settingsRecovery: null });
  // No save came before this: loading alone added the missing `schemaVersion`, and the odd key had
  // to survive that rewrite.
  expect(fs.readFileSync(file, "utf8")).toMatch(/"__proto__": \{\s+"model": "x"\s+\},\s+"schemaVersion": 1/);
});

test("a linked settings file stays a link", () => {
  const real = join(folder, "real.json");
  fs.writeFileSync(real, "{}");
  // The relative target is resolved from the link's folder, not from the working directory.
  fs.symlinkSync("real.json", file);
  storeOf().save({ role: "x" });
  // `lstat` looks at the link itself. Renaming a new file onto this path would have replaced the
  // link and left the real file stale.
  expect(fs.lstatSync(file).isSymbolicLink()).toBe(true);
  expect(fs.readFileSync(real, "utf8")).toContain('"role": "x"');
});

test("a program killed while saving leaves a whole file", async () => {
  // Gives the loop a whole file to start from, with a number that the child never writes.
  store({ n: -1, schemaVersion: 1 });
  // Several delays let the kill land at different points of a write, and the long text makes each
  // write take longer.
  for (const ms of [20, 27, 34]) {
    await killWhileRunning(
      join(import.meta.dirname, "settingsFile.ts"),
      `const file = new SettingsFile(${JSON.stringify(folder)});
       for (let n = 0; n < 10_000; n++) {
         file.write({ n, text: "x".repeat(100_000) });
         if (n === 1) underWay();
       }`,
      ms,
    );
    // Which write came last is left to chance, so any number will do; a half-written file would
    // already fail to parse in `stored`.
    expect(stored()).toMatchObject({ n: expect.any(Number), schemaVersion: 1 });
  }
});
