import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { JobRecord } from "../../../../common/jobs/jobRecord.ts";
import type { StoredSettings } from "../../../../common/settings/settings.ts";
import type { SpokenReply } from "../../../../common/voice/voiceRecords.ts";
import {
  callsTools,
  type ModelService,
  says,
  startModelService,
} from "../../../../testing/services/modelService.ts";
import { temporaryFolder } from "../../../../testing/temporaryFolder.ts";
import { episodeMemory, testTurns } from "../../../../testing/turnServices.ts";
import { createLiveWire, type LiveWireOptions } from "./liveWire.ts";

let service: ModelService;

// A new service for each test keeps scripted answers and the list of received chats apart, which
// the lookups by index rely on.
beforeEach(async () => {
  service = await startModelService();
});
afterEach(() => service.close());

/** A conversation with a window that plays whatever it gets at once. */
function converse(options: Partial<LiveWireOptions> = {}, changes: Partial<StoredSettings> = {}) {
  const { episodes, memory } = episodeMemory();
  const { services, events } = testTurns({
    home: temporaryFolder(),
    baseUrl: service.baseUrl,
    changes,
    memory,
  });
  const replies: SpokenReply[] = [];
  const wire = createLiveWire({
    services,
    conversationId: "c",
    synthesize: async () => ({ audio: new Uint8Array(1), contentType: "audio/mpeg" }),
    deliverSpeech(reply) {
      replies.push(reply);
      // Deferred, so that the acknowledgement arrives after deliverSpeech has returned true and
      // not in the middle of the delivery.
      setTimeout(() => wire.ackSpoken(reply.id));
      return true;
    },
    cutSpeech: () => {},
    destinationClearsBar: () => true,
    onStateChange: () => {},
    ...options,
  });
  // Starting speaks a greeting, so that is the first reply of every conversation made here.
  wire.live.start();
  return {
    wire,
    events,
    episodes,
    replies,
    // Compares with whole reply texts, not parts of them: the sentence has to match one reply
    // exactly.
    heard: (text: string) => vi.waitFor(() => expect(replies.map((reply) => reply.text)).toContain(text)),
  };
}

test("what is said is done in a session of its own, and asked and answered aloud", async () => {
  const { wire, events, episodes, heard } = converse();
  service.answer(
    callsTools(["write_file", { path: "/srv/a.txt", content: "a" }]),
    says("I could **not** write it."),
  );
  wire.injectUtterance("Write a file");
  await heard("Mivo wants to: write /srv/a.txt. Approve, deny, or report?");
  // Has to be read while the approval is still open, because runningTaskId goes back to null once
  // the task is done.
  const id = wire.live.state().runningTaskId ?? "";
  // A denial counts as soon as the question is pending. An approval would also need to be spoken
  // after the question was known to be heard.
  wire.injectUtterance("No.");
  await heard("One tool ran; write file was not approved. I could not write it.");
  expect(events(id, "session_started")).toMatchObject([{ live: true, conversationId: "c" }]);
  expect(events(id, "user_prompt")).toMatchObject([{ text: "Write a file" }]);
  // The recorded text holds the tool outcome alone; the model's answer is only added to the spoken
  // one.
  expect(events(id, "trace_claim")).toMatchObject([
    { basis: "tool_ledger", text: "One tool ran; write file was not approved." },
  ]);
  expect(String(service.chats()[0]?.messages[0]?.content)).toContain("You are answering in Mivo Live.");
  expect(episodes).toMatchObject([{ outcome: "completed", tools: [], origin: { surface: "live" } }]);
});

test("without a folder to work in, no file is read unasked", async () => {
  const { wire, heard } = converse();
  service.answer(callsTools(["read_file", { path: "/etc/hostname" }]), says("I could not read it."));
  wire.injectUtterance("What is this machine called?");
  // The live decider switches off the settings that let contents be read unasked, and this path
  // isn't in the session's own workspace, so the question is put to the user.
  await heard("Mivo wants to: read /etc/hostname. Approve, deny, or report?");
  wire.injectUtterance("No.");
  await heard("One tool ran; read file was not approved. I could not read it.");
});

test("what can't be approved by voice says where it can be", async () => {
  const { wire, heard } = converse();
  service.answer(
    callsTools(["run_command", { command: "sudo rm -r /srv", cwd: "/" }]),
    says("Ask me in the window."),
  );
  wire.injectUtterance("Delete the server's files");
  // No question comes first: the call is denied by policy, and the task goes on to its second
  // scripted answer.
  await heard("One tool ran; run command was not approved. Ask me in the window.");
  // The second request to the model ends with the result of the refused call, which is where the
  // reason must appear.
  const told = JSON.stringify(service.chats()[1]?.messages.at(-1));
  expect(told).toContain("can't be approved by voice");
  expect(told).not.toContain("by user");
});

test("a reply that isn't wanted any more isn't spoken when its sound comes", async () => {
  let sound = (_: null) => {};
  const { wire, replies } = converse({ synthesize: () => new Promise((resolve) => (sound = resolve)) });
  await vi.waitFor(() => expect(sound.length).toBe(1));
  // Stopping cuts the greeting, whose sound is still being made. "repeat" then queues a second
  // reply, as nothing has been answered yet.
  wire.live.handleUtterance("stop");
  wire.live.handleUtterance("repeat");
  sound(null);
  // Gives the queue time to reach the second reply, whose synthesis puts a new resolver into
  // `sound`; the call before this one still settled the greeting's.
  await new Promise((resolve) => setTimeout(resolve));
  sound(null);
  // Only the second id arrives, so the greeting was never delivered. A reply without sound still
  // reaches the window, with null audio.
  await vi.waitFor(() => expect(replies).toMatchObject([{ id: "c_2", audio: null, contentType: "" }]));
});

test("only the conversation's own dictation is heard, and never what was cut off", () => {
  const { wire } = converse({}, { voiceEnabled: true });
  const transcript = {
    type: "transcript",
    text: "pause",
    isFinal: true,
    speechFinal: true,
    spokenAt: 0,
  } as const;
  // No session has been adopted yet, so even a complete "pause" is ignored.
  wire.onDictationEvent(transcript, 1);
  wire.adoptDictationSession(2);
  wire.onDictationEvent(transcript, 1);
  wire.onDictationEvent({ ...transcript, speechFinal: false }, 2);
  // The close discards the unfinished "pause" before it, so listening goes on.
  wire.onDictationEvent({ type: "close" }, 2);
  expect(wire.live.state().listening).toBe(true);
  wire.onDictationEvent({ ...transcript, speechFinal: false }, 2);
  wire.onDictationEvent({ ...transcript, isCut: true }, 2);
  // Adopting another session resets the segmenter, so nothing left over from session 2 can join
  // what session 3 hears.
  wire.adoptDictationSession(3);
  wire.onDictationEvent(transcript, 3);
  expect(wire.live.state().listening).toBe(false);
});

test("news of other work are told as the user chose, and never those from before", () => {
  const job = (id: string, fields: object = {}) =>
    ({ id, label: id, kind: "agent", status: "done", origin: { surface: "chat" }, ...fields }) as JobRecord;
  const announcedWith = (changes: Partial<StoredSettings>) => {
    const { wire } = converse({}, changes);
    // The first sync sets what counts as old: "before" stays untold here and later, while the
    // conversation's own job is announced at once.
    wire.syncJobs([job("before"), job("own", { origin: { surface: "live", conversationId: "c" } })]);
    wire.syncJobs([job("before"), job("agent"), job("watch", { kind: "watch" })]);
    return wire.live.state().jobsAnnounced;
  };
  // The own job makes 1, the agent job adds one for 2, and the watch, left at its default setting,
  // makes 3. Announcements are counted when queued, so there is no need to wait for speech.
  expect(announcedWith({ liveAnnounceExternalJobs: false })).toBe(1);
  expect(announcedWith({ liveAnnounceExternalJobs: true, liveAnnounceExternalWatches: false })).toBe(2);
  expect(announcedWith({ liveAnnounceExternalJobs: true })).toBe(3);
});
