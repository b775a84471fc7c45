/*
 * Drives createDictationSession with a fake page API, a fake microphone and timers that the tests
 * move by hand. The helper records API and microphone steps in one list, and utterances with their
 * autoSend flag and error reasons in another. Starting runs through promises, so the tests let it
 * settle before they speak; words said earlier would find no listener. The conversion of samples
 * to bytes is checked on its own at the end.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { PageApi } from "../../../common/pages/channels/pageChannels.ts";
import type { DictationEvent } from "../../../common/voice/voiceRecords.ts";
import { createDictationSession, type DictationOptions } from "./dictationClient.ts";
import { samplesToBytes } from "./microphone.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A page that dictates to a main process which hears what the test says. */
function dictating(options: Partial<DictationOptions> = {}) {
  const heard: unknown[] = [];
  const calls: string[] = [];
  const listeners = new Set<(event: DictationEvent & { session: number }) => void>();
  let session = 0;
  let loseMicrophone = () => {};
  const api = {
    async dictationPrepare() {
      calls.push("prepare");
      return { ok: true };
    },
    async dictationStart() {
      calls.push("start");
      return { ok: true, session: ++session, autoSend: true, voiceReplies: true };
    },
    async dictationStop() {
      calls.push("stop");
      return true;
    },
    dictationAudio: () => {},
    onDictation(listener: (event: DictationEvent & { session: number }) => void) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  } as unknown as PageApi;
  const dictation = createDictationSession(api, {
    onText: () => {},
    onUtterance: (text, { autoSend }) => heard.push([text, autoSend]),
    onError: (reason) => heard.push(reason),
    microphone: async () => ({
      sampleRate: 48_000,
      listen(_, onLost) {
        calls.push("listen");
        loseMicrophone = onLost;
      },
      close: () => void calls.push("close"),
    }),
    ...options,
  });
  return {
    dictation,
    heard,
    calls,
    settle: () => vi.advanceTimersByTimeAsync(0),
    say(text: string, fields: object = { isFinal: true, speechFinal: true }) {
      for (const tell of listeners) tell({ type: "transcript", text, session, ...fields } as never);
    },
    // Another session number plays an event of a different stream. The message repeats the type,
    // so a told error is reported as "error".
    tell(type: Exclude<DictationEvent["type"], "transcript">, of = session) {
      for (const listener of listeners) listener({ type, session: of, message: type } as never);
    },
    loseMicrophone: () => loseMicrophone(),
  };
}

test("what was said comes in utterances, and the rest after a stop without being run", async () => {
  const { dictation, heard, calls, settle, say, tell } = dictating();
  dictation.start();
  // The second start returns early while the first is under way, so each step is recorded once.
  dictation.start();
  await settle();
  expect(calls).toEqual(["prepare", "start", "listen"]);
  say("list", { isFinal: true });
  say("my files");
  // A guess that isn't final is not handed over, even when utterance-end follows.
  say("wait", { isFinal: false });
  tell("utterance-end");
  expect(heard).toEqual([["list my files", true]]);

  dictation.stop();
  expect(dictation.store.get().state).toBe("idle");
  say("wait a moment");
  // The close for session 7 is ignored, as the capture belongs to session 1. The next one flushes
  // the words held back since the stop, so they come with autoSend false.
  tell("close", 7);
  tell("close");
  expect(heard.slice(1)).toEqual([["wait a moment", false]]);
  expect(calls.slice(3)).toEqual(["stop", "close"]);
});

test("a start that was called off streams nothing, and one after it waits for its end", async () => {
  const { dictation, calls, settle } = dictating();
  dictation.start();
  dictation.stop();
  // The first start's turn comes after it was called off, so it does nothing; this one is chained
  // behind it.
  dictation.start();
  expect(dictation.store.get().state).toBe("starting");
  await settle();
  expect(calls.filter((call) => call === "listen")).toHaveLength(1);
  expect(calls.at(-1)).toBe("listen");
  expect(dictation.store.get().state).toBe("listening");
});

test("a minute of silence ends it, but not a spoken conversation", async () => {
  for (const idleStop of [true, false]) {
    const { dictation, heard, settle } = dictating({ idleStop });
    dictation.start();
    await settle();
    vi.advanceTimersByTime(60_000);
    expect(heard).toEqual(idleStop ? ["idle-stop"] : []);
  }
});

test("while the program speaks nothing is heard, and the silence counts from its end", async () => {
  const { dictation, heard, calls, settle, say, tell } = dictating();
  dictation.start();
  await settle();
  tell("held");
  say("delete the old photos", { isFinal: true, isCut: true });
  expect(heard).toEqual([["delete the old photos", false]]);
  vi.advanceTimersByTime(60_000);
  expect(dictation.store.get().state).toBe("held");
  // Toggling while held only calls dictationPrepare; the state stays held until "released"
  // arrives.
  dictation.toggle();
  expect(calls.at(-1)).toBe("prepare");
  tell("released");
  vi.advanceTimersByTime(59_999);
  expect(dictation.store.get().state).toBe("listening");
  vi.advanceTimersByTime(1);
  expect(heard.at(-1)).toBe("idle-stop");
});

test("a lost microphone or stream is opened anew after a second, and only a second loss is told", async () => {
  const { dictation, heard, calls, say, tell, settle, loseMicrophone } = dictating();
  dictation.start();
  await settle();
  say("list", { isFinal: true });
  tell("error");
  expect([heard, dictation.store.get().state]).toEqual([[["list", false]], "starting"]);
  // The async variant is needed because opening goes on through promises once the timer has fired.
  await vi.advanceTimersByTimeAsync(1000);
  expect(dictation.store.get().state).toBe("listening");
  // A transcript clears the mark of a reopening, so the lost microphone that follows is opened
  // anew too. No words come before the last error, so that one is reported and ends in idle.
  say("my files");
  loseMicrophone();
  await vi.advanceTimersByTimeAsync(1000);
  expect(calls.filter((call) => call === "listen")).toHaveLength(3);
  tell("error");
  expect([heard.at(-1), dictation.store.get().state]).toEqual(["error", "idle"]);
});

test("without a microphone it says why", async () => {
  const { dictation, heard, settle } = dictating({ microphone: () => Promise.reject(new Error("No")) });
  dictation.start();
  await settle();
  // The same refusal during a reopening would be reported as "mic-lost".
  expect([heard, dictation.store.get().state]).toEqual([["mic-denied"], "idle"]);
});

test("samples become numbers of two bytes", () => {
  // The -2 is clamped to -1. Negative levels are scaled by 32768 and the others by 32767, so both
  // ends fit into 16 bits.
  const bytes = samplesToBytes(new Float32Array([-1, 1, 0, -2]));
  expect([...new Int16Array(bytes.buffer)]).toEqual([-32768, 32767, 0, -32768]);
});
