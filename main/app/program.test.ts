import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import {
  channelOf,
  type HandledName,
  hiddenRequests,
  pageRequests,
} from "../../common/pages/channels/pageChannels.ts";
import { next, programForTests } from "../../testing/runningProgram.ts";
import { callsTools, type ModelService, says } from "../../testing/services/modelService.ts";
import { createTestShell, type TestShell } from "../../testing/testShell.ts";

const program = programForTests();
let folder: string;
let service: ModelService;
let shell: TestShell;

beforeEach(() => {
  ({ folder, service } = program);
});

type Page = Awaited<ReturnType<typeof started>>;
async function started(env?: NodeJS.ProcessEnv) {
  const page = await program.start(env);
  ({ shell } = program);
  return page;
}

test.each([
  [
    "settings that can't be read",
    () => {
      rmSync(join(folder, "data/settings.json"));
      mkdirSync(join(folder, "data/settings.json"));
    },
  ],
  ["no place for sessions", () => writeFileSync(join(folder, "data/sessions"), "")],
])("the window opens with %s", async (_, prepare) => {
  prepare();
  const page = await started();
  expect(await page.listSessions()).toEqual([]);
  expect((await page.getSettings()).configured).toBe(true);
});

test("the window opens also where the program was started in a folder that is gone", async () => {
  const before = process.cwd();
  const gone = join(folder, "gone");
  mkdirSync(gone);
  process.chdir(gone);
  rmSync(gone, { recursive: true });
  try {
    expect((await (await started()).getSettings()).configured).toBe(true);
    expect(process.cwd()).toBe(join(folder, "home"));
  } finally {
    process.chdir(before);
  }
});

test("with a locked keyring the window opens and says so, and the program connects once the user has unlocked it", async () => {
  const file = join(folder, "data/settings.json");
  const sealed = (text: string) => Buffer.from(createTestShell().secureStorage.seal(text)).toString("base64");
  const account = { name: "Ada", email: "", workspace: "", avatar: "" };
  writeFileSync(file, JSON.stringify({ onboarded: true, apiKeyEnc: sealed("own-key"), account }));
  let unlock = () => {};
  const keyring = new Promise<void>((resolve) => {
    unlock = resolve;
  });
  const page = await program.start({}, { keyring });
  // The key of the environment doesn't take the place of the user's own.
  expect(await page.getSettings()).toMatchObject({ configured: false, keyringLocked: true });
  const saved = page.saveSettings({ deepgramApiKey: "new-secret" });
  await page.saveSettings({ role: "dev" });
  const text = () => readFileSync(file, "utf8");
  expect(text()).toContain("dev");
  expect(text()).not.toMatch(/deepgram|new-secret/);

  unlock();
  expect(await saved).toMatchObject({
    configured: true,
    keyringLocked: false,
    account,
    deepgramKeySet: true,
  });
  expect(text()).toContain(sealed("new-secret"));
  const done = next(page.onBusy, ({ busy }) => !busy);
  await page.startChat("Hello");
  await done;
  expect(service.requests.at(-1)?.headers.authorization).toBe("Bearer own-key");
});

test("a keyring that can't be opened this time takes no account away", async () => {
  const account = { name: "Ada", email: "", workspace: "", avatar: "" };
  const stored = { onboarded: true, managementTokenEnc: "c2VhbGVk", account };
  writeFileSync(join(folder, "data/settings.json"), JSON.stringify(stored));
  const page = await program.start({}, { complete: false });
  expect(await page.getSettings()).toMatchObject({ configured: true, account });
});

test("a chat that can't be stored is refused with the reason", async () => {
  writeFileSync(join(folder, "data/sessions"), "");
  const page = await started();
  expect(await page.startChat("Hello")).toEqual({
    ok: false,
    error: expect.stringMatching(/^This chat couldn't be started, as it can't be stored: E/),
  });
});

test("a first start greets the user once, and keeps the answers", async () => {
  rmSync(join(folder, "data/settings.json"));
  await expect(started()).rejects.toThrow("no chat window");
  ({ shell } = program);
  const greeting = shell.windowOf("onboarding") as NonNullable<ReturnType<TestShell["windowOf"]>>;
  shell.fire("activate");
  expect(shell.windows.all()).toEqual([greeting]);
  const answers = { role: "dev", telemetryEnabled: false };
  expect(await shell.page(greeting).completeOnboarding(answers)).toBe(true);
  await expect.poll(() => shell.windows.all()).toEqual([shell.windowOf("chat")]);
  shell.app.quit();
  const page = await started();
  expect(await page.getSettings()).toMatchObject({ telemetryPrompted: true, shareToolSafety: false });
});

test("whatever pages can ask for has a handler", async () => {
  await started();
  const isFree = (name: HandledName) => {
    try {
      shell.channels.handle(channelOf(name), () => null)();
      return true;
    } catch {
      return false;
    }
  };
  const names = Object.keys({ ...pageRequests, ...hiddenRequests }) as HandledName[];
  await expect.poll(() => names.filter(isFree)).toEqual([]);
});

test("every window hears of the trigger bar", async () => {
  const page = await started();
  const changed = next(page.onSettingsChanged, ({ triggerBarHidden }) => triggerBarHidden);
  expect(await page.setTriggerBarHidden(true)).toBe(true);
  await changed;
  expect(await page.setTriggerBarHidden("no" as never)).toBe(false);
  expect((await page.activityHistoryStatus()).available).toBe(false);
});

test("a key that comes into the credentials file later is used, and the page told", async () => {
  const page = await started({ MORVANE_API_KEY: "" });
  expect((await page.getSettings()).configured).toBe(false);
  mkdirSync(join(folder, "home/.morvane"), { recursive: true });
  writeFileSync(join(folder, "home/.morvane/credentials"), "MORVANE_API_KEY=late-key");
  const told = next(page.onSettingsChanged);
  await page.warm();
  expect((await told).configured).toBe(true);
  const done = next(page.onBusy, ({ busy }) => !busy);
  await page.startChat("Hello");
  await done;
  expect(service.requests.at(-1)?.headers.authorization).toBe("Bearer late-key");
});

test("a turn that an earlier end of the program broke off says so, to the user and to the model", async () => {
  const id = "2031-01-31T10-00-00-000Z-abcd";
  const ts = "2020-01-31T10:00:00.000Z";
  const rows = [
    { ts, type: "user_prompt", text: "Tidy up" },
    { ts, type: "tool_call", callId: "1", tool: "edit_file", summary: "edit notes" },
    { ts, type: "tool_result", callId: "1", tool: "edit_file", exitCode: 0 },
    { ts, type: "tool_call", callId: "2", tool: "run_command", command: "make" },
    { ts, type: "tool_result", callId: "2", tool: "run_command", exitCode: 2 },
    { ts, type: "tool_call", callId: "3", tool: "run_command", command: "make clean" },
  ];
  mkdirSync(join(folder, "data/sessions", id), { recursive: true });
  const log = rows.map((row) => `${JSON.stringify(row)}\n`).join("");
  writeFileSync(join(folder, "data/sessions", id, "events.jsonl"), log);
  const page = await started();
  const { events } = await page.loadSession(id);
  const text = events.at(-1)?.text;
  expect(text).toMatch(
    /^This turn was broken off.*by then:\n- edit notes\n- make \(failed\)\n.*perhaps.*\n- make clean$/s,
  );
  expect((await page.loadSession(id)).events).toHaveLength(events.length);
  const done = next(page.onBusy, ({ busy }) => !busy);
  await page.followUpSession(id, "Go on");
  await done;
  expect(service.chats().at(-1)?.messages).toContainEqual({ role: "assistant", content: text });
});

test("the model hears that the user took its changes back", async () => {
  const page = await started();
  const file = join(folder, "project/new.txt");
  service.answer(callsTools(["write_file", { path: file, content: "new" }]), says("Written."));
  const asked = next(page.onApproval);
  const changed = next(page.onEvent, ({ event }) => event.type === "file_changes");
  const written = next(page.onBusy, ({ busy }) => !busy);
  await page.startChat("Write a file");
  await page.approve((await asked).id);
  const { sessionId, event } = await changed;
  await written;
  expect(
    await page.rewindFileChanges(sessionId, event.type === "file_changes" ? event.turnId : ""),
  ).toMatchObject({ ok: true });
  const done = next(page.onBusy, ({ busy }) => !busy);
  await page.followUp("And now?", sessionId);
  await done;
  const said = service
    .chats()
    .at(-1)
    ?.messages.map(({ content }) => JSON.stringify(content));
  expect(said?.slice(-3)).toEqual([
    '"Written."',
    expect.stringMatching(/user undid.*new\.txt/),
    expect.stringContaining("And now?"),
  ]);
});

test("a second copy brings the window back, and a program that ends opens none", async () => {
  await started();
  shell.windowOf("chat")?.close();
  shell.fire("secondInstance", [], { MORVANE_API_KEY: "newer-key" });
  expect(shell.windows.all()).toHaveLength(1);
  const page = shell.page(shell.windows.all()[0]!);
  const done = next(page.onBusy, ({ busy }) => !busy);
  await page.startChat("Hello");
  await done;
  expect(service.requests.at(-1)?.headers.authorization).toBe("Bearer newer-key");
  shell.app.quit();
  shell.fire("activate");
  expect(shell.windows.all()).toHaveLength(0);
});

test("a chat waits for the user's word on a command, and nobody's word at the end means no", async () => {
  const page = await started();
  const project = join(folder, "project");
  service.answer(
    callsTools(["run_command", { command: "touch first", cwd: project }]),
    callsTools(["run_command", { command: "touch second", cwd: project }]),
  );
  const asked = next(page.onApproval);
  // The user turns to another program, and goes on typing there.
  const window = shell.windowOf("chat");
  window?.minimize();
  expect(await page.startChat("Make two files")).toEqual({ ok: true });
  const { id, sessionId } = await asked;
  expect([window?.minimized, window?.focused]).toEqual([false, false]);
  expect(await page.followUp("And a third", sessionId)).toBe(false);
  expect((await page.pendingApprovals()).approvals.map((approval) => approval.id)).toEqual([id]);

  const askedAgain = next(page.onApproval);
  expect(await page.approve(id)).toBe(true);
  expect(await page.deny(id)).toBe(false);
  await askedAgain;
  expect(existsSync(join(project, "first"))).toBe(true);
  const resolved = next(page.onApprovalResolved);
  shell.app.quit();
  expect((await resolved).pending).toBe(0);
  expect(existsSync(join(project, "second"))).toBe(false);
});

test("only an archived session is deleted; its turn ends, and the next message begins a new chat", async () => {
  const page = await started();
  const asked = new Promise<void>((resolve) => {
    service.answer(() => {
      resolve();
      return { ...says("Too late."), delayMs: 60_000 };
    });
  });
  const running = next(page.onBusy);
  await page.startChat("Take your time");
  const id = (await running).sessionId ?? "";
  await asked;
  expect(await page.deleteSession(id)).toMatchObject({ ok: false, error: "not-archived" });

  const stopped = next(page.onBusy, ({ busy }) => !busy);
  expect(await page.archiveSession(id)).toEqual([]);
  expect(await page.deleteSession(id)).toMatchObject({ ok: true, deletion: { id }, archived: [] });
  expect(await page.loadSession(id)).toMatchObject({ isGone: true });
  await stopped;
  const answered = next(
    page.onEvent,
    ({ event, foreground }) => event.type === "assistant_done" && foreground === true,
  );
  expect(await page.followUp("Still there?", id)).toBe(true);
  expect(await answered).toMatchObject({ event: { text: "Done." } });
});

test.each([
  ["is stopped", async (page: Page, id: string) => void (await page.stopJob(id))],
  [
    "its chat is deleted",
    async (page: Page, id: string) => {
      await page.archiveSession(id);
      await page.deleteSession(id);
    },
  ],
])("a task beside the chat keeps the machine awake until it %s", async (_, stop) => {
  const page = await started();
  service.answer({ ...says("Too late."), delayMs: 60_000 });
  const begun = next(page.onJobs, ({ running }) => running.length === 1);
  await page.setWorkingDirectory(join(folder, "project"));
  expect(await page.startBackground("Tidy up here")).toEqual({ ok: true });
  const [id = ""] = (await begun).running;
  expect(shell.power.isBlocking(1)).toBe(true);
  const ended = next(page.onJobs, ({ running }) => running.length === 0);
  await stop(page, id);
  expect((await ended).jobs).toMatchObject([{ id, status: "stopped", resultText: "stopped by user" }]);
  expect(shell.power.isBlocking(1)).toBe(false);
});

test("a task works where the next message of its chat would", async () => {
  const page = await started();
  const project = join(folder, "project");
  const running = next(page.onBusy);
  await page.startChat(`Look at ${project}`);
  const { sessionId } = await running;
  await page.setWorkingDirectory(folder, { forNextChat: true });
  for (const [chat, path, source] of [
    [sessionId, project, "remembered"],
    [null, folder, "chosen"],
  ] as const) {
    const told = next(
      page.onEvent,
      ({ event, ...from }) => event.type === "working_directory" && from.sessionId !== sessionId,
    );
    await page.startBackground("Tidy up", undefined, [], chat);
    expect((await told).event).toMatchObject({ path, source });
  }
});

test("folder, approval mode and model are chosen for the next chat and then belong to it", async () => {
  const page = await started();
  const project = join(folder, "project");
  expect(await page.setSessionApproval("", "accept-edits")).toMatchObject({
    ok: false,
    error: "Accept edits needs a selected working folder.",
  });
  expect(await page.setWorkingDirectory(join(folder, "missing"))).toMatchObject({ usable: false });
  shell.answers.push(project);
  expect(await page.setWorkingDirectory()).toMatchObject({ path: project, source: "chosen" });
  expect(await page.setSessionApproval("", "accept-edits")).toMatchObject({ ok: true });
  await page.setSessionModel("", "morvane-2");

  const done = next(page.onBusy, ({ busy }) => !busy);
  await page.startChat("Hello");
  const id = (await done).sessionId ?? "";
  expect(service.chats().at(-1)?.model).toBe("morvane-2");
  expect(await page.sessionApproval(id)).toEqual({ mode: "accept-edits", folder: project });
  expect(await page.sessionApproval("")).toEqual({ mode: "default", folder: null });
  expect(await page.sessionModel("")).toMatchObject({ pinned: "", effective: "morvane-1" });
  expect(await page.setSessionEffort(id, "thinking")).toMatchObject({
    pinned: "morvane-2",
    effort: "medium",
  });

  // The next chat's folder leaves this one where it is.
  await page.setWorkingDirectory(folder, { forNextChat: true });
  expect(await page.workingDirectory()).toMatchObject({ path: project });
  await page.setWorkingDirectory(null, { forNextChat: true });
  expect(await page.workingDirectory()).toMatchObject({ path: project });
  await page.setWorkingDirectory(null);
  expect(await page.workingDirectory()).toMatchObject({ usable: false });
});

test("a folder chosen for a past chat waits for it, and leaves the current one alone", async () => {
  const page = await started();
  const talk = async (say: () => Promise<unknown>) => {
    const done = next(page.onBusy, ({ busy }) => !busy);
    await say();
    return (await done).sessionId ?? "";
  };
  const past = await talk(() => page.startChat("First"));
  await talk(() => page.startChat("Second"));
  const project = join(folder, "project");
  await page.setWorkingDirectory(project, { sessionId: past });
  expect(await page.workingDirectory()).toMatchObject({ usable: false });
  expect(await page.workingDirectory({ sessionId: past })).toMatchObject({ path: project });
  await talk(() => page.followUpSession(past, "Go on"));
  expect(await page.workingDirectory()).toMatchObject({ path: project, source: "chosen" });

  // The last choice counts, also when the chat was left in between.
  await page.setWorkingDirectory(folder);
  await talk(() => page.startChat("Third"));
  expect(await page.workingDirectory({ sessionId: past })).toMatchObject({ path: folder });
  await talk(() => page.followUpSession(past, "Go on"));
  expect(await page.workingDirectory()).toMatchObject({ path: folder });
});

test("a new chat is told where earlier ones found what it asks for, and runs as it was written", async () => {
  const page = await started();
  const shop = join(folder, "home/shop");
  mkdirSync(join(shop, ".git"), { recursive: true });
  writeFileSync(join(shop, "release.md"), "The release goes out every Friday evening.\n");
  const chat = async (prompt: string) => {
    const done = next(page.onBusy, ({ busy }) => !busy);
    await page.startChat(prompt);
    await done;
    return JSON.stringify(service.chats().at(-1)?.messages);
  };
  service.answer(callsTools(["read_file", { path: join(shop, "release.md") }]));
  for (const day of ["Monday", "Tuesday", "Friday"]) await chat(`Plan the release of ${shop} for ${day}`);
  const told = await chat("When does the next release go out?");
  expect(told).toContain("- ~/shop/release.md — file");
  expect(told).toContain("The release goes out every Friday evening.");
  const prompts = service.chats().length;
  for (const prompt of ["hello", "Почини тесты"]) expect(await chat(prompt)).toContain(prompt);
  expect(service.chats().length).toBe(prompts + 2);

  const look = () => service.answer(callsTools(["locate", { reference: "the release", scope: shop }]));
  look();
  await chat(`Find the release notes in ${shop}`);
  look();
  expect(await chat(`Find them in ${shop} again`)).toContain("it is the remembered target");
});
