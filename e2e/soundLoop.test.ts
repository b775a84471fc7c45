/**
 * Speaks to the program in sound alone: each word is a tone, and what the program plays reaches its own microphone. The
 * speech service hears nothing but what is sent to it.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { until } from "../testing/browserWindows.ts";
import { callsTools, type ModelAnswer, says } from "../testing/services/modelService.ts";
import { type SpeechService, simpleSound, startSpeechService } from "../testing/services/speechService.ts";
import { openOverlay } from "./openOverlay.ts";
import { type StartedProgram, startedProgram } from "./startedProgram.ts";

/**
 * The frequency in hertz that stands for each word. The speech service gets the same table, so a
 * tone played here comes back as its word; the program's own voice has a tone too, which shows up
 * if it is taken for the user's.
 */
const tones = {
  "the program itself": 270,
  yes: 400,
  "go ahead": 600,
  no: 900,
  "delete the photos": 1350,
  "except mine": 2000,
};
type Word = keyof typeof tones;

let program: StartedProgram;
let speech: SpeechService;

beforeEach(async () => {
  speech = await startSpeechService(tones);
  // Sets the sound before the program starts, so that nothing it speaks can go without one.
  answersLast(2);
  program = await startedProgram({
    settings: { onboarded: true, voiceEnabled: true, liveConsentAccepted: true },
    env: { ...speech.env, DEEPGRAM_API_KEY: "key" },
  });
  // Joins loudspeaker and microphone in the page: both the tones and every Audio element play into
  // one room, and each request for a microphone gets a copy of its stream. A copy can be stopped
  // without silencing the room for the next one. Words follow each other after 0.2 seconds, so two
  // of 0.3 and 1.5 seconds take 2 seconds in all.
  await program.chat.evaluate(`{
    const air = new AudioContext();
    const room = air.createMediaStreamDestination();
    navigator.mediaDevices.getUserMedia = async () => room.stream.clone();
    globalThis.Audio = class extends Audio {
      constructor(url) { super(url); air.createMediaElementSource(this).connect(room); }
    };
    globalThis.speak = (words) => {
      let at = air.currentTime;
      for (const [pitch, seconds] of words) {
        const voice = new OscillatorNode(air, { frequency: pitch });
        voice.connect(room);
        voice.start(at);
        voice.stop(at + seconds);
        at += seconds + 0.2;
      }
    };
  }`);
});
afterEach(async ({ task }) => {
  if (task.result?.state === "fail") await program.keepScreenshot(task.name);
  await program.end();
  await speech.close();
});

/** How long the program speaks from now on; it ends with a breath. */
function answersLast(seconds: number): void {
  const level = (at: number) => Math.sin(2 * Math.PI * tones["the program itself"] * at) / 2;
  // The last 0.4 seconds are silent: with 2 seconds, the tone stops at 1.6.
  speech.speech.body = simpleSound(seconds, (at) => (at < seconds - 0.4 ? level(at) : 0));
}

/** Speaks the words in one breath, each for so many seconds. */
const speak = (...words: [Word, number][]) =>
  program.chat.evaluate(`speak(${JSON.stringify(words.map(([word, seconds]) => [tones[word], seconds]))})`);

/** Until so many bytes of sound more were heard; a second has some 100,000. */
async function isHeard(bytes: number): Promise<void> {
  // Counts from the newest stream, or from zero before there is one. If another stream takes over
  // during the wait, its own count has to pass the same mark.
  const before = speech.streams.at(-1)?.received ?? 0;
  await until(() => (speech.streams.at(-1)?.received ?? 0) > before + bytes, "more sound");
}

/** Begins a word that ends while the program speaks. */
async function beginToSpeak(word: Word): Promise<void> {
  // Half a second of the word has been heard when this returns, and about two seconds are still to
  // come. An answer released next therefore meets an unfinished word. The length of 3 seconds also
  // holds for later answers, until it is set again.
  answersLast(3);
  await speak([word, 2.5]);
  await isHeard(50_000);
}

const press = (button: string) => program.chat.locator(`aria/${button}[role='button']`).click();
const shows = (text: string) => program.chat.waitForSelector(`::-p-text(${text})`);
/** Until the conversation has spoken, and listens again. */
async function isPlayed(): Promise<void> {
  // Waits for speaking first, because the state of listening from before the answer would
  // otherwise satisfy the second wait at once.
  await shows("Live — Speaking");
  await shows("Live — Listening");
  await isHeard(20_000);
}
/**
 * Gives the last message of each request to the model, in the order of the requests, so its length
 * is the number of turns asked for.
 */
const prompts = () => program.service.chats().map(({ messages }) => JSON.stringify(messages.at(-1)));

/** An answer that comes when the test says so. */
function heldBack(answer: ModelAnswer) {
  let come = () => {};
  const isWanted = new Promise<void>((resolve) => {
    come = resolve;
  });
  // Takes its place in the queue at once, and only its content waits. Answers therefore keep the
  // order in which they were set up, whenever they are released.
  program.service.answer(async () => {
    await isWanted;
    return answer;
  });
  return () => come();
}

test("no sentence is torn by an answer that is read, and nobody takes it for the user's", async () => {
  const first = heldBack(says("It is noon."));
  const second = heldBack(says("They are gone."));
  // Long enough that the reading is still going on when the steps below pause and resume it.
  answersLast(20);
  await press("Start dictation");
  await speak(["yes", 0.3]);
  await until(() => prompts().length === 1, "the first task");
  await speak(["delete the photos", 0.3], ["except mine", 1.5]);
  await until(
    () => program.chat.$eval("textarea", ({ value }) => value.includes("delete the photos")),
    "the first words",
  );
  // Released when the first half of the sentence is in the text field and the second is still
  // being spoken. The next prompt must hold both halves, not be cut where the answer came in.
  first();
  await until(() => prompts().length === 2, "the whole sentence");
  expect(prompts()[0]).toContain("yes");
  expect(prompts()[1]).toContain("delete the photos except mine");

  await shows("Reading the answer — click the mic to pause it and speak.");
  const overlay = await openOverlay(program);
  // The overlay is refused a microphone, yet a click on its button must still stop the reading and
  // bring the chat back to listening.
  await overlay.evaluate("navigator.mediaDevices.getUserMedia = () => Promise.reject(new Error())");
  await overlay.locator("aria/Start dictation[role='button']").click();
  await shows("Listening — each sentence runs when you finish it.");
  await press("Play");
  await shows("Reading the answer");
  await press("Start dictation");
  await shows("Listening — each sentence runs when you finish it.");
  await beginToSpeak("delete the photos");
  second();
  await shows("Reading the answer");
  await shows("Listening — each sentence runs when you finish it.");
  // The word begun before the second answer stays in the field without being sent. No third prompt
  // means that neither this fragment nor the program's own voice became a task.
  expect(await program.chat.$eval("textarea", ({ value }) => value)).toBe("delete the photos");
  expect(prompts()).toHaveLength(2);
});

test("a word approves only what had been asked before it", async () => {
  const { home, service } = program;
  const write = (name: string) => callsTools(["write_file", { path: join(home, name), content: "" }]);
  // The first write is asked about at once; the second is held back until a word is already being
  // spoken.
  service.answer(write("a.txt"));
  const second = heldBack(write("b.txt"));
  await press("Start Live");
  await isPlayed();
  await speak(["delete the photos", 0.3]);
  await shows("a.txt. Approve, deny, or report?");
  await isPlayed();
  // Spoken after the question has been played to its end, so it counts as an answer and the file
  // is written.
  await speak(["yes", 0.3]);
  await until(() => existsSync(join(home, "a.txt")), "the first file");
  // This approval begins before the second question exists, so it can't be meant for it.
  await beginToSpeak("go ahead");
  second();
  await shows("b.txt. Approve, deny, or report?");
  // The end of "don't go ahead", whose beginning nobody heard.
  await shows("Live — Speaking");
  // Begins while the question is still being spoken and outlasts it: the question takes 3 seconds,
  // the word 4.
  await speak(["go ahead", 4]);
  await isPlayed();
  // Some two more seconds of sound, time enough for a wrong approval to take effect before the
  // refusal is spoken.
  await isHeard(200_000);
  await speak(["no", 0.3]);
  await until(
    () => speech.spoken.at(-1)?.text.includes("write file was not approved") === true,
    "what became of it",
  );
  // Had either "go ahead" been accepted, the file would exist despite the later "no".
  expect(existsSync(join(home, "b.txt"))).toBe(false);
});
