/** Speaks into the program through the browser's fake microphone, which plays a file. */
import { afterEach, beforeEach, expect, test } from "vitest";
import { until } from "../testing/browserWindows.ts";
import { says } from "../testing/modelService.ts";
import { type SpeechService, startSpeechService } from "../testing/speechService.ts";
import { type StartedProgram, startedProgram } from "./startedProgram.ts";

let program: StartedProgram;
let speech: SpeechService;

beforeEach(async () => {
  speech = await startSpeechService();
  program = await startedProgram({
    settings: { onboarded: true, voiceEnabled: true, liveConsentAccepted: true },
    env: { ...speech.env, DEEPGRAM_API_KEY: "key" },
    browserSwitches: ["--use-fake-device-for-media-stream"],
  });
});
afterEach(async ({ task }) => {
  if (task.result?.state === "fail") await program.keepScreenshot(task.name);
  await program.end();
  await speech.close();
});

test("what is dictated runs, and its answer is read aloud", async () => {
  const { chat, service } = program;
  await chat.locator("aria/Start dictation[role='button']").click();
  await until(() => (speech.streams[0]?.received ?? 0) > 8192, "the sound to arrive");
  expect(Number(speech.streams[0]?.asked.get("sample_rate"))).toBeGreaterThanOrEqual(16_000);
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
  await chat.locator(`aria/End Live[role='button']`).click();
  await until(() => speech.spoken.at(-1)?.text === "Ending Live. Goodbye.", "the farewell");
  await until(() => speech.streams.at(-1)?.messages.length === 1, "the microphone to go off");
});
