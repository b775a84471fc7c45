/*
 * Checks key choice, endpoints, dictation and synthesis against a speech service started for each
 * test. The code under test is led to it by `service.env`, and the tests then steer it through
 * `listening` and `speech` and look at what arrived in `streams` and `spoken`. Dictation is judged
 * by the order of its events, so most of those tests wait for the final "close" before they
 * compare the whole list.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { DictationEvent } from "../../../../common/voice/voiceRecords.ts";
import {
  type SpeechService,
  type SpeechStream,
  simpleSound,
  startSpeechService,
} from "../../../../testing/services/speechService.ts";
import { deepgramEndpoints, resolveVoiceKey, voiceUnavailableReason } from "./speechProvider.ts";
import { synthesizeSpeech } from "./speechSynthesis.ts";
import { parseSttMessage, startTranscription } from "./transcription.ts";

let service: SpeechService;

// A new service each time, since tests make it refuse, fail or close, which would otherwise carry
// over to the next one.
beforeEach(async () => {
  service = await startSpeechService();
});
afterEach(() => service.close());

test("the user's key comes before the environment's, and without one nothing is spoken", () => {
  // The blanks around the keys show that they are trimmed; a saved key of nothing but blanks
  // counts as none and gives way to the environment's.
  const env = { DEEPGRAM_API_KEY: " env " };
  expect(resolveVoiceKey({ deepgramApiKey: " own " }, env)).toEqual({ apiKey: "own", source: "settings" });
  expect(resolveVoiceKey({ deepgramApiKey: "  " }, env)).toEqual({ apiKey: "env", source: "environment" });
  // The environment has a key here, so only the switch can be the reason.
  expect(voiceUnavailableReason({ voiceEnabled: false }, env)).toBe("voice-off");
  expect(voiceUnavailableReason({ voiceEnabled: true }, {})).toBe("no-key");
  expect(voiceUnavailableReason({ voiceEnabled: true }, env)).toBeNull();
});

test("nobody but a test leads the user's voice elsewhere", () => {
  // Both test flags are needed, so taking one away must bring back the public endpoints, whatever
  // else the environment says.
  const { MORVANE_MIVO_TEST_NO_KEYCHAIN: _, ...env } = service.env;
  expect(deepgramEndpoints(env)).toEqual({
    listenEndpoint: "wss://api.deepgram.com/v1/listen",
    speakEndpoint: "https://api.deepgram.com/v2/speak",
  });
});

test("sound that comes early isn't lost, and what was said before a stop is still heard", async () => {
  const events: DictationEvent[] = [];
  const onEvent = (event: DictationEvent) => void events.push(event);
  const stream = startTranscription({ apiKey: "key", sampleRate: 44_100.4, onEvent, env: service.env });
  // Sent before the socket can have opened, so these bytes have to pass through the queue for
  // early sound.
  stream.sendAudio(new Uint8Array(640));
  await vi.waitFor(() => expect(service.streams[0]?.received).toBe(640));
  const [heard] = service.streams;
  expect(heard?.key).toBe("key");
  // 44,100.4 is rounded to a whole number for the address.
  expect(heard?.asked.get("sample_rate")).toBe("44100");

  heard?.hear("hello");
  await vi.waitFor(() => expect(events).toHaveLength(2));
  stream.stop();
  // Sound after a stop is dropped, which is why `received` is still 640 below. No error is told
  // either, as the close was asked for.
  stream.sendAudio(new Uint8Array(640));
  await vi.waitFor(() => expect(events.at(-1)).toEqual({ type: "close" }));
  expect(events).toMatchObject([{ type: "open" }, { type: "transcript", text: "hello" }, { type: "close" }]);
  expect(heard).toMatchObject({ received: 640, messages: [{ type: "CloseStream" }] });
});

test.each<[string, (stream: SpeechStream) => void]>([
  ["closes", (stream) => stream.close()],
  ["takes nothing any more", (stream) => stream.hang()],
])("a service that %s is told once", async (_, end) => {
  // Only setInterval is faked: the keep-alive can be set off by hand while other timers stay real.
  // It has to happen before the socket opens, when that interval is made.
  vi.useFakeTimers({ toFake: ["setInterval"] });
  try {
    const events: DictationEvent[] = [];
    const onEvent = (event: DictationEvent) => void events.push(event);
    const stream = startTranscription({ apiKey: "key", onEvent, env: service.env });
    await vi.waitFor(() => expect(events).toEqual([{ type: "open" }]));
    end(service.streams[0] as SpeechStream);
    // 64 MiB is far above the 1 MiB that may wait, so when the service hangs, the keep-alive at
    // 5000 ms terminates the socket.
    stream.sendAudio(new Uint8Array(64 * 1024 ** 2));
    vi.advanceTimersByTime(5000);
    await vi.waitFor(() => expect(events.at(-1)).toEqual({ type: "close" }));
    // Several paths lead to the failure, yet the error may appear once only, and before the close.
    expect(events.slice(1)).toEqual([
      { type: "error", message: "Dictation connection error" },
      { type: "close" },
    ]);
  } finally {
    // Runs after a failed expectation too, so that faked timers don't reach later tests.
    vi.useRealTimers();
  }
});

// No connection comes about in these cases, so "open" is missing from the events. A 503 keeps the
// general message, while a 401 changes it to "key-refused".
test.each<[string, string, () => unknown]>([
  ["can't be reached", "Dictation connection error", () => service.close()],
  ["has a bad day", "Dictation connection error", () => (service.listening.refusal = 503)],
  ["refuses the key", "key-refused", () => (service.listening.refusal = 401)],
])("a service that %s is told once", async (_, message, begin) => {
  const events: DictationEvent[] = [];
  await begin();
  startTranscription({ apiKey: "key", onEvent: (event) => events.push(event), env: service.env });
  await vi.waitFor(() => expect(events.at(-1)).toEqual({ type: "close" }));
  expect(events).toEqual([{ type: "error", message }, { type: "close" }]);
});

// The clock is replaced by one that returns the second it is given. Without words that second is
// infinite, and the string "true" doesn't count as true.
test.each([
  ["{", null],
  ['{"type":"Metadata"}', null],
  [
    '{"type":"Results","is_final":"true"}',
    { type: "transcript", text: "", isFinal: false, speechFinal: false, spokenAt: Number.POSITIVE_INFINITY },
  ],
  ['{"type":"UtteranceEnd"}', { type: "utterance-end" }],
  ['{"type":"Error","message":"Too loud"}', { type: "error", message: "Too loud" }],
])("the service's %s is understood", (text, event) => {
  expect(parseSttMessage(text, (second) => second)).toEqual(event);
});

test("texts are read aloud, and a failure says why", async () => {
  // The unknown voice is replaced by the first one listed, as the recorded request shows.
  const request = { apiKey: "key", text: "Hi", voice: "unknown", env: service.env };
  const { audio, contentType } = await synthesizeSpeech(request);
  expect([Buffer.from(audio).equals(simpleSound()), contentType]).toEqual([true, "audio/wav"]);
  expect(service.spoken).toEqual([{ text: "Hi", voice: "flux-haley-en", key: "Token key" }]);

  // With an empty body the message must end after the status, without a colon; hence the anchored
  // pattern.
  Object.assign(service.speech, { status: 401, body: "" });
  await expect(synthesizeSpeech(request)).rejects.toThrow(/^Flux TTS failed \(401\)$/);
  service.speech.body = "Bad key";
  await expect(synthesizeSpeech(request)).rejects.toThrow("Flux TTS failed (401): Bad key");
});
