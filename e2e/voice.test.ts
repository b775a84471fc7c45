/** Speaks into the program through the browser's fake microphone, which plays a file. */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { until } from "../testing/browserWindows.ts";
import { callsTools, says } from "../testing/modelService.ts";
import {
  type SpeechService,
  type SpeechStream,
  simpleSound,
  startSpeechService,
} from "../testing/speechService.ts";
import { type StartedProgram, startedProgram } from "./startedProgram.ts";

let program: StartedProgram;
let speech: SpeechService;
let folder: string;
/** What the microphone hears, in waves a second. */
const pitch = 500;

beforeEach(async () => {
  speech = await startSpeechService();
  folder = mkdtempSync(join(tmpdir(), "mivo-sound-"));
  const heard = join(folder, "heard.wav");
  // With pauses, as in speech: what sounds on and on is taken for noise.
  const beeps = simpleSound(2, (at) => (at % 0.5 < 0.25 ? Math.sin(2 * Math.PI * pitch * at) / 2 : 0));
  writeFileSync(heard, beeps);
  program = await startedProgram({
    settings: { onboarded: true, voiceEnabled: true, liveConsentAccepted: true },
    env: { ...speech.env, DEEPGRAM_API_KEY: "key" },
    browserSwitches: ["--use-fake-device-for-media-stream", `--use-file-for-fake-audio-capture=${heard}`],
  });
});
afterEach(async ({ task }) => {
  if (task.result?.state === "fail") await program.keepScreenshot(task.name);
  await program.end();
  await speech.close();
  rmSync(folder, { recursive: true });
});

/** The waves a second in the latest sound, at the rate that was announced; 0 where it pauses. */
function pitchOf({ latest, asked }: SpeechStream): number {
  const samples = Array.from({ length: latest.length / 2 }, (_, at) => latest.readInt16LE(at * 2));
  if (samples.filter((level) => Math.abs(level) > 1000).length < samples.length / 2) return 0;
  const waves = samples.filter((level, at) => level >= 0 && (samples[at - 1] ?? 0) < 0).length;
  return (waves * Number(asked.get("sample_rate"))) / samples.length;
}

test("what is dictated runs, and its answer is read aloud", async () => {
  const { chat, service } = program;
  await chat.locator("aria/Start dictation[role='button']").click();
  const isHeard = (stream?: SpeechStream) =>
    stream !== undefined && Math.abs(pitchOf(stream) - pitch) < pitch / 10;
  await until(() => isHeard(speech.streams[0]), "the sound to arrive as it was made");
  service.answer(says("It is noon. The bells ring."));
  speech.streams[0]?.hear("What time is it?");
  await until(() => speech.spoken.length === 2, "the answer to be read");
  expect(speech.spoken.map(({ text }) => text)).toEqual(["It is noon.", "The bells ring."]);
  await chat.waitForSelector("aria/Spoken reply");
  await chat.locator("aria/Stop dictation[role='button']").click();
});

test("a spoken conversation listens, works and answers until it is ended", async () => {
  const { chat, service } = program;
  service.answer(says("It is noon."));
  await chat.locator("aria/Start Live[role='button']").click();
  await until(() => (speech.streams[0]?.received ?? 0) > 8192, "the conversation to listen");
  speech.streams[0]?.hear("What time is it?");
  await until(() => speech.spoken.some(({ text }) => text === "It is noon."), "the answer");
  await chat.waitForSelector("aria/Live conversation");

  service.answer(callsTools(["write_file", { path: "a.txt", content: "a" }]), says("It stays as it was."));
  speech.streams[0]?.hear("Write a file");
  await until(() => speech.spoken.at(-1)?.text.startsWith("Mivo wants to: ") === true, "the question");
  speech.streams[0]?.hear("No.");
  await until(
    () => speech.spoken.at(-1)?.text.endsWith("It stays as it was.") === true,
    "the refusal to be told",
  );
  expect(speech.spoken.at(-1)?.text).toContain("write file was not approved");

  await chat.locator(`aria/End Live[role='button']`).click();
  await until(() => speech.spoken.at(-1)?.text === "Ending Live. Goodbye.", "the farewell");
  await until(() => speech.streams.at(-1)?.messages.length === 1, "the microphone to go off");
});
