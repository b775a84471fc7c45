/*
 * Runs the approval decider against real files and links in a temporary folder, since its checks
 * on paths depend on what is on the disk. Each test builds its services with a scripted user,
 * hands over calls made by one helper, and looks at the answer, at `asked`, or at both. `asked`
 * lists the questions that reached the user, which tells a refusal by the user from one by a rule.
 * Services built twice over the same home stand for a restart of the program.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { type TestTurnOptions, testTurns } from "../../../testing/turnServices.ts";
import { callPlace } from "../../tools/files/callFolder.ts";
import type { InteractiveCall } from "./approvalDecider.ts";
import { makeSessionApproval } from "./sessionApproval.ts";

let home: string;
let folder: string;

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "mivo-approval-"));
  folder = join(home, "project");
  // `elsewhere` lies beside the project: in the home folder, but outside the session's folder.
  for (const name of ["project/sub", "elsewhere/deep"]) mkdirSync(join(home, name), { recursive: true });
});
afterEach(() => rmSync(home, { recursive: true }));

const turns = (options: Partial<TestTurnOptions> = {}) =>
  testTurns({ home, baseUrl: "http://127.0.0.1:9", ...options });

/**
 * The place comes from the call's own arguments, with `folder` as the base, so a `cwd` among them
 * moves the call. `more` is spread last and can replace any field, the place and the summary
 * included.
 */
function call(name: string, args: Record<string, unknown>, more: Partial<InteractiveCall> = {}) {
  const command = typeof args.command === "string" ? args.command : null;
  return { name, args, command, place: callPlace(args, folder), summary: name, ...more };
}

describe("accepted edits", () => {
  // A function, because `folder` has no value yet while the tests are being collected; it is set
  // before each one runs.
  const sessionApproval = () => makeSessionApproval("accept-edits", folder);
  const accepted = { verdict: "run", source: "session" };

  it.each([
    ["a new file", "src/new.txt", accepted],
    ["the parent folder", "../new.txt", "deny"],
    ["a link to a folder outside", "out/new.txt", "deny"],
    ["a link to a file outside that isn't there yet", "later.txt", "deny"],
    ["git's own files", "sub/.git/hooks/pre-commit", "deny"],
    ["a way back out of a link", "{folder}/out/../new.txt", "deny"],
  ])("only stay unasked in the session's folder: %s", async (_, path, expected) => {
    // Both links point out of the project, and the target of the second doesn't exist. With `out`
    // leading to elsewhere/deep, `out/../new.txt` is project/new.txt when the text alone is
    // shortened, but elsewhere/new.txt when the link is followed first. The last case therefore
    // fails if paths are tidied before links are resolved.
    symlinkSync(join(home, "elsewhere/deep"), join(folder, "out"));
    symlinkSync(join(home, "elsewhere/later.txt"), join(folder, "later.txt"));
    const { decider, asked } = turns({ answer: () => ({ verdict: "deny" }) });
    const args = { path: path.replace("{folder}", folder), content: "x" };
    const answer = await decider.interactiveDecide(
      call("write_file", args, { sessionApproval: sessionApproval() }),
    );
    expect(answer).toEqual(expected);
    // The refusals must come from the user's answer to one question, not from a rule.
    expect(asked).toHaveLength(expected === "deny" ? 1 : 0);
  });

  it("don't speak for the user where a check wants their word", async () => {
    const { decider, asked } = turns();
    const more = { sessionApproval: sessionApproval(), forceApproval: true };
    await decider.interactiveDecide(call("write_file", { path: "new.txt", content: "" }, more));
    expect(asked).toHaveLength(1);
  });

  it.each([
    ["a file that may be read", "notes.txt", accepted],
    ["a new file of secrets", "new.env", accepted],
    ["one whose secrets a failed edit would tell", ".env", "deny"],
  ])("need a word of the user's for an edit that tells a secret: %s", async (_, path, expected) => {
    const { decider } = turns({ answer: () => ({ verdict: "deny" }) });
    const name = path === "new.env" ? "write_file" : "edit_file";
    const args = { path, content: "x", old_string: "KEY=?", new_string: "" };
    const answer = await decider.interactiveDecide(call(name, args, { sessionApproval: sessionApproval() }));
    expect(answer).toEqual(expected);
  });

  it.each([
    ["notes.txt", accepted],
    [".ssh/authorized_keys", "deny"],
    ["project/.env.example", accepted],
  ])("in all of the home folder leave out what is hidden there: %s", async (path, expected) => {
    vi.stubEnv("HOME", home);
    const { decider } = turns({ answer: () => ({ verdict: "deny" }) });
    // Here the session's folder is the home folder itself, so `place` replaces the one that the
    // helper takes from `folder`, and HOME has to name the temporary folder as well.
    const more = { place: callPlace({}, home), sessionApproval: makeSessionApproval("accept-edits", home) };
    const answer = await decider.interactiveDecide(call("write_file", { path, content: "x" }, more));
    expect(answer).toEqual(expected);
    vi.unstubAllEnvs();
  });

  it("don't cover what replaces a file or moves elsewhere", async () => {
    writeFileSync(join(folder, "full.txt"), "text");
    const { decider, asked } = turns();
    const more = { sessionApproval: sessionApproval() };
    await decider.interactiveDecide(call("write_file", { path: "full.txt", content: "" }, more));
    await decider.interactiveDecide(call("write_file", { path: "a.txt", cwd: "sub", content: "" }, more));
    expect(asked).toHaveLength(2);
  });
});

it("the card tells where a write goes that leaves the folder, however its path is written", async () => {
  const { decider, asked } = turns();
  // The sixty `a/../` add 300 characters and cancel out. What is left,
  // docs/../../elsewhere/.profile, climbs from project/docs to the home folder and goes down into
  // elsewhere, so the reason has to name the resolved target.
  const path = `docs/${"a/../".repeat(60)}../../elsewhere/.profile`;
  for (const [tool, given] of [
    ["write_file", path],
    ["edit_file", path],
    ["multi_edit", path],
    ["edit_file", "a"],
  ] as const) {
    await decider.interactiveDecide(call(tool, { path: given, content: "" }));
  }
  const told = expect.stringContaining(`This writes to ${join(home, "elsewhere/.profile")}, outside `);
  expect(asked.map(({ reason }) => reason ?? null)).toEqual([told, told, told, null]);
  expect(asked.every(({ danger }) => !danger)).toBe(true);
});

it("edits are asked about with what they change", async () => {
  const { decider, asked } = turns();
  const [first, second] = [
    { old_string: "a\nb", new_string: "c" },
    { old_string: "x", new_string: "y" },
  ];
  await decider.interactiveDecide(
    call("edit_file", { path: "a.py", ...first, replace_all: true }, { summary: "edit a.py" }),
  );
  await decider.interactiveDecide(call("multi_edit", { path: "b.py", edits: [first, second] }));
  await decider.interactiveDecide(call("multi_edit", { path: "a.py", edits: [{ old_string: "x" }] }));
  // Two old lines and a new one, with `@@` between the edits of a multi_edit. The first summary
  // holds the path, so only replace_all is left to show; the second doesn't, so the path is shown.
  // The third edit has no new_string and gives no diff, so its raw edits are shown. toMatchObject
  // compares the length of arrays too, so a further argument would fail the test.
  const diff = "- a\n- b\n+ c";
  expect(asked[0]).toMatchObject({ diff, arguments: { shown: [{ name: "replace_all", value: "true" }] } });
  expect(asked[1]).toMatchObject({ diff: `${diff}\n@@\n- x\n+ y`, arguments: { shown: [{ name: "path" }] } });
  expect(asked[2]).toMatchObject({ arguments: { shown: [{ name: "path" }, { name: "edits" }] } });
  expect(asked[2]).not.toHaveProperty("diff");
});

it("unattended calls neither read secrets nor ask others where the user wants to be asked", () => {
  writeFileSync(join(folder, ".env"), "KEY=1");
  const decide = (name: string, args: Record<string, unknown>, allowNetworkReads = true) =>
    turns({ changes: { allowNetworkReads } }).decider.backgroundDecide({
      name,
      args,
      place: callPlace(args, folder),
    });
  expect(decide("read_file", { path: "notes" })).toBe("run");
  expect(decide("read_file", { path: ".env" })).toBe("deny");
  expect(decide("run_command", { command: "npm view react" })).toBe("run");
  expect(decide("run_command", { command: "npm view react" }, false)).toBe("deny");
});

it("plan mode refuses whatever changes something, also what would run by itself", async () => {
  const { decider, asked } = turns();
  const more = { sessionApproval: makeSessionApproval("plan") };
  const refused = { verdict: "deny", source: "session", reason: expect.stringContaining("Plan mode is on.") };
  for (const tool of ["write_file", "update_plan"]) {
    expect(await decider.interactiveDecide(call(tool, { path: "a", content: "" }, more))).toEqual(refused);
  }
  expect(asked).toEqual([]);
});

it("a refused call isn't asked about again in its session, also after a restart", async () => {
  const answer = () => ({ verdict: "deny", source: "human" }) as const;
  const first = turns({ answer });
  const sessionId = first.services.sessions.create();
  const touch = (command: string) => call("run_command", { command }, { sessionId });
  await first.decider.interactiveDecide(touch("touch a"));
  // This refusal may be held in memory, but its command has a secret that must not reach the
  // stored session, as the last line checks.
  await first.decider.interactiveDecide(touch("curl -H 'token=abc123' x.org"));

  // New services over the same home, so the refusal of "touch a" has to come from what was stored.
  // The extra spaces in the next command must not make it a different one.
  const { decider, asked } = turns();
  expect(await decider.interactiveDecide(touch("touch   a"))).toEqual({
    verdict: "deny",
    source: "session",
    reason: expect.stringContaining("refused earlier in this chat"),
  });
  expect(asked).toEqual([]);
  expect(await decider.interactiveDecide(touch("touch b"))).toBe("run");
  expect(JSON.stringify(first.services.sessions.metadata(sessionId))).not.toContain("abc123");
});

it("one refused edit doesn't stand for the next one of its file", async () => {
  const { decider, asked, services } = turns({ answer: () => ({ verdict: "deny", source: "human" }) });
  const sessionId = services.sessions.create();
  const edit = (new_string: string) =>
    decider.interactiveDecide(
      call("edit_file", { path: "a", old_string: "x", new_string }, { sessionId, summary: "edit a" }),
    );
  // The third edit repeats the first and is refused from memory, hence two questions. Each is
  // awaited, so the first refusal is remembered before it is needed.
  for (const text of ["1", "2", "1"]) await edit(text);
  expect(asked).toHaveLength(2);
});

it('"always" holds for the same command in the same folder, and never for a danger', async () => {
  const { decider, asked, services } = turns({ answer: () => ({ verdict: "run", always: true }) });
  const inFolder = (command: string, cwd: string) =>
    decider.interactiveDecide(call("run_command", { command, cwd }));
  await inFolder("node -e 1", "sub");
  expect(asked).toMatchObject([{ allowlistAction: true, curateScope: "folder", cwd: join(folder, "sub") }]);
  expect(services.settings().allowlist.join()).toContain(join(folder, "sub"));
  // `cwd` must be applied once: sub/sub would mean that a place already in sub was resolved
  // against it again.
  expect(services.settings().allowlist.join()).not.toContain(join(folder, "sub/sub"));
  await inFolder("node -e 1", "sub");
  expect(asked).toHaveLength(1);
  await inFolder("node -e 1", ".");
  expect(asked).toHaveLength(2);

  // The scripted user says "always" to the danger too, so an unchanged count shows that the
  // decider itself drops it.
  const rules = services.settings().allowlist.length;
  await inFolder("rm -rf /", ".");
  expect(asked.at(-1)).toMatchObject({ danger: true, allowlistAction: false });
  expect(services.settings().allowlist).toHaveLength(rules);
});
