/*
 * Runs whole chat turns against a model service started for each test and a temporary home folder,
 * then checks what the model was sent and which events the session stored. A test queues the
 * model's answers, runs a turn, and reads the rows of the current session or the messages of a
 * request. Chats started twice over the same home act as a restart: the stored sessions are there,
 * but the state in memory begins empty. Memory, suggestions and the user's answers are passed in
 * where a test needs them to say something particular or to fail.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import type { TurnState } from "../../../common/pages/pageRecords.ts";
import {
  callsTools,
  type ModelService,
  says,
  startModelService,
} from "../../../testing/services/modelService.ts";
import { type TestTurnOptions, testTurns } from "../../../testing/turnServices.ts";
import { rebuildConversation } from "../../core/sessions/conversation.ts";
import { defaultSessionApproval, makeSessionApproval } from "../approval/sessionApproval.ts";
import { createChatSession, createChatState } from "./chatSession.ts";
import { type ChatTurnOptions, createChatTurnRunner } from "./chatTurnRunner.ts";
import type { TurnMemory } from "./turnMemory.ts";

let service: ModelService;
let home: string;

// Each test gets its own service and home, so requests count from 0 and no test finds the chats
// that another one stored.
beforeEach(async () => {
  service = await startModelService();
  home = mkdtempSync(join(tmpdir(), "mivo-chat-"));
});
afterEach(async () => {
  await service.close();
  rmSync(home, { recursive: true });
});

function startChats(options: Partial<TestTurnOptions> = {}, more: Partial<ChatTurnOptions> = {}) {
  const turns = testTurns({ home, baseUrl: service.baseUrl, ...options });
  const state = createChatState(turns.services);
  const busy: TurnState[] = [];
  const runner = createChatTurnRunner({
    services: turns.services,
    state,
    decider: turns.decider,
    denySessionApprovals: () => {},
    broadcastBusy: (now) => void busy.push(now),
    ...more,
  });
  return {
    ...turns,
    ...runner,
    state,
    busy,
    // The session is looked up at the moment of the call. Once a new chat has replaced the current
    // one, the rows of the old one are reached only through events with its id.
    rows: (type?: string) => turns.events(state.currentSession?.id ?? "", type),
  };
}

/**
 * Requests are counted from 0 over all chats of the test. As one string, the messages can be
 * matched for their order, too.
 */
const saidTo = (request: number) => JSON.stringify(service.chats()[request]?.messages);

it("continues a stored chat after a restart", async () => {
  mkdirSync(join(home, "shop"));
  service.answer(says("Soup."), says("Bread."));
  const first = startChats();
  await first.runChatTurn({ prompt: `What is sold in ${home}/shop?`, forceNew: true });
  const id = first.state.currentSession?.id ?? "";

  // Written after the first turn, so only the later run can have read it. Its prompt names no
  // folder: the shop must come from what was stored with the session.
  writeFileSync(join(home, "shop/AGENTS.md"), "Count the loaves.");
  const later = startChats();
  const rebuilt = rebuildConversation(later.events(id), "");
  const context = later.services.baseContext();
  // A new state has no current session, so the rebuilt one is put there by hand; without forceNew
  // the next turn goes on in it.
  later.state.currentSession = createChatSession({ id, context, messages: rebuilt?.messages ?? [] });
  await later.runChatTurn({ prompt: "And what else?" });
  expect(saidTo(1)).toMatch(/You are Morvane Mivo.*Count the loaves.*What is sold.*Soup.*And what else/);
  expect(later.rows().map(({ type, text }) => [type, text])).toEqual(
    expect.arrayContaining([
      ["assistant_done", "Soup."],
      ["user_prompt", "And what else?"],
      ["assistant_done", "Bread."],
    ]),
  );
});

it("another program's chat edits nothing unasked, whatever the user chose for their own next one", async () => {
  service.answer(says("Soup."));
  const chat = startChats();
  const { choices } = chat.state;
  // The changes hold a folder, so approvalIn makes the approval anew for it; what set returns is
  // therefore what the next chat must still have at the end.
  const chosen = choices.set(null, {
    model: "big",
    folder: home,
    approval: makeSessionApproval("accept-edits", home),
  });
  await chat.runChatTurn({ prompt: "What is there?", forceNew: true, quiet: true });
  expect(choices.of(chat.state.currentSession?.id ?? "")).toEqual({
    ...chosen,
    approval: defaultSessionApproval,
  });
  expect(choices.of(null)).toEqual(chosen);
});

it("stores again from the next turn on what a cleanup removed while it was open", async () => {
  service.answer(says("Soup."), says("Bread."));
  const chat = startChats();
  const { sessions } = chat.services;
  await chat.runChatTurn({ prompt: "What is there?", forceNew: true });
  const id = chat.state.currentSession?.id ?? "";
  const folder = sessions.sessionDirectory(id);
  // Times of 0 put the files in 1970, old enough for the cleanup to take the session although it
  // is still open.
  for (const name of readdirSync(folder)) utimesSync(join(folder, name), 0, 0);
  expect(await sessions.cleanup()).toBe(1);

  await chat.runChatTurn({ prompt: "And what else?" });
  // The open session still holds its messages, so the model hears the first answer again. The
  // stored rows begin anew with this turn: the title is its prompt, and "Soup." is no longer among
  // the answers.
  expect(saidTo(1)).toContain("Soup.");
  expect(sessions.list()).toMatchObject([{ id, title: "And what else?" }]);
  expect(chat.rows("assistant_done")).toMatchObject([{ text: "Bread." }]);
});

it("reads a vague ask as it was always meant only where no conversation tells its meaning", async () => {
  // Has just the methods that lead to a usual reading. A call of another one, such as recall,
  // throws, and the turn goes on with the fallback given to remembered.
  const meant = { signatureFor: () => ({}), isVague: () => true, usualReading: () => "deploy to production" };
  const { runChatTurn, services, state } = startChats({
    memory: { sessions: meant as unknown as TurnMemory },
  });
  await runChatTurn({ prompt: "deploy", forceNew: true });
  expect(saidTo(0)).toContain("deploy to production");
  // A folder that the user chose keeps meaningOf from asking for the usual reading, so the prompt
  // runs as written.
  await runChatTurn({ prompt: "deploy", forceNew: true, cwdOverride: home });
  expect(saidTo(1)).not.toContain("production");
  const context = services.baseContext();
  const messages = [{ role: "assistant", content: "Shall I test it, or deploy to staging?" } as const];
  // With a message already in the session the turn isn't the first, so readChatAsk doesn't look
  // for another meaning.
  state.currentSession = createChatSession({ id: services.createSession({ context }), context, messages });
  await runChatTurn({ prompt: "deploy" });
  // This chat is new and has no chosen folder, but a trigger makes its prompt literal.
  await runChatTurn({ prompt: "deploy", forceNew: true, sessionMeta: { trigger: { id: "t" } } });
  expect(saidTo(2) + saidTo(3)).not.toContain("production");
});

it("works where it says that this is usually done, not where something was done last", async () => {
  for (const name of ["shop", "blog"]) mkdirSync(join(home, name));
  // The two sources disagree on purpose: resolveCwd gives the blog, the preselected destination
  // gives the shop, and the latter must win.
  const known = {
    signatureFor: () => ({}),
    isVague: () => false,
    resolveCwd: () => join(home, "blog"),
    destinationForIntent: () => ({ mode: "preselect", locator: "~/shop", path: join(home, "shop") }),
  };
  const { runChatTurn, rows } = startChats({ memory: { sessions: known as unknown as TurnMemory } });
  await runChatTurn({ prompt: "Fix the flaky tests", forceNew: true });
  // The note is stored as a user_prompt, too, after the prompt itself, so it is the last of them.
  expect(rows("user_prompt").at(-1)?.text).toBe("↳ in ~/shop — where you usually do this");
  expect(rows("working_directory")).toMatchObject([{ path: join(home, "shop") }]);
});

it("keeps the order of its tools, so that the model service needn't read the chat again", async () => {
  const useful = ["grep", "glob"];
  // Each call uses up one name: the first ranks grep highest, the second glob, a third would rank
  // read_file. Had the second turn asked again, the tools would begin with grep, glob, read_file
  // instead of grep, grep, glob.
  const instincts = () => ({ local: { [useful.shift() ?? "read_file"]: 5 }, shared: null });
  const { runChatTurn } = startChats({ memory: { sessions: null, instincts } });
  await runChatTurn({ prompt: "Look around", forceNew: true });
  await runChatTurn({ prompt: "And now?" });
  await runChatTurn({ prompt: "Look elsewhere", forceNew: true });
  expect(service.chats().map(({ tools }) => tools?.[0]?.function.name)).toEqual(["grep", "grep", "glob"]);
});

it("stays in the folder that an earlier message named", async () => {
  mkdirSync(join(home, "shop"));
  const { runChatTurn, rows, state } = startChats();
  await runChatTurn({ prompt: `Look at ${home}/shop`, forceNew: true });
  await runChatTurn({ prompt: "And now?" });
  // One row for two turns: the second finds the same folder, and prepareChatTurn tells a folder
  // only when it changes.
  expect(rows("working_directory").map(({ path }) => path)).toEqual([join(home, "shop")]);
  const next = startChats();
  // Made without a working folder, so the remembered one counts as a change and is told once more,
  // now with its source.
  next.state.currentSession = createChatSession({
    id: state.currentSession?.id ?? "",
    context: next.services.baseContext(),
  });
  await next.runChatTurn({ prompt: "And after a restart?" });
  expect(next.rows("working_directory").at(-1)).toMatchObject({
    path: join(home, "shop"),
    source: "remembered",
  });
});

it("lets the agent read on in an output that was too long, without asking the user", async () => {
  mkdirSync(join(home, "shop"));
  const { runChatTurn, rows, asked } = startChats();
  // Prints 30000 times x, more than a tool result keeps, so the result names the file that holds
  // the whole.
  const print = "head -c 30000 /dev/zero | tr '\\0' x";
  service.answer(callsTools(["run_command", { command: print }]), says("Long."));
  await runChatTurn({ prompt: `Print much in ${home}/shop`, forceNew: true });
  const [, path] = /saved to (.*?)\]/.exec(String(rows("tool_result")[0]?.output)) ?? [];
  service.answer(callsTools(["read_file", { path }]), says("Read."));
  // This prompt names no path. That the file can be read unasked rests on the session's outputs
  // folder, which prepareChatTurn adds to the named places.
  await runChatTurn({ prompt: "Read all of it." });
  expect(rows("tool_result").at(-1)?.output).toMatch(/^x{20000}/);
  expect(asked.map(({ tool }) => tool)).toEqual(["run_command"]);
});

it("telemetry hears with each decision what kind of ask it belongs to", async () => {
  const recorded: unknown[] = [];
  const { runChatTurn } = startChats({
    memory: { sessions: null, askFields: () => ({ bucket: "app:editor|intent:search" }) },
    record: (event, fields) => recorded.push([event, fields]),
  });
  service.answer(callsTools(["list_dir", { path: home }]), says("Empty."));
  await runChatTurn({ prompt: `What is in ${home}?`, forceNew: true });
  // The prompt names the folder, so the call is decided without the user; the fields from
  // askFields stand beside the tool's name. Other events are recorded as well, hence the search
  // for just this one.
  expect(recorded).toContainEqual(["command_auto", { tool: "list_dir", bucket: "app:editor|intent:search" }]);
});

it("refuses a message while a turn runs, and answers the first one", async () => {
  // The delay keeps the first turn running while the two other messages are tried.
  service.answer({ ...says("One."), delayMs: 100 }, says("Two."));
  const { startChatTurn, runChatTurn, rows, busy } = startChats();
  const first = startChatTurn({ prompt: "first", forceNew: true });
  expect(startChatTurn({ prompt: "second" })).toMatchObject({
    ok: false,
    error: expect.stringContaining("still working"),
  });
  // What fires by itself doesn't end what the user waits for either.
  expect(startChatTurn({ prompt: "alarm", forceNew: true, sessionMeta: { trigger: {} } }).ok).toBe(false);
  await (first.ok && first.done);
  expect(rows("assistant_done")).toMatchObject([{ text: "One." }]);
  await runChatTurn({ prompt: "second" });
  // The refused message left no row, so "second" stands here once, from the turn that ran later.
  expect(rows("user_prompt").map(({ text }) => text)).toEqual(["first", "second"]);
  expect(busy).toEqual(["running", "idle", "running", "idle"]);
});

it("lets a new chat replace a running one, which ends on its own session", async () => {
  service.answer(says("Here."));
  const { startChatTurn, runChatTurn, state, events, busy } = startChats();
  const old = startChatTurn({ prompt: "first", forceNew: true });
  const oldId = state.currentSession?.id ?? "";
  await runChatTurn({ prompt: "second", forceNew: true });
  // The replaced turn ends on its own time, so its promise is awaited before its rows are read.
  await (old.ok && old.done);
  expect(events(oldId, "assistant_done")).toMatchObject([{ stopped: true }]);
  expect(events(state.currentSession?.id ?? "", "assistant_done")).toMatchObject([{ text: "Here." }]);
  // There is a single idle, at the very end: the replaced turn reports none, which would make the
  // new one look finished while it runs.
  expect(busy).toEqual(["running", "stopping", "running", "idle"]);
});

it("tells after a stop what that turn did, not the ones before", async () => {
  const { runChatTurn, stopCurrentTurn, rows } = startChats({
    // Called when the user is asked about a tool call. Two stored prompts mean that the second
    // turn is running, so the stop comes while its write waits for the answer.
    answer: () => {
      if (rows("user_prompt").length === 2) stopCurrentTurn();
      return { verdict: "run" };
    },
  });
  const write = callsTools(["write_file", { path: join(home, "a.txt"), content: "a" }]);
  service.answer(
    write,
    says("Done."),
    callsTools(["write_file", { path: join(home, "b.txt"), content: "" }]),
  );
  await runChatTurn({ prompt: "Write a.", forceNew: true });
  await runChatTurn({ prompt: "Write b." });
  // The first turn ran to its end without a ledger, so the only one belongs to the stopped turn.
  expect(rows("ledger")).toHaveLength(1);
  expect(JSON.stringify(rows("ledger"))).not.toContain("a.txt");
});

it("answers also when memory, suggestions and the disk fail", async () => {
  const broken = () => {
    throw new Error("disk full");
  };
  // Whatever method is asked for, the proxy gives one that throws, so no use of the memory is left
  // out.
  const memory = new Proxy({} as TurnMemory, { get: () => broken });
  const { runChatTurn, services, rows, logged, state } = startChats({
    memory: { sessions: memory, instincts: broken, activityText: broken },
    connectors: { prompts: broken, catalog: broken },
    suggestions: { outcome: broken, nextActions: broken, refresh: broken },
    routineSkill: broken,
  });
  services.sessions.rememberProject = broken;
  service.answer(says("Hello."));
  await runChatTurn({ prompt: "Say hello.", forceNew: true });
  expect(rows("assistant_done")).toMatchObject([{ text: "Hello." }]);
  // The failures go to the log and not into the chat, and the session is free for the next
  // message.
  expect(rows("error")).toEqual([]);
  expect(state.currentSession?.busy).toBe(false);
  expect(logged.join()).toContain("memory failed: disk full");
});
