/** Speaks into the program through the browser's fake microphone, which plays a file. */
import { existsSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "puppeteer-core";
import { afterEach, beforeEach, expect, test } from "vitest";
import { until } from "../testing/browserWindows.ts";
import { callsTools, says } from "../testing/services/modelService.ts";
import {
  type SpeechService,
  type SpeechStream,
  simpleSound,
  startSpeechService,
} from "../testing/services/speechService.ts";
import { openOverlay } from "./openOverlay.ts";
import { type StartedProgram, startedProgram } from "./startedProgram.ts";

/**
 * beforeEach sets speech and folder, but program is set only by start(). A test therefore calls
 * start() first, and afterEach relies on that when it ends the program.
 */
let program: StartedProgram;
let speech: SpeechService;
let folder: string;
/** What the microphone hears, in waves a second. */
const pitch = 500;

beforeEach(async () => {
  speech = await startSpeechService();
  folder = mkdtempSync(join(tmpdir(), "mivo-sound-"));
});
afterEach(async ({ task }) => {
  // The screenshot has to come before program.end(), while there is still a window to picture.
  if (task.result?.state === "fail") await program.keepScreenshot(task.name);
  await program.end();
  await speech.close();
  rmSync(folder, { recursive: true });
});

async function start(settings: object = {}, env: NodeJS.ProcessEnv = {}): Promise<void> {
  const heard = join(folder, "heard.wav");
  // With pauses, as in speech: what sounds on and on is taken for noise.
  const beeps = simpleSound(2, (at) => (at % 0.5 < 0.25 ? Math.sin(2 * Math.PI * pitch * at) / 2 : 0));
  // Written before the program starts, since the browser gets the path as a switch. The tone fills
  // the first quarter of a second in each half: at 0.6 s the remainder is 0.1, so there is a wave;
  // at 0.8 s it is 0.3, so there is silence.
  writeFileSync(heard, beeps);
  program = await startedProgram({
    settings: { onboarded: true, voiceEnabled: true, liveConsentAccepted: true, ...settings },
    env: { ...speech.env, DEEPGRAM_API_KEY: "key", ...env },
    browserSwitches: ["--use-fake-device-for-media-stream", `--use-file-for-fake-audio-capture=${heard}`],
  });
}

/** The waves a second in the latest sound, at the rate that was announced; 0 where it pauses. */
function pitchOf({ latest, asked }: SpeechStream): number {
  const samples = Array.from({ length: latest.length / 2 }, (_, at) => latest.readInt16LE(at * 2));
  // A piece that is loud in less than half of its samples lies mostly in a pause. Counting its
  // waves would give too low a pitch.
  if (samples.filter((level) => Math.abs(level) > 1000).length < samples.length / 2) return 0;
  const waves = samples.filter((level, at) => level >= 0 && (samples[at - 1] ?? 0) < 0).length;
  // A wave is counted where the level rises from below zero. For example, 50 waves in 1600 samples
  // at 16000 a second are 50 * 16000 / 1600 = 500.
  return (waves * Number(asked.get("sample_rate"))) / samples.length;
}

const press = (page: Page, button: string) => page.locator(`aria/${button}[role='button']`).click();

/** Until the program says a text that ends so. */
const isSaid = (end: string) => until(() => speech.spoken.at(-1)?.text.endsWith(end) === true, `"${end}"`);

/** Speaks to the latest stream, once it hears. */
async function say(text: string): Promise<void> {
  // The stream must receive more than it had at the call: having heard something earlier doesn't
  // show that it listens now.
  const before = speech.streams.at(-1)?.received ?? 0;
  await until(() => (speech.streams.at(-1)?.received ?? 0) > before, "somebody to listen");
  speech.streams.at(-1)?.hear(text);
}

/** In a slow run the stream was also kept alive meanwhile. */
const microphoneIsOff = () =>
  until(
    () => JSON.stringify(speech.streams.at(-1)?.messages.at(-1))?.includes("CloseStream") === true,
    "the microphone to go off",
  );

test("what is dictated runs, and its answer is read aloud as the user wants it", async () => {
  await start();
  const { chat, service } = program;
  // Has to run before anything is played, so that the players made through Audio are kept in
  // sounds and can be asked for their state.
  await chat.evaluate(`globalThis.sounds = [];
    globalThis.Audio = class extends Audio { constructor(url) { super(url); sounds.push(this); } }`);
  const sound = () => chat.evaluate("[sounds[0]?.paused, sounds[0]?.playbackRate].join()");
  speech.speech.body = simpleSound(30);
  await press(chat, "Start dictation");
  // Anything above 450 and below 550 waves a second passes. A pause gives 0 and doesn't, so
  // until() goes on to a later piece.
  const isHeard = (stream?: SpeechStream) =>
    stream !== undefined && Math.abs(pitchOf(stream) - pitch) < pitch / 10;
  await until(() => isHeard(speech.streams[0]), "the sound to arrive as it was made");
  service.answer(says("It is noon. The bells ring."));
  speech.streams[0]?.hear("What time is it?");
  await until(() => speech.spoken.length === 2, "the answer to be read");
  expect(speech.spoken.map(({ text }) => text)).toEqual(["It is noon.", "The bells ring."]);

  await chat.waitForSelector("aria/Spoken reply");
  await chat.select("[aria-label='Playback speed']", "2");
  await until(async () => (await sound()) === "false,2", "a faster voice");
  const before = speech.streams[0]?.received;
  await press(chat, "Pause");
  await until(async () => (await sound()) === "true,2", "the pause");
  await until(() => speech.streams[0]?.received !== before, "the microphone to be heard again");
  await press(chat, "Stop dictation");
});

test("what is said to the overlay runs", async () => {
  await start();
  const overlay = await openOverlay(program);
  await press(overlay, "Start dictation");
  await say("Why is it so slow?");
  await until(() => program.service.chats().length > 0, "the question to arrive");
  expect(JSON.stringify(program.service.chats()[0]?.messages.at(-1))).toContain("Why is it so slow?");
  await isSaid("Done.");
  await microphoneIsOff();
});

test("a spoken conversation listens, works and answers until it is ended", async () => {
  await start();
  const { chat, service } = program;
  service.answer(says("It is noon."));
  await press(chat, "Start Live");
  await say("What time is it?");
  await isSaid("It is noon.");
  await chat.waitForSelector("aria/Live conversation");

  const refused = join(program.home, "a.txt");
  // The first answer asks for the tool, the second is what the model says once it has learned of
  // the refusal.
  service.answer(callsTools(["write_file", { path: refused, content: "a" }]), says("It stays as it was."));
  await say("Write a file");
  await until(() => speech.spoken.at(-1)?.text.startsWith("Mivo wants to: ") === true, "the question");
  await say("No.");
  await isSaid("It stays as it was.");
  expect(speech.spoken.at(-1)?.text).toContain("write file was not approved");

  const asked = service.chats().length;
  // A promise that never settles keeps a task at work until it is replaced or stopped.
  const unanswered = () => new Promise<never>(() => {});
  // Used up in order: the files hang, the folders are answered, the pictures hang, and the thanks
  // are answered.
  service.answer(unanswered, says("Two folders."), unanswered, says("You are welcome."));
  await say("Count my files");
  await until(() => service.chats().length > asked, "the first task");
  await say("Replace that with count my folders");
  await isSaid("Two folders.");
  await say("Count my pictures");
  // The files and the folders account for asked + 2 requests, so one more means that the pictures
  // have reached the model and there is a task to stop.
  await until(() => service.chats().length > asked + 2, "the task to stop");
  await say("Stop!");
  await say("Thank you");
  await isSaid("You are welcome.");

  // From here on speaking fails, so the page is read for the question and the answer. The status
  // isn't set back: the farewell is checked by the text that was sent to the speech service.
  Object.assign(speech.speech, { status: 402 });
  const path = join(program.home, "b.txt");
  service.answer(callsTools(["write_file", { path, content: "b" }]), says("It stands there."));
  await say("Write another file");
  await chat.waitForSelector("::-p-text(b.txt. Approve, deny, or report?)");
  await chat.waitForSelector("::-p-text(Speaking failed.)");
  await say("Approve");
  await until(() => existsSync(path), "the file");
  await chat.waitForSelector("::-p-text(Speaking failed. One tool ran and succeeded. It stands there.)");

  await press(chat, "End Live");
  await isSaid("Ending Live. Goodbye.");
  await microphoneIsOff();
});

test("a conversation that loses microphone or stream opens both anew, and tells aloud when that doesn't help", async () => {
  await start();
  const isHeard = (at: number) =>
    until(() => (speech.streams[at]?.received ?? 0) > 0, "the conversation to listen");
  // Keeps the microphone's stream within the test's reach, so this has to run before Live starts.
  // getUserMedia must stay bound to mediaDevices, or the browser refuses the call. The outer
  // braces keep open from becoming a name of the whole page.
  await program.chat.evaluate(`{
    const open = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
    navigator.mediaDevices.getUserMedia = async (wanted) => (globalThis.microphone = await open(wanted));
  }`);
  await press(program.chat, "Start Live");
  await isHeard(0);
  // Browsers fire no ended event when a script stops a track, so the loss of the device is played
  // by sending the event itself.
  await program.chat.evaluate(`microphone.getTracks()[0].dispatchEvent(new Event("ended"))`);
  await isHeard(1);
  speech.streams[1]?.close();
  await program.chat.waitForSelector("::-p-text(Live dictation dropped — toggle Live to reconnect.)");
  await isSaid("End Live and start it again to reconnect.");
});

test("a conversation ends when nobody speaks", async () => {
  // Here a minute passes in two seconds.
  const hurry = `const wait = setTimeout;
    globalThis.setTimeout = (run, ms, ...rest) => wait(run, ms === 60000 ? 2000 : ms, ...rest)`;
  // Node loads this module before the program's own code, so the program finds the changed
  // setTimeout. Encoding is needed because NODE_OPTIONS is split at spaces. Only waits of exactly
  // 60000 ms are shortened; others keep their length.
  const NODE_OPTIONS = `--import=data:text/javascript,${encodeURIComponent(hurry)}`;
  await start({ liveIdleTimeoutMins: 1 }, { NODE_OPTIONS });
  await press(program.chat, "Start Live");
  await isSaid("I'll end Live in a minute.");
  await isSaid("Ending Live. Goodbye.");
});
