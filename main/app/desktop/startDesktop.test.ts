/*
 * Runs the whole program against a shell and a model service made for tests, and drives it as a
 * user would: by shortcuts, menus, the tray and calls from its pages. Most tests start the
 * program, cause something and then check what windows, dialogs, notifications or the model's
 * requests show. Events are listened for before the step that causes them, since one that comes
 * earlier would be missed. Questions to the user are answered from a queue that a test fills
 * beforehand.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { PageApi } from "../../../common/pages/channels/pageChannels.ts";
import type { Trigger } from "../../../common/triggers/trigger.ts";
import { until } from "../../../testing/browserWindows.ts";
import { next, programForTests } from "../../../testing/runningProgram.ts";
import { callsTools, says } from "../../../testing/services/modelService.ts";
import type { ChannelRegistry } from "../../platform/channels.ts";

const program = programForTests();

/** The page of a window, once it has loaded. */
async function pageOf(name: string): Promise<PageApi> {
  // Compared with false, so a window that isn't there yet is waited for as well.
  await until(() => program.shell.windowOf(name)?.pageLoading === false, `the ${name} window`);
  const window = program.shell.windowOf(name);
  if (!window) throw new Error(`There is no ${name} window.`);
  return program.shell.page(window);
}

/**
 * Needs a window that was there: for one that never opened, this waits in vain.
 */
const isGone = (name: string) => until(() => program.shell.windowOf(name)?.destroyed === true, `no ${name}`);

/** Keeps the current chat busy until it is stopped. */
async function work(page: PageApi): Promise<void> {
  // The delay of a minute keeps the turn running while the test does its work.
  program.service.answer({ ...says("Too late."), delayMs: 60_000 });
  const busy = next(page.onBusy);
  await page.startChat("Take your time");
  await busy;
}

test("a shortcut asks over the desktop, and the answer is a new chat", async () => {
  const page = await program.start();
  program.shell.pressShortcut("Alt+Shift+T");
  const overlay = await pageOf("overlay");
  // The overlay stays hidden until its page has asked what to show, which the next line does.
  expect(program.shell.windowOf("overlay")?.visible).toBe(false);
  expect(await overlay.bootstrapOverlay()).toMatchObject({ mode: "text", thumbnail: "", configured: true });
  await until(() => program.shell.windowOf("overlay")?.focused === true, "the overlay to be shown");
  // Another shortcut while the overlay is open must not keep the first question from being sent.
  program.shell.pressShortcut("Alt+Shift+C");
  const done = next(page.onBusy, ({ busy }) => !busy);
  await overlay.submit("What is this?");
  await isGone("overlay");
  await done;
  expect(JSON.stringify(program.service.chats().at(-1)?.messages.at(-1))).toContain("What is this?");
});

// Tries four ways to begin: a new chat, a follow-up, a suggestion and the overlay. No answer is
// queued for them, so each question counts as cancelled.
test("a new chat ends what works only with the user's word, from wherever it begins", async () => {
  const page = await program.start();
  await work(page);
  // Who only closes the question has cancelled.
  expect(await page.startChat("Something else")).toEqual({ ok: false, error: "" });
  expect(await page.followUp("Something else", "2030-old")).toBe(false);
  expect(await page.ambientRun("Something else")).toBe(false);
  program.shell.pressShortcut("Alt+Shift+T");
  const overlay = await pageOf("overlay");
  await overlay.submit("Something else");
  // The overlay has outlived the cancelled question, so the same text can be sent again below.
  expect(await overlay.bootstrapOverlay()).toMatchObject({ mode: "text" });
  const question = {
    message: "Mivo is still working on “Take your time”. Stop it and start this instead?",
    buttons: ["Stop it", "Cancel"],
    defaultButton: 1,
  };
  // One question for each of the four ways, with Cancel as the default button.
  expect(program.shell.dialogsShown).toMatchObject([question, question, question, question]);
  // The first turn still runs, and no second chat was made.
  expect(await page.pendingApprovals()).toMatchObject({ busy: true });
  expect(await page.listSessions()).toHaveLength(1);

  // Answers are places in the list of buttons: 0 is "Stop it".
  program.shell.answers.push(0);
  const stopped = next(page.onBusy, ({ state }) => state === "stopping");
  await overlay.submit("Something else");
  await stopped;
  await isGone("overlay");
});

test("a screen that can't be captured is told, and no overlay opens", async () => {
  const page = await program.start();
  const told = next(page.onNotifications, ({ notifications }) => notifications[0]?.kind === "CAPTURE_FAILED");
  program.shell.pressShortcut("Alt+Shift+D");
  expect((await told).notifications[0]).toMatchObject({
    title: "Couldn't capture your screen",
    detail: expect.stringContaining("Try again"),
  });
  // The failure is told in the chat window instead, so the user isn't left with an empty overlay.
  expect(program.shell.windowOf("overlay")).toBeUndefined();
  // Waits for the detail and not for the kind, which the first failure already had.
  const refused = next(page.onNotifications, ({ notifications }) =>
    Boolean(notifications[0]?.detail?.includes("Your desktop doesn't let Mivo")),
  );
  program.shell.refusePictures();
  program.shell.pressShortcut("Alt+Shift+D");
  await refused;
});

test("an incident is investigated with what was copied if the user agrees, also without a picture", async () => {
  const page = await program.start();
  await program.shell.clipboard.writeText("Error 502");
  // The second button, "Send it", for the question about the copied text.
  program.shell.answers.push(1);
  program.shell.pressShortcut("Alt+Shift+I");
  const overlay = await pageOf("overlay");
  // Unlike a plain capture, an investigation opens its overlay without a picture.
  expect(await overlay.bootstrapOverlay()).toMatchObject({ mode: "investigate", thumbnail: "" });
  const done = next(page.onBusy, ({ busy }) => !busy);
  // An empty description is allowed. The request then says that none was supplied, as checked
  // below.
  await overlay.submit("");
  await done;
  const asked = JSON.stringify(program.service.chats().at(-1)?.messages);
  expect(asked).toContain("| Error 502");
  expect(asked).toContain("No incident description was supplied.");
  expect(await page.listSessions()).toMatchObject([{ triggerIcon: "🔎" }]);
});

test("what was copied is shown before it is sent, and stays here unless the user agrees", async () => {
  const page = await program.start();
  // 11 characters and 400 more make 411, which is longer than the question shows.
  await program.shell.clipboard.writeText(`Hyazinth42 ${"x".repeat(400)}`);
  // Waits until the turn has ended, so that the second start doesn't meet a busy chat.
  const answered = async (start: () => Promise<unknown>) => {
    const done = next(page.onBusy, ({ busy }) => !busy);
    expect(await start()).toEqual({ ok: true });
    await done;
  };
  await answered(() => page.startInvestigation("Slow"));
  await answered(() => page.askAboutConnectorError("linear"));
  // The text is cut after 300 characters, the first 11 and 289 times "x", and an ellipsis follows.
  // Leaving it out is the default, and with no answer queued that is what happens.
  const question = {
    message: "Send the text you copied, too?",
    detail: `Hyazinth42 ${"x".repeat(289)}…`,
    buttons: ["Leave it out", "Send it"],
    defaultButton: 0,
  };
  expect(program.shell.dialogsShown).toMatchObject([question, question]);
  // Requests must have been sent at all, or the next check would prove nothing.
  expect(program.service.chats().length).toBeGreaterThan(1);
  expect(JSON.stringify(program.service.chats())).not.toContain("Hyazinth42");
});

test("the small window takes the chat's place and gives it back, also when something waits for the user", async () => {
  const page = await program.start();
  const chat = program.shell.windowOf("chat");
  program.shell.press("Open Mini Mode");
  const mini = await pageOf("mini");
  await until(() => chat?.visible === false, "the chat window to step aside");
  // In the upper right corner, 24 from the edges: on a screen 1600 wide, a window of 460 begins at
  // 1116.
  expect(program.shell.windowOf("mini")?.bounds).toMatchObject({ x: 1600 - 460 - 24, y: 24 });
  // A line of spaces is no message and starts nothing.
  expect(await mini.miniSubmit(" ")).toEqual({ ok: false, busy: false });

  // The command needs the user's approval, so the turn stops and waits while the window is small.
  program.service.answer(callsTools(["run_command", { command: "touch x", cwd: program.folder }]));
  const asked = next(mini.onApproval);
  expect(await mini.miniSubmit("Make a file")).toEqual({ ok: true, busy: false });
  const { id } = await asked;
  // The request for approval reaches the small window and doesn't bring the chat window back.
  expect(chat?.visible).toBe(false);
  expect(await mini.miniBootstrap()).toMatchObject({ busy: true, needsApproval: true });
  // A line not yet sent moves to the chat window's composer on closing, along with the chat it
  // belongs to.
  await mini.keepMiniLine("and then");
  const line = next(page.onComposerLine);
  await mini.closeMini();
  expect(chat?.visible).toBe(true);
  const [{ id: sessionId } = {}] = await page.listSessions();
  expect(await line).toEqual({ text: "and then", sessionId });
  await page.deny(id);
});

test("shortcuts that can't be had are named, and bound again as soon as they are changed", async () => {
  // The variable changes the shortcut in use but not the default that the settings name.
  const page = await program.start({ MORVANE_MIVO_HOTKEY: "Alt+F9" });
  const { hotkey, defaults, hotkeyFailures } = await page.getSettings();
  expect([hotkey, defaults.hotkey, hotkeyFailures]).toEqual(["Alt+F9", "Alt+Shift+D", {}]);
  const toolShortcuts = [
    { tool: "read_file", hotkey: "Alt+F9" },
    { tool: "run_command", hotkey: "Alt+F8" },
  ];
  // The modes get their chords before the captures, and chords are compared in one canonical form,
  // so "shift+alt+M" clashes whatever its order and case. The failure repeats it as it was
  // written. read_file wants the chord that the variable gave to the screen capture.
  const saved = await page.saveSettings({ hotkeyText: "shift+alt+M", toolShortcuts });
  expect(saved.hotkeyFailures).toEqual({
    hotkeyText: { accelerator: "shift+alt+M", reason: "internal" },
    "tool:read_file": { accelerator: "Alt+F9", reason: "internal" },
  });
  const told = next(page.onSettingsChanged);
  // The desktop refuses this one after it was registered. The new failure joins the earlier ones
  // and doesn't replace them.
  program.shell.refuseShortcut("Alt+Shift+W");
  expect((await told).hotkeyFailures).toEqual({
    ...saved.hotkeyFailures,
    hotkeyWindow: { accelerator: "Alt+Shift+W", reason: "conflict" },
  });
  // The shortcut without a clash works, although others in the same change failed.
  program.shell.pressShortcut("Alt+F8");
  const overlay = await pageOf("overlay");
  expect(await overlay.bootstrapOverlay()).toMatchObject({
    mode: "tool-shortcut",
    intentTool: '"run_command"',
  });
});

test("the shortcuts rest while a page records one, until it ends, loads anew or is closed", async () => {
  const page = await program.start();
  const { shortcuts, pressShortcut, windowOf } = program.shell;
  const chat = windowOf("chat");
  // Closing comes last, because the rounds before it still need the chat's page.
  const ends = [() => page.recordShortcut(false), () => void chat?.loadPage("chat"), () => chat?.close()];
  for (const end of ends) {
    page.recordShortcut(true);
    await until(() => shortcuts.register("Alt+Shift+T", () => {}), "the keys to be free");
    end();
    // The shortcuts come back one after the other and not at once, so the key is pressed until the
    // overlay shows.
    await until(() => {
      pressShortcut("Alt+Shift+T");
      return windowOf("overlay")?.visible === true;
    }, "the overlay");
    windowOf("overlay")?.close();
  }
});

test("a trigger starts beside a busy chat, and says so", async () => {
  const page = await program.start();
  const { triggers } = await page.saveTrigger({ name: "Stand-up", prompt: "Write it", hotkey: "Alt+F7" });
  const [{ id = "" } = {}] = triggers;
  await work(page);
  const told = next(
    page.onNotifications,
    ({ notifications }) => notifications[0]?.kind === "TRIGGER_BACKGROUND",
  );
  const row = next(page.onEvent, ({ event }) => event.type === "user_prompt");
  program.shell.pressShortcut("Alt+F7");
  const { sessionId, event, foreground } = await row;
  // The trigger's turn isn't marked as foreground, so the busy chat keeps its place.
  expect([event, foreground]).toMatchObject([{ text: "Write it" }, undefined]);
  // The notification leads to the new chat, which is also in the list of chats.
  expect((await told).notifications[0]?.link).toBe(`session:${sessionId}`);
  expect((await page.listSessions()).find((session) => session.id === sessionId)).toBeDefined();
  expect(await page.deleteTrigger(id)).toEqual({ ok: true, triggers: [] });
  // The trigger's shortcut goes with it, so the chord does nothing now.
  expect(program.shell.pressShortcut("Alt+F7")).toBeUndefined();
});

test("a trigger with something to fill in waits in a composer, and goes along to the chat window", async () => {
  const page = await program.start();
  const definition = {
    name: "Bug",
    icon: "🐞",
    prompt: "File {input}",
    display: "mini",
    context: ["Be brief."],
  };
  const { triggers } = await page.saveTrigger(definition as Partial<Trigger>);
  const [{ id = "" } = {}] = triggers;
  expect(await page.pullTrigger(id)).toEqual({ ok: true, action: "prefill", display: "mini" });
  const mini = await pageOf("mini");
  const { prefill, prefillKey, inputRange } = await mini.miniBootstrap();
  // "File {input}" becomes "File " with an empty range at 5, where the user's words belong.
  expect([prefill, inputRange]).toEqual(["File ", { start: 5, end: 5 }]);

  const prefilled = next(page.onComposerPrefill);
  await mini.keepMiniLine("File a le");
  // The typed line goes along under the same key, so the chat window can still send it as this
  // trigger.
  await mini.exitMini();
  expect(await prefilled).toMatchObject({ text: "File a le", prefillKey });
  // "Close it" lacks the fixed "File " of the prompt. The refusal doesn't use up the key, as the
  // next start shows.
  expect(await page.startChat("Close it", undefined, prefillKey)).toEqual({
    ok: false,
    error: "draft-mismatch",
  });
  const done = next(page.onBusy, ({ busy }) => !busy);
  expect(await page.startChat("File a crash", undefined, prefillKey)).toEqual({ ok: true });
  await done;
  // The trigger's context is sent too, though the composer showed just the prompt.
  expect(JSON.stringify(program.service.chats().at(-1)?.messages)).toContain("Be brief.");
  expect(await page.listSessions()).toMatchObject([{ triggerIcon: "🐞" }]);
  // A key is good for one start, so a second message can't pass as the same trigger.
  expect(await page.startChat("File it again", undefined, prefillKey)).toEqual({
    ok: false,
    error: "token-mismatch",
  });
});

test("a trigger sent beside a chat in plan mode changes nothing", async () => {
  const page = await program.start();
  const { triggers } = await page.saveTrigger({ name: "Note", prompt: "Note {input}" });
  await page.setWorkingDirectory(program.folder, { forNextChat: true });
  // The empty id stands for the chat that hasn't begun yet, for which the folder was set as well.
  await page.setSessionApproval("", "plan");
  const prefilled = next(page.onComposerPrefill);
  await page.pullTrigger(triggers[0]?.id ?? "");
  const { prefillKey } = await prefilled;
  // The job declares write_file and its folder, so it is plan mode that holds the writing back and
  // not a lacking declaration.
  const needs = {
    version: 1,
    operations: ["model.complete", "write_file"],
    destinations: [program.folder],
    credentials: ["model:morvane"],
    network: true,
    delegationDepth: 0,
  };
  // One answer for each request in turn: declare, try to write, finish.
  program.service.answer(
    callsTools(["declare_job_capabilities", needs]),
    callsTools(["write_file", { path: join(program.folder, "note.txt"), content: "a" }]),
    says("Done."),
  );
  const done = next(page.onEvent, ({ event }) => event.type === "assistant_done");
  expect(await page.startBackground("Note this", prefillKey, [], null)).toEqual({ ok: true });
  await done;
  // The last request carries the result of the refused call back to the model.
  expect(JSON.stringify(program.service.chats().at(-1)?.messages)).toContain("Plan mode is on.");
});

test.each([
  ["a chord of the program", { hotkey: "Alt+Shift+D" }, 'Hotkey "Alt+Shift+D": That shortcut is already'],
  ["no name", { name: "" }, "trigger name is required"],
])("a trigger with %s is refused with the reason", async (_, change, error) => {
  const page = await program.start();
  // The change is spread last, so it replaces or adds one field of a trigger that would otherwise
  // be saved.
  const answer = await page.saveTrigger({ name: "A", prompt: "x", ...change });
  expect(answer).toEqual({ ok: false, errors: [expect.stringContaining(error)], triggers: [] });
});

test("menus and tray lead to every part of the program", async () => {
  const page = await program.start();
  const heard: string[] = [];
  page.onShowSettings(() => void heard.push("settings"));
  page.onShowTools(() => void heard.push("tools"));
  page.onNewChat(() => void heard.push("new chat"));
  for (const label of ["Settings…", "Tools…", "New Chat"]) program.shell.press(label);
  expect(heard).toEqual(["settings", "tools", "new chat"]);
  // Once the chat window is closed, a click on the tray has to open it again.
  program.shell.windowOf("chat")?.close();
  program.shell.clickTray();
  await pageOf("chat");
  program.shell.press("Quit");
  expect(program.shell.quitCalls).toBe(1);
});

test("suggestions stand beside the window in front, and below the small window without one", async () => {
  const asked = { intent: "Run the tests", tools: ["run_command"], outcome: "completed" };
  // The same request on each of the last two days, which is enough for a suggestion. The rows are
  // written before the program starts.
  const rows = [1, 2].map((day) => JSON.stringify({ ...asked, ts: Date.now() - day * 86_400_000 }));
  mkdirSync(join(program.folder, "data/memory"), { recursive: true });
  writeFileSync(join(program.folder, "data/memory/episodes.jsonl"), `${rows.join("\n")}\n`);
  // Both are needed, or the program doesn't listen for a rectangle from the test.
  const flags = { MORVANE_MIVO_TEST_NO_KEYCHAIN: "1", MORVANE_MIVO_TEST_WINDOW_RECT: "1" };
  const page = await program.start(flags);
  await page.enterMini();
  await pageOf("mini");
  program.shell.press("Force Suggestions");
  const ambient = await pageOf("ambient");
  const window = program.shell.windowOf("ambient");
  expect(await ambient.ambientSuggestions()).toMatchObject({ suggestions: [{ intent: "Run the tests" }] });
  // No window in front is known yet, so the list stands in the corner: x is 1256, and y is 152,
  // which is 12 below a small window that is 116 high.
  expect(window?.bounds).toEqual({ x: 1600 - 320 - 24, y: 24 + 116 + 12, width: 320, height: 260 });
  // The list takes clicks already, so there is nothing to switch.
  expect(await ambient.ambientInteractive(true)).toBe(false);

  const told = next(ambient.onAmbient);
  const { tell } = program.shell.channels as ChannelRegistry;
  // Sent over the channel directly, in place of a page. The refresh that follows finds this
  // rectangle before it would read the real window.
  tell({ windowId: 0 }, "mivo:test-window-rect", [{ x: 300, y: 200, width: 600, height: 400 }]);
  // The place is counted within the window, which is just as large as its single bubble, hence 0,
  // 0.
  expect((await told).layout?.placements).toEqual([
    { index: 0, anchored: true, x: 0, y: 0, side: "top-right" },
  ]);
  // The bubble begins 12 to the right of the window in front, at 300 + 600 + 12 = 912, and ends 12
  // above it, at 200 - 12 - 44 = 144.
  expect(window?.bounds).toEqual({ x: 912, y: 144, width: 280, height: 44 });
  expect(await ambient.ambientInteractive(true)).toBe(true);

  const done = next(page.onBusy, ({ busy }) => !busy);
  expect(await ambient.ambientRun("Run the tests")).toBe(true);
  await done;
  // The page changes just the setting, and the window closes as a result of it.
  expect(await ambient.setAmbient(false)).toBe(true);
  await isGone("ambient");
});
