/*
 * Runs the program against a speech service made for tests and drives it through the calls that
 * its pages make. The tests check both ends: what the pages are told, and which audio and messages
 * reach the service in `speech.streams`. Listeners for an event are set up before the step that
 * causes it, since the event may come before the call's own reply.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { next, programForTests } from "../../../testing/runningProgram.ts";
import { says } from "../../../testing/services/modelService.ts";
import { type SpeechService, startSpeechService } from "../../../testing/services/speechService.ts";
import type { ShellWindow } from "../../platform/desktopShell.ts";

const program = programForTests();
let speech: SpeechService;

// A new service for each test, so that `speech.streams` starts empty and index 0 is the test's own
// first stream.
beforeEach(async () => {
  speech = await startSpeechService();
});
afterEach(() => speech.close());

/**
 * Starts with a key and with voice turned on. The tests about a missing key or the system's
 * permission start the program themselves.
 */
async function started() {
  const page = await program.start({ ...speech.env, DEEPGRAM_API_KEY: "key" });
  await page.saveSettings({ voiceEnabled: true });
  return page;
}

test("without a voice or a key nothing is sent", async () => {
  const page = await program.start(speech.env);
  expect(await page.dictationStart()).toEqual({ ok: false, reason: "voice-off" });
  await page.saveSettings({ voiceEnabled: true });
  expect(await page.liveStart()).toEqual({ ok: false, reason: "no-key" });
  // There is still no key here, yet the reason is "empty", because the text is checked first.
  expect(await page.speakChunk({ text: " " })).toEqual({ ok: false, reason: "empty" });
  // No dialog either: without a key the user isn't even asked for consent.
  expect([speech.streams, speech.spoken, program.shell.dialogsShown]).toEqual([[], [], []]);
});

test("nothing is heard any more once voice is turned off", async () => {
  const page = await started();
  const dictate = async (options: object) => {
    const opened = next(page.onDictation, ({ type }) => type === "open");
    await page.dictationStart(options);
    await opened;
  };
  // Answers the consent dialog of `liveStart`: 0 agrees.
  program.shell.answers.push(0);
  await page.liveStart();
  await dictate({ live: true });
  await page.saveSettings({ voiceEnabled: false });
  expect((await page.liveState()).state).toBeNull();
  await page.saveSettings({ voiceEnabled: true });
  await dictate({});
  await page.saveSettings({ voiceEnabled: false });
  // One stream belongs to the conversation's dictation, the other to the ordinary one. Turning
  // voice off must close both kinds.
  const ended = { messages: [{ type: "CloseStream" }] };
  await vi.waitFor(() => expect(speech.streams).toMatchObject([ended, ended]));
});

test("a window dictates, and answers are read to it", async () => {
  const page = await started();
  const reply = await page.dictationStart({ sampleRate: 48_000 });
  expect(reply).toMatchObject({ ok: true, session: 1 });
  page.dictationAudio(new Uint8Array(320));
  await vi.waitFor(() => expect(speech.streams[0]?.received).toBe(320));
  const heard = next(page.onDictation, ({ type }) => type === "transcript");
  speech.streams[0]?.hear("Hello");
  expect(await heard).toMatchObject({ text: "Hello", session: 1 });
  expect(await page.dictationStop()).toBe(true);
  // The first stop ended the dictation, so there is nothing left to stop.
  expect(await page.dictationStop()).toBe(false);

  expect(await page.speakPlan("# Done")).toMatchObject({ chunks: ["Done."], voices: [{ label: "Haley" }] });
  expect(await page.speakChunk({ text: "Done." })).toMatchObject({ ok: true, contentType: "audio/wav" });
});

test("while a window speaks, nobody is heard, and whoever wants to speak has it pause", async () => {
  const page = await started();
  const paused = next(page.onPauseReading);
  await page.dictationPrepare();
  await paused;
  await page.beginSpeaking();
  // The dictation does start, but it is held for as long as the window speaks.
  expect(await page.dictationStart()).toMatchObject({ isHeld: true });
  page.dictationAudio(new Uint8Array(320));
  const released = next(page.onDictation, ({ type }) => type === "released");
  await page.endSpeaking();
  await released;
  page.dictationAudio(new Uint8Array(32));
  page.dictationAudio(new Uint8Array(64));
  // The 64 bytes are the last chunk alone. Neither the 320 sent during the hold nor the 32 sent
  // right after the release arrived, or the sum would be higher.
  await vi.waitFor(() => expect(speech.streams[0]?.received).toBe(64));
});

test("a speech service that falls silent in the middle of a sentence doesn't silence the program, too", async () => {
  const page = await started();
  await page.dictationStart();
  await vi.waitFor(() => expect(speech.streams).toHaveLength(1));
  const heard = next(page.onDictation, ({ type }) => type === "transcript");
  // Only the two timeout functions are faked, and only once the stream is up, so that connecting
  // runs on real time.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  // Not final, so the sentence stays open and `beginSpeaking` has to wait.
  speech.streams[0]?.hear("What I want", { is_final: false });
  await heard;
  const mayBegin = vi.fn();
  const begun = page.beginSpeaking().then(mayBegin);
  // After 4000 ms the window must still wait; with 1000 more, 5000 in all, the silence counts as
  // the end and `begun` resolves.
  await vi.advanceTimersByTimeAsync(4000);
  expect(mayBegin).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1000);
  await begun;
});

test("the overlay stays while the system asks whether it may listen", async () => {
  const page = await program.start({ ...speech.env, DEEPGRAM_API_KEY: "key" }, { platform: "darwin" });
  await page.saveSettings({ voiceEnabled: true });
  const { shell } = program;
  vi.spyOn(shell.privacy, "mediaStatus").mockReturnValue("notDetermined");
  const overlayOf = () => shell.windowOf("overlay");
  const overlayPage = () => shell.page(overlayOf() as ShellWindow);
  // Moves the focus to the chat while the question is open, as a system dialog would take it from
  // the overlay.
  vi.spyOn(shell.privacy, "askMicrophone").mockImplementation(async () => {
    shell.windowOf("chat")?.focus();
    return true;
  });
  shell.pressShortcut("Alt+Shift+T");
  await vi.waitFor(() => expect(overlayOf()?.pageLoading).toBe(false));
  await overlayPage().bootstrapOverlay();
  await vi.waitFor(() => expect(overlayOf()?.focused).toBe(true));
  expect(await overlayPage().dictationPrepare()).toEqual({ ok: true });
  expect(overlayOf()).toMatchObject({ destroyed: false, focused: true });
  // The same loss of focus without a question does close the overlay, so the check above isn't
  // passed by an overlay that simply never closes.
  shell.windowOf("chat")?.focus();
  expect(overlayOf()?.destroyed).toBe(true);
});

test("a spoken conversation begins with the user's consent, has tasks that can be stopped, and ends with a farewell", async () => {
  const page = await started();
  // The first start is answered with 1, which refuses, and the second with 0, which agrees.
  program.shell.answers.push(1, 0);
  expect(await page.liveStart()).toEqual({ ok: false, reason: "no-consent" });
  const greeting = next(page.onLiveSpeak);
  const { conversationId } = (await page.liveStart()) as { conversationId: string };
  // A second start finds the running conversation and gives back its id instead of opening
  // another.
  expect(await page.liveStart()).toEqual({ ok: true, conversationId, alreadyRunning: true });
  expect((await greeting).text).toBe("Live is on. I'm listening.");
  await page.liveSpoken((await greeting).id);

  expect(await page.dictationStart()).toEqual({ ok: false, reason: "live-active" });
  await page.dictationStart({ live: true });
  await vi.waitFor(() => expect(speech.streams).toHaveLength(1));
  program.service.answer(says("It is noon."));
  const answer = next(page.onLiveSpeak);
  speech.streams[0]?.hear("What time is it?");
  expect((await answer).text).toBe("It is noon.");

  const task = async () => (await page.liveState()).state?.runningTaskId ?? "";
  // The model never answers, so the task keeps running until `stopJob` ends it.
  program.service.answer(() => new Promise(() => {}));
  speech.streams[0]?.hear("Read my mail");
  await vi.waitFor(async () => expect(await task()).not.toBe(""));
  await page.stopJob(await task());
  await vi.waitFor(async () => expect(await task()).toBe(""));

  const farewell = next(page.onLiveSpeak, ({ text }) => text === "Ending Live. Goodbye.");
  expect(await page.liveEnd()).toEqual({ ok: true, conversationId });
  expect(await page.liveState()).toEqual({ conversationId: null, state: null, jobs: [] });
  // The state is already empty here, but the farewell is still being spoken, and its end must
  // still be accepted.
  expect(await page.liveSpoken((await farewell).id)).toBe(true);
  await vi.waitFor(() => expect(speech.streams[0]?.messages).toContainEqual({ type: "CloseStream" }));
});
