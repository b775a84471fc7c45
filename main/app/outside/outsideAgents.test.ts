/*
 * Drives the running program through its local MCP socket with the SDK's own client, as another
 * program on the computer would, while a page handle plays the user. Each test starts the program,
 * connects with `outsideAgent`, and sends calls through `answerOf`. It then compares the answers
 * with what the page, the settings file, the dialogs or the model service show. The program has to
 * be started before an agent connects, because the agent waits for the socket file to appear.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { StdioClientTransport } from "@modelcontextprotocol/sdk/client/stdio.js";
import { afterEach, expect, test, vi } from "vitest";
import { next, programForTests } from "../../../testing/runningProgram.ts";
import { callsTools, says } from "../../../testing/services/modelService.ts";

const program = programForTests();
const clients: Client[] = [];
afterEach(async () => {
  // `splice(0)` empties the shared list while handing over its clients, so the next test doesn't
  // close them again.
  for (const client of clients.splice(0)) await client.close();
});

const inFolder = (...names: string[]) => join(program.folder, ...names);
const socketPath = () => inFolder("home/.morvane/mivo-mcp.sock");

/** Agents speak with programs that they start: this one leads them to the running program. */
const pipe = `
const socket = require("node:net").connect(process.argv[1]);
process.stdin.pipe(socket);
socket.pipe(process.stdout);
`;

async function outsideAgent(): Promise<Client> {
  // The program doesn't wait for its agent server to start, so the socket file may appear only
  // after `program.start` or `saveSettings` has resolved.
  await vi.waitFor(() => expect(existsSync(socketPath())).toBe(true));
  const client = new Client({ name: "test", version: "1" });
  // Listed before it connects, so that a client whose connection fails is closed as well.
  clients.push(client);
  // With `-e` there is no script path, so Node puts the first extra argument, here the socket
  // path, at `process.argv[1]`, where `pipe` reads it.
  const args = ["-e", pipe, socketPath()];
  await client.connect(new StdioClientTransport({ command: process.execPath, args }));
  return client;
}

/** What a tool answers, or the text of its failure. */
async function answerOf(client: Client, name: string, args: object = {}): Promise<unknown> {
  // A tool that fails still resolves, with `isError` set. A lost connection rejects instead, which
  // the test about access relies on.
  const { content, isError } = await client.callTool({ name, arguments: { ...args } });
  const [{ text }] = content as [{ text: string }];
  // Successful answers carry JSON in their first text. Failures are plain words such as
  // "mivo_set_settings failed: …", which `JSON.parse` would choke on.
  return isError ? text : JSON.parse(text);
}

test("a published client calls every tool", async () => {
  // The skill has to be on disk for `mivo_list_skills` and `mivo_read_skill` further down, which
  // expect its name and its last line, "Ship it."
  mkdirSync(inFolder("home/.claude/skills/deploy"), { recursive: true });
  writeFileSync(inFolder("home/.claude/skills/deploy/SKILL.md"), "---\nname: deploy\n---\nShip it.");
  const folders = { home: inFolder("home"), logs: inFolder("logs"), documents: inFolder("documents") };
  const page = await program.start({}, { folders });
  await page.setWorkingDirectory(inFolder("project"), { forNextChat: true });
  const client = await outsideAgent();

  // One turn takes two answers from the model: the first asks for the tool, the second closes the
  // turn once the tool has run.
  program.service.answer(callsTools(["write_file", { path: "a.txt", content: "a" }]), says("Written."));
  // Both waits are set up before the session starts, so that neither event can pass unheard.
  const asked = next(page.onApproval);
  const changed = next(page.onEvent, ({ event }) => event.type === "file_changes");
  const task = { prompt: "Write a file", model: "morvane-2" };
  // This answer arrives while the write still waits for approval: the tool reports that the chat
  // has begun, not that it is done.
  expect(await answerOf(client, "mivo_start_session", task)).toEqual({ ok: true, background: false });
  await page.approve((await asked).id);
  const { sessionId: id, event } = await changed;
  const file = inFolder("project/a.txt");
  expect(existsSync(file)).toBe(true);

  const listed = expect.arrayContaining([expect.objectContaining({ id })]);
  const pinned = { pinned: "morvane-1", effective: "morvane-1" };
  // The order of the keys matters twice: it must equal the order in which the server lists its
  // tools, and the calls run in it against one shared state. So `mivo_list_routines` finds nothing
  // because `mivo_draft_routine` comes later, `mivo_session_model` still sees "morvane-2" before
  // `mivo_set_session_model` pins "morvane-1", and `mivo_get_settings` reads `speculation: false`
  // before the last call turns it on.
  const calls: Record<string, [args: object, answer: unknown]> = {
    mivo_stats: [{ days: 1000 }, { usage: { turns: { total: 1 } }, tools: [{ tool: "write_file" }] }],
    mivo_list_tools: [{}, expect.arrayContaining([expect.objectContaining({ name: "read_file" })])],
    mivo_list_connectors: [{}, expect.arrayContaining([expect.objectContaining({ id: "beads" })])],
    mivo_configure_connector: [{ id: "x", values: {} }, /failed: Unknown connector: x$/],
    mivo_suggestions: [{}, expect.arrayContaining([expect.objectContaining({ source: "starter" })])],
    mivo_list_sessions: [{}, listed],
    mivo_search_sessions: [{ query: "write A", limit: 0 }, { matches: [{ id, where: "title" }] }],
    mivo_get_session: [{ id }, { id, live: false }],
    mivo_rewind_file_changes: [
      { id, turn_id: event.type === "file_changes" && event.turnId },
      { ok: true, restored: [file] },
    ],
    mivo_inspect_session: [{ id }, { totalRuns: 1, integrity: { status: "verified" } }],
    mivo_list_triggers: [{}, { triggers: [], barHidden: false }],
    mivo_list_toolbelts: [{}, [{ name: "Everyday", tools: expect.arrayContaining(["read_file"]) }]],
    mivo_list_hooks: [{}, []],
    mivo_hook_activity: [{ id: "hk_1" }, []],
    mivo_list_skills: [{}, { skills: [{ name: "deploy", source: "your library" }], shadowed: [] }],
    mivo_read_skill: [{ name: "deploy" }, { ok: true, output: expect.stringMatching(/Ship it\.$/) }],
    mivo_list_routines: [{}, { routines: [] }],
    mivo_routine_catalog: [{}, { catalog: [] }],
    mivo_install_catalog_routine: [{ id: "r" }, { ok: false, error: "no such routine in the catalog" }],
    mivo_draft_routine: [
      { sentence: "List my files", name: "files" },
      { ok: true, routine: { id: "files" } },
    ],
    mivo_attempt_routine: [
      { id: "files", params: null },
      { ok: true, outcome: { dryRun: true, ok: true } },
    ],
    mivo_list_jobs: [{}, []],
    mivo_answer_agent_question: [{ job_id: "j", request_id: "r", answers: { a: "b" } }, false],
    mivo_remote_status: [{}, { enabled: false, devices: [] }],
    mivo_memories: [
      { limit: 0 },
      { episodes: [{ tools: ["write_file"] }], workingDirectories: [], facts: [] },
    ],
    mivo_personal_brief: [{}, { enabled: false, scanned: false }],
    mivo_get_settings: [{}, { speculation: false, apiKeySet: true }],
    mivo_git_context: [{}, null],
    mivo_feeds: [{}, { enabled: false }],
    mivo_update_feed: [{ item: "connectors/x" }, { status: "unavailable", state: { enabled: false } }],
    mivo_session_model: [{ id }, { pinned: "morvane-2" }],
    mivo_session_approval: [
      { id, mode: "plan" },
      { ok: true, view: { mode: "plan" } },
    ],
    mivo_start_session: [{ prompt: " " }, { ok: false, error: "prompt is required" }],
    mivo_start_investigation: [{ incident: "Slow" }, { ok: true }],
    mivo_describe_connector_error: [{ id: "beads" }, { connector: { id: "beads" }, attempt: null }],
    mivo_ask_about_connector_error: [{ id: "beads" }, { ok: true }],
    mivo_set_session_model: [{ id, model: "morvane-1" }, pinned],
    mivo_set_session_effort: [
      { id, effort: "standard" },
      { ...pinned, effort: "standard" },
    ],
    mivo_rename_session: [
      { id, title: "Renamed" },
      expect.arrayContaining([expect.objectContaining({ title: "Renamed" })]),
    ],
    mivo_archive_session: [{ id }, expect.not.arrayContaining([expect.objectContaining({ id })])],
    mivo_delete_session: [{ id: "other" }, { ok: false, error: "not-archived" }],
    mivo_export_session_trajectory: [
      { id, include_artifacts: true },
      { ok: true, destination: expect.stringContaining(inFolder("documents", "Morvane Mivo exports")) },
    ],
    mivo_set_settings: [{ patch: { speculation: true, onboarded: false } }, { speculation: true }],
  };
  const { tools } = await client.listTools();
  // Exact equality makes a tool that is added, dropped or moved fail here until the table follows.
  expect(tools.map(({ name }) => name)).toEqual(Object.keys(calls));
  for (const [name, [args, answer]] of Object.entries(calls)) {
    const given = await answerOf(client, name, args);
    if (answer instanceof RegExp) expect(given).toMatch(answer);
    else expect({ [name]: given }).toMatchObject({ [name]: answer });
  }
});

// The user's side is a half-written trigger draft and later a running chat; both must survive
// whatever the agent starts.
test("an agent's chats take neither the keyboard nor the place of the one that works", async () => {
  const page = await program.start();
  const client = await outsideAgent();
  const window = program.shell.windowOf("chat");
  // A missing window gives `undefined === true`, hence false, so the check can't pass without a
  // window.
  const isAside = () => window?.visible === true && !window.focused;
  const { triggers } = await page.saveTrigger({ name: "Bug", prompt: "File {input}" });
  await page.pullTrigger(triggers[0]?.id ?? "");
  window?.minimize();
  for (const [name, args] of [
    ["mivo_start_investigation", {}],
    ["mivo_ask_about_connector_error", { id: "beads" }],
    // That opens the form.
    ["mivo_start_session", { prompt: "I want to send feedback" }],
  ] as const) {
    // Set up before the call, since a short run could be over by the time the answer is back.
    const idle = next(page.onBusy, ({ busy }) => !busy);
    expect(await answerOf(client, name, args)).toMatchObject({ ok: true });
    // The prompt that opens the form gets no wait; its promise is left to whichever idle event
    // comes next.
    if (name !== "mivo_start_session") await idle;
    // The name stands beside the result so that a failure tells which of the three calls caused
    // it.
    expect([name, isAside()]).toEqual([name, true]);
  }
  const idle = next(page.onBusy, ({ busy }) => !busy);
  await answerOf(client, "mivo_start_session", { prompt: "Hello" });
  await idle;
  // What the user is writing meanwhile is theirs.
  expect(await page.triggerDraftBootstrap()).toMatchObject({ text: "File " });

  // The delay of a minute keeps the user's chat busy during the calls that follow.
  program.service.answer({ ...says("Too late."), delayMs: 60_000 });
  const running = next(page.onBusy);
  await page.startChat("Take your time");
  const { sessionId } = await running;
  const refused = { ok: false, error: expect.stringContaining("`background`") };
  expect(await answerOf(client, "mivo_start_session", { prompt: "Mine first" })).toEqual(refused);
  // The same `sessionId`, still busy, shows that the refused call neither stopped nor replaced the
  // user's chat.
  expect(await page.pendingApprovals()).toMatchObject({ sessionId, busy: true });
  const beside = { prompt: "Mine beside", background: true };
  expect(await answerOf(client, "mivo_start_session", beside)).toEqual({ ok: true, background: true });

  // An agent's chat may have to wait for the window, and the user has begun one of theirs meanwhile.
  const stopped = next(page.onBusy, ({ busy }) => !busy);
  await page.stop();
  // Without this wait the next call could meet a chat that is still busy and be refused like "Mine
  // first".
  await stopped;
  // While the page counts as loading, the agent's chat is accepted but can't begin, which leaves
  // time for the user to start "My own".
  if (window) window.pageLoading = true;
  expect(await answerOf(client, "mivo_start_session", { prompt: "Mine late" })).toMatchObject({ ok: true });
  program.service.answer({ ...says("Too late."), delayMs: 60_000 });
  await page.startChat("My own");
  const own = await page.pendingApprovals();
  expect(own.busy).toBe(true);
  await window?.loadPage("chat");
  // Once the page has loaded, the agent's late chat would have its turn; an unchanged state shows
  // that it didn't push the user's aside.
  expect(await page.pendingApprovals()).toEqual(own);
});

test("what loosens the program's own rules needs the user's word, but an agent may end its own access", async () => {
  let later = 0;
  // The real function is kept before the spy replaces it; calling `Date.now()` inside the mock
  // would call the mock itself without end.
  const now = Date.now;
  vi.spyOn(Date, "now").mockImplementation(() => now() + later);
  const page = await program.start();
  const client = await outsideAgent();
  const stored = () => readFileSync(inFolder("data/settings.json"), "utf8");
  const { answers, dialogsShown } = program.shell;
  /** The answer to a call about which the user is asked, and what they were told of it. */
  async function answered(verdict: "Allow" | "Don't allow", name: string, args: object) {
    // Moves the clock on by a minute, so that an earlier refusal no longer keeps the user from
    // being asked.
    later += 60_000;
    // The shell is answered with the index of a button: "Don't allow" gives 0, "Allow" gives 1.
    answers.push(["Don't allow", "Allow"].indexOf(verdict));
    const answer = await answerOf(client, name, args);
    // Taking the dialog out leaves the list empty for later checks. If none was shown, `quiet` is
    // undefined and the next line fails.
    const { detail: shown, quiet } = dialogsShown.pop() ?? {};
    expect(quiet).toBe(true);
    return { answer, shown };
  }

  const rules = { patch: { allowlist: ["make"], speculation: true } };
  const refused = await answered("Don't allow", "mivo_set_settings", rules);
  expect(refused.answer).toBe("mivo_set_settings failed: The user didn't allow it.");
  expect(refused.shown).toContain("make");
  // The patch is refused as a whole: `speculation`, sent along with the allowlist, isn't stored
  // either.
  expect(stored()).not.toMatch(/make|speculation/);
  // Who has just said no is left alone for a while.
  expect(await answerOf(client, "mivo_set_settings", rules)).toContain("has just refused");
  expect(dialogsShown).toEqual([]);
  expect((await answered("Allow", "mivo_set_settings", rules)).answer).toMatchObject({
    allowlist: ["make"],
  });
  // Chats that are older would be gone at once.
  await answered("Don't allow", "mivo_set_settings", { patch: { sessionRetentionDays: 0 } });
  expect(stored()).not.toContain("sessionRetentionDays");
  // What stays as it is needs no question.
  expect(await answerOf(client, "mivo_set_settings", rules)).toMatchObject({ allowlist: ["make"] });

  await page.setWorkingDirectory(inFolder("project"), { forNextChat: true });
  await answerOf(client, "mivo_draft_routine", { sentence: "List my files", name: "files" });
  // A real run has to be requested with `dry_run: false`; the first test leaves it out and gets
  // `dryRun: true`.
  const realRun = await answered("Allow", "mivo_attempt_routine", { id: "files", dry_run: false });
  expect(realRun.shown).toContain("list_dir");
  expect(realRun.answer).toMatchObject({ outcome: { dryRun: false, ok: true } });
  await answered("Don't allow", "mivo_session_approval", { mode: "accept-edits" });
  expect(await page.sessionApproval()).toMatchObject({ mode: "default" });

  // Turning the setting off stops the server that carries this very call, so the client sees its
  // connection close instead of an answer.
  await expect(answerOf(client, "mivo_set_settings", { patch: { mcpServer: false } })).rejects.toThrow(
    "Connection closed",
  );
  expect(existsSync(socketPath())).toBe(false);
  await page.saveSettings({ mcpServer: true });
  // The old client's connection is gone for good, so a new one has to be opened.
  expect(await answerOf(await outsideAgent(), "mivo_get_settings")).toMatchObject({ mcpServer: true });
});

test("what the user copied isn't told in a chat that an agent begins", async () => {
  const page = await program.start();
  await program.shell.clipboard.writeText("Hyazinth42");
  // An answer lies ready in case a dialog does appear; the check below then finds it in
  // `dialogsShown`.
  program.shell.answers.push(1);
  const done = next(page.onBusy, ({ busy }) => !busy);
  await answerOf(await outsideAgent(), "mivo_start_investigation", { incident: "Slow" });
  await done;
  expect(program.shell.dialogsShown).toEqual([]);
  // Without at least one chat sent to the service, the search for the copied word would pass on an
  // empty list.
  expect(program.service.chats().length).toBeGreaterThan(0);
  expect(JSON.stringify(program.service.chats())).not.toContain("Hyazinth42");
});
