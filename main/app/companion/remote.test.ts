/*
 * Runs the whole program against a relay, a speech service and a scripted model, while the test
 * plays the other devices by sending relay frames. `shared` brings the program to the point where
 * it shares this computer with the phone "p"; `start` sends a task from a device and `until` waits
 * for the program's newest frame of a kind. The tests follow tasks, approvals and spoken
 * conversations from there, and check which device may do what. Frames are handled while the test
 * goes on, so most steps wait for a frame before the next one is sent.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { PageApi } from "../../../common/pages/channels/pageChannels.ts";
import { next, programForTests } from "../../../testing/runningProgram.ts";
import { callsTools, says } from "../../../testing/services/modelService.ts";
import { type RelayService, startRelayService } from "../../../testing/services/relayService.ts";
import { type SpeechService, startSpeechService } from "../../../testing/services/speechService.ts";

const program = programForTests();
let relay: RelayService;
let speech: SpeechService;

// New services for each test, so `relay.frames` and `speech.streams` begin empty.
beforeEach(async () => {
  relay = await startRelayService();
  speech = await startSpeechService();
});
afterEach(async () => {
  program.shell.app.quit();
  await relay.close();
  await speech.close();
});

/** The program shares this computer with the phone "p", which the test plays. */
async function shared(): Promise<PageApi> {
  // The token and the voice setting are there from the start. The tests for spoken conversations
  // rely on the second.
  const settings = { onboarded: true, managementToken: "mvm_1", voiceEnabled: true };
  writeFileSync(join(program.folder, "data/settings.json"), JSON.stringify(settings));
  const page = await program.start({
    ...speech.env,
    DEEPGRAM_API_KEY: "key",
    MORVANE_MIVO_RELAY_URL: relay.url,
  });
  await page.setRemote({ remoteEnabled: true, deviceName: " Desk " });
  // The role "both" shows that the computer takes tasks as well as giving them. The welcome is
  // sent only after this, in answer to the hello.
  await until("hello", { role: "both" });
  relay.send({ t: "welcome", peers: [{ id: "p", name: "Phone", online: true }] });
  // The phone has to be known before a test lets it send anything.
  await vi.waitFor(async () => expect((await page.remoteStatus()).devices).toHaveLength(1));
  return page;
}

/** The newest frame of a kind, once there is one. */
async function until(t: string, fields: object = {}) {
  // Looks at the newest frame of the kind only. An older one that matches doesn't count, but a
  // newest one from an earlier step does, so a step that repeats should name its `sid`.
  await vi.waitFor(() => expect(relay.frames.findLast((frame) => frame.t === t)).toMatchObject(fields));
  return relay.frames.findLast((frame) => frame.t === t) as unknown as Record<string, never>;
}

/**
 * The extra fields come last, so a test can replace the sender or add a thread to go on with.
 */
const start = (sid: string, text: string, fields: object = {}) =>
  relay.send({
    t: "session.start",
    sid,
    from: "p",
    request: { model: "m", messages: [{ role: "user", content: text }] },
    ...fields,
  });

test("another device has a task done here and answers for it; a third one's answer counts for nothing", async () => {
  const page = await shared();
  // The first answer asks for a tool that needs approval, the second closes the task once that is
  // decided.
  program.service.answer(callsTools(["write_file", { path: "a.txt", content: "a" }]), says("Written."));
  // Listens before the task is sent, or the change could pass unnoticed.
  const banner = next(page.onRemotePresence, ({ incoming }) => incoming.length > 0);
  start("s1", "Write a file");
  expect((await banner).incoming).toMatchObject([{ from: "Phone" }]);
  const { callId } = await until("session.approval", { request: { tool: "write_file", curatable: false } });
  // Sent ahead of the phone's own answer, with the right call id. Only its sender is wrong.
  relay.send({ t: "session.approve", sid: "s1", from: "other", callId, verdict: "run" });
  relay.send({ t: "session.approve", sid: "s1", from: "p", callId, verdict: "deny" });
  const { thread } = await until("session.done", { sid: "s1", result: { text: "Written." } });
  expect((await page.remoteStatus()).incoming).toEqual([]);

  program.service.answer(says("Again."));
  // The same phone names its thread and goes on in it. The other device names it too, and is given
  // a new one.
  start("s2", "Go on", { extensions: { mivo: { thread } } });
  await until("session.done", { sid: "s2", thread });
  program.service.answer(says("Else."));
  start("s3", "Go on", { from: "other", extensions: { mivo: { thread } } });
  expect((await until("session.done", { sid: "s3" })).thread).not.toBe(thread);

  const asked = program.service.chats().length;
  // An answer that doesn't come keeps the thread busy with a question asked at this computer.
  program.service.answer(() => new Promise(() => {}));
  expect(await page.followUpSession(`${thread}`, "And here?")).toBe(true);
  // The question must have reached the model before the next answer is scripted, or it might take
  // that one.
  await vi.waitFor(() => expect(program.service.chats()).toHaveLength(asked + 1));
  program.service.answer(says("Beside it."));
  start("s4", "Go on", { extensions: { mivo: { thread } } });
  const beside = await until("session.done", { sid: "s4", result: { text: "Beside it." } });
  // A task for a busy thread isn't refused and doesn't wait: it is done in a thread of its own.
  expect(beside.thread).not.toBe(thread);
});

test("a question is asked again when the phone is back, and a start that comes again begins nothing", async () => {
  await shared();
  program.service.answer(callsTools(["write_file", { path: "a.txt", content: "a" }]), says("Written."));
  start("s1", "Write a file");
  const asked = await until("session.approval", { sid: "s1" });
  const questions = () => relay.frames.filter(({ t }) => t === "session.approval");
  // Counted first, because the question has been sent at least once already.
  const before = questions().length;
  relay.send({ t: "presence", devices: [{ id: "p", name: "Phone", online: true }] });
  await vi.waitFor(() => expect(questions().length).toBeGreaterThan(before));
  // The whole frame is equal, call id included, so an answer to either copy fits.
  expect(questions().at(-1)).toEqual(asked);
  relay.send({ t: "session.approve", sid: "s1", from: "p", callId: asked.callId, verdict: "deny" });
  await until("session.done", { sid: "s1" });

  const requests = program.service.chats().length;
  // Repeats a finished task, followed by a new one. Once "s2" is done the repeat has had its turn
  // too, and a single further request shows that it began nothing.
  start("s1", "Write a file");
  program.service.answer(says("Else."));
  start("s2", "Something else");
  await until("session.done", { sid: "s2", result: { text: "Else." } });
  expect(program.service.chats()).toHaveLength(requests + 1);
  // One for "s1" and one for "s2". The repeated start isn't accepted a second time.
  expect(relay.frames.filter(({ t }) => t === "session.accepted")).toHaveLength(2);
});

test("a computer that is no longer shared ends what it does for others and takes nothing more", async () => {
  const page = await shared();
  // Nothing follows the tool call, so the task stays at its question until sharing ends.
  program.service.answer(callsTools(["write_file", { path: "a.txt", content: "a" }]));
  start("s0", "Write a file");
  await until("session.approval", { sid: "s0" });
  await page.setRemote({ remoteEnabled: false });
  // The computer stays connected, but in a role that only gives tasks to others.
  await until("hello", { role: "controller" });
  await until("session.done", { sid: "s0", result: { stopped: true } });
  const asked = program.service.chats().length;
  start("s1", "Write a file");
  // Comes after the refused task. When its rejection is there, the count of model requests can be
  // compared.
  relay.send({ t: "live.session", action: "start", sid: "l1", from: "p", live: { conversationId: "c" } });
  await until("live.session", { action: "rejected", reason: "not_sharing" });
  expect(program.service.chats()).toHaveLength(asked);
});

test("a phone speaks with this computer, and only it is heard", async () => {
  const page = await shared();
  program.service.answer(says("It is noon."));
  const live = { sid: "l1", from: "p" };
  relay.send({ t: "live.session", action: "start", ...live, live: { conversationId: "c" } });
  await until("live.session", { action: "accepted", sampleRate: 16_000 });
  // The greeting has to be over first, since sound that comes while the computer speaks isn't
  // passed on.
  await until("live.audio.down", { text: "Live is on. I'm listening.", last: true });
  const data = Buffer.alloc(300).toString("base64");
  relay.send({ t: "live.audio.up", ...live, from: "other", data });
  relay.send({ t: "live.audio.up", ...live, data });
  // Both devices sent 300 bytes under the same id. Exactly 300 means that only the phone's were
  // passed on; with both it would be 600.
  await vi.waitFor(() => expect(speech.streams[0]?.received).toBe(300));
  speech.streams[0]?.hear("What time is it?");
  await until("live.audio.down", { text: "It is noon." });

  // Keeps the spoken task running long enough to be seen and stopped.
  program.service.answer(() => new Promise(() => {}));
  const task = next(page.onRemotePresence, ({ incoming }) => incoming.length > 0);
  speech.streams[0]?.hear("Read my mail");
  const [{ sessionId, from } = { sessionId: "", from: "" }] = (await task).incoming;
  expect(from).toBe("Phone");
  // Stops the task from this computer. The conversation goes on and is ended separately below.
  await page.stopIncoming(sessionId);
  await vi.waitFor(async () => expect((await page.remoteStatus()).incoming).toEqual([]));
  relay.send({ t: "session.stop", sid: "l1", from: "other" });
  await until("live.session", { action: "ended", reason: "ended" });
});

test("with its voice off, this computer speaks with no phone any more and says so", async () => {
  const page = await shared();
  relay.send({ t: "live.session", action: "start", sid: "l1", from: "p", live: { conversationId: "c" } });
  await until("live.session", { action: "accepted" });
  // Turned off in the middle of a conversation, which has to end at once and not just be refused
  // next time.
  await page.saveSettings({ voiceEnabled: false });
  await until("live.session", { action: "ended" });
  await vi.waitFor(() =>
    expect(relay.frames.findLast(({ t }) => t === "hello")?.device).not.toHaveProperty("relayAudio"),
  );
  // The device offers its voice again without a restart.
  await page.saveSettings({ voiceEnabled: true });
  await until("hello", { device: { relayAudio: true } });
});

test("a phone that lost its conversation begins another one, or the user does here, and no other device", async () => {
  const page = await shared();
  // Picks "Start Live", the first button of the consent question. Without it `startLive` would
  // come back with "no-consent".
  program.shell.answers.push(0);
  const begin = (sid: string, from: string) =>
    relay.send({ t: "live.session", action: "start", sid, from, live: { conversationId: sid } });
  begin("l1", "p");
  await until("live.session", { sid: "l1", action: "accepted" });
  // Right after the first start even the same phone is refused, as its conversation still counts
  // as alive.
  begin("l2", "p");
  await until("live.session", { sid: "l2", action: "rejected", reason: "busy" });
  expect(await page.liveStart()).toEqual({ ok: false, reason: "busy" });
  // Ten silent seconds later the conversation counts as lost. The mock reads this variable, so
  // adding to it moves the clock again.
  let later = Date.now() + 10_000;
  vi.spyOn(Date, "now").mockImplementation(() => later);
  // Still refused: a lost conversation can be replaced by its own phone, not by another device.
  begin("l3", "other");
  await until("live.session", { sid: "l3", action: "rejected", reason: "busy" });
  begin("l4", "p");
  await until("live.session", { sid: "l4", action: "accepted" });
  // The old conversation is ended when the new one takes over. It needn't be the newest frame, so
  // all of them are searched.
  expect(relay.frames).toContainEqual(expect.objectContaining({ sid: "l1", action: "ended" }));
  later += 10_000;
  // After another ten seconds the user at this computer may take over as well, and that ends the
  // phone's conversation.
  expect(await page.liveStart()).toMatchObject({ ok: true });
  await until("live.session", { sid: "l4", action: "ended" });
});

test("another relay is used only when the user says so", async () => {
  const page = await shared();
  // Refused for its address alone: plain HTTP is accepted just for localhost.
  expect(await page.setRemote({ remoteRelayUrl: "http://relay.test" })).toMatchObject({
    error: "Relay URL must be HTTPS (or http://localhost for local dev).",
  });
  const url = "https://relay.test";
  // No answer was prepared for the dialog, which counts as cancelling. Here the second button, 1,
  // is the one that agrees.
  expect(await page.setRemote({ remoteRelayUrl: url })).toMatchObject({ error: "Relay change cancelled." });
  program.shell.answers.push(1);
  expect(await page.setRemote({ remoteRelayUrl: url })).toMatchObject({
    error: null,
    settings: { remoteRelayUrl: url },
  });
});
