/*
 * Plays a whole remote conversation against fake timers, with stubs for speech recognition,
 * synthesis and tasks. The stubs hand their callbacks to the test, which can then speak as the
 * user and ask as a task does.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import type { StoredSettings } from "../../../common/settings/settings.ts";
import type { DictationEvent } from "../../../common/voice/voiceRecords.ts";
import { createLiveAudioHost, type LiveConversation } from "./liveAudioHost.ts";
import { makeFrame } from "./protocol/frames.ts";

/** Five seconds at 48 kilobits a second. */
const sound = Buffer.concat([Buffer.from("fff360c4", "hex"), Buffer.alloc(30_000 - 4)]);

test("a device approves only what it can have played", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  // Replaced once the host opens its recogniser; from then on it feeds what the user says into the
  // conversation.
  let tell = (_: DictationEvent) => {};
  let conversation: LiveConversation | undefined;
  const host = createLiveAudioHost({
    send: () => {},
    unavailableReason: () => null,
    makeStt({ onEvent }) {
      tell = onEvent;
      return { sendAudio: () => {}, finalize: () => {}, stop: () => {} };
    },
    synthesize: async () => ({ audio: sound, contentType: "audio/mpeg" }),
    makeTaskRunner(given) {
      conversation = given;
      return { startTask: vi.fn(), stopNewest: () => {}, stopAll: () => {} };
    },
    allowRemote: () => true,
    hostBusy: () => false,
    getSettings: () => ({}) as StoredSettings,
    getJobs: () => [],
    destinationClearsBar: () => false,
  });
  const say = (text: string) =>
    tell({ type: "transcript", text, isFinal: true, speechFinal: true, spokenAt: Date.now() });
  const start = { sid: "l1", from: "phone", action: "start", live: { conversationId: "c" } };
  host.handle(makeFrame("live.session", start));

  const verdicts: string[] = [];
  // Both questions are asked at once, so the second has to wait until the first is settled.
  for (const what of ["delete x", "delete y"]) {
    void conversation?.ask(what).then((verdict) => verdicts.push(verdict));
  }
  // The greeting comes first.
  await vi.advanceTimersByTimeAsync(9900);
  // The greeting lasts until 5 s and the first question until 10 s. At 9.9 s the device can't have
  // played it to its end, so this "yes" must not count.
  say("yes");
  await vi.advanceTimersByTimeAsync(100);
  expect(verdicts).toEqual([]);
  say("yes");
  // The first "yes" settles the first question. This one comes before the second can have been
  // heard, so it must not approve "delete y".
  say("go ahead");
  await vi.advanceTimersByTimeAsync(1000);
  expect(verdicts).toEqual(["run"]);
  // Stopping answers the open question with "deny", so that its task isn't left waiting.
  host.stopAll();
  await vi.advanceTimersByTimeAsync(0);
  expect(verdicts).toEqual(["run", "deny"]);
});
