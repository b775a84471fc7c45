/*
 * Feeds malformed, oversized and unclear input to the frame checks, the device, brief and sound
 * helpers and the log limiter, and pins down which field is blamed, what is repaired and what is
 * cut. Small builders give a valid session start, over which most refused cases spread one wrong
 * part. The limiter gets its clock and its log from the test, so nothing waits for real time.
 */
import { expect, test } from "vitest";
import { normalizeDevice } from "./devices.ts";
import { clipRemoteText, isThreadId, parseFrame } from "./frames.ts";
import { base64Chunks, parseLiveSessionStart } from "./liveFrames.ts";
import { normalizeBrief } from "./personalBrief.ts";
import { rejectedFrameLogger } from "./rejectedFrameLogger.ts";
import { validateControllerFrame } from "./replyFrames.ts";
import { validateExecutorFrame } from "./requestFrames.ts";

// The third text is wrong in type and in version; it expects the message about the type because
// parseFrame looks at that first.
test.each([
  ["{", "protocol: frame is not valid JSON"],
  ["[]", "protocol: frame is not an object"],
  ['{"t":"x","v":1}', 'protocol: unknown frame type "x"'],
  ['{"t":"hello","v":1}', "protocol: unsupported version 1 (want 2)"],
])("%s is no frame", (text, message) => {
  expect(() => parseFrame(text)).toThrow(message);
});

/**
 * Passes validateExecutorFrame as it stands. The spread is shallow, so a case that changes the
 * request has to give the model and the messages again.
 */
const start = (fields: object = {}) => ({
  t: "session.start",
  sid: "s",
  request: { model: "m", messages: [{ role: "user", content: "Hi" }] },
  ...fields,
});
const asking = (message: object) => ({ request: { model: "m", messages: [message] } });
const image = { type: "image_url", image_url: { url: "data:" } };
const text = { type: "text", text: "Hi" };

// The last column is the first check that fails. A blank model is blamed on the request as a
// whole, a bad last message on request.messages, because two separate steps read them. The ids of
// the last case are valid, so that the check gets as far as the answers.
test.each([
  ["a session with a path for an id", start({ sid: "../x" }), "sid"],
  ["no model", start({ request: { model: " ", messages: [{ role: "user", content: "Hi" }] } }), "request"],
  ["an answer as the question", start(asking({ role: "assistant", content: "Hi" })), "request.messages"],
  ["a blank question", start(asking({ role: "user", content: " " })), "request.messages"],
  ["too many parts", start(asking({ role: "user", content: [text, image, image] })), "request.messages"],
  ["a thread with a way up", start({ extensions: { mivo: { thread: "a..b" } } }), "extensions"],
  ["another version", start({ v: 3 }), "v"],
  ["an answer without answers", { t: "jobs.answer", jobId: "j", requestId: "r", answers: {} }, "answers"],
])("a request with %s is refused", (_, frame, field) => {
  expect(validateExecutorFrame(frame)).toMatchObject({ ok: false, field });
});

// What lies nested under extensions.mivo comes out at the top of the frame, beside the prompt and
// the image taken from the last message.
test("a request is read with what it asks, its image and what comes along", () => {
  const given = start({
    from: "phone",
    ...asking({ role: "user", content: [text, image] }),
    extensions: { mivo: { context: { frontApp: "Mail" }, live: { conversationId: "c" }, thread: "t-1" } },
  });
  expect(validateExecutorFrame(given)).toMatchObject({
    ok: true,
    frame: {
      from: "phone",
      prompt: "Hi",
      screenshotDataUrl: "data:",
      context: { frontApp: "Mail" },
      live: { conversationId: "c" },
      thread: "t-1",
    },
  });
});

// Both values could be taken for consent, yet "approve" is not among the known verdicts and "yes"
// is a string, not true.
test("an unclear word on a call is a no", () => {
  const frame = { t: "session.approve", sid: "s", callId: "c", verdict: "approve", always: "yes" };
  expect(validateExecutorFrame(frame)).toMatchObject({
    frame: { verdict: "deny", always: false },
    clamped: ["verdict", "always"],
  });
});

// One character over the limit gives a note of 1 elided. The extra field vanishes without being
// listed, since only kept fields are compared with the given ones.
test("an answer is cut and cleaned before anybody reads it", () => {
  const result = { text: "a".repeat(100_001), stopped: "yes", extra: 1 };
  expect(validateControllerFrame({ t: "session.done", sid: "s", result, thread: ".x" })).toEqual({
    ok: true,
    frame: {
      t: "session.done",
      sid: "s",
      from: undefined,
      thread: undefined,
      result: { text: clipRemoteText(result.text), stopped: false },
    },
    clamped: ["result.text", "result.stopped", "thread"],
  });
  expect(clipRemoteText(result.text)).toMatch(
    /a\n\[1 chars elided: the device sent more than 100000 characters\]$/,
  );
});

test("devices, threads and sound keep to their forms", () => {
  // Trimming comes before the replacement, and U+200B is no white space to trim, so only the outer
  // spaces go and the hidden character turns into U+FFFD. The name falls back to the cleaned id.
  expect(normalizeDevice({ id: " phone\u200b ", role: "admin" })).toEqual({
    id: "phone\ufffd",
    name: "phone\ufffd",
    platform: "",
    app: "",
    role: "controller",
  });
  expect(["a.b-c_1", ".a", "a..b", ""].map(isThreadId)).toEqual([true, false, false, false]);
  // The first piece holds 32768 / 4 * 3 = 24576 bytes; the 5424 left over make 7232 characters.
  expect(base64Chunks(new Uint8Array(30_000)).map(({ length }) => length)).toEqual([32_768, 7232]);
  const live = { conversationId: "c" };
  expect(parseLiveSessionStart({ live, audio: { sampleRate: 48_000 } })?.sampleRate).toBe(48_000);
  expect(parseLiveSessionStart({ live, audio: { sampleRate: 48_001 } })).toBeNull();
});

test("a brief keeps what can be shown", () => {
  const salient = [{ id: "0" }, ...Array(80).fill({ id: "a", title: " Fix " })];
  const brief = normalizeBrief({ salient, headline: 5 });
  expect(brief?.salient).toHaveLength(50);
  expect(brief?.salient[0]).toEqual({ id: "a", title: "Fix", reason: "" });
  expect(brief).toMatchObject({ headline: "", parked: [] });
});

test("a stranger's frames don't fill the log, and their number is told later", () => {
  const lines: string[] = [];
  let now = 100_000;
  const note = rejectedFrameLogger(
    (text) => lines.push(text),
    () => now,
  );
  // Five of the twelve are written and seven only counted; the next window's first line, the sixth
  // in all, carries that seven.
  for (let count = 0; count < 12; count++) note({ t: "ping" });
  now += 60_000;
  note({ t: "pong" });
  expect(lines).toHaveLength(6);
  expect(lines.at(-1)).toContain('{"t":"pong","suppressed":7}');
});
