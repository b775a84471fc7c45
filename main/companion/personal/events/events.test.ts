import { expect, test } from "vitest";
import { type EventSource, normalizeEventEnvelope, type RunCommand } from "./eventEnvelope.ts";
import { createGithubSource } from "./githubSource.ts";
import { createSlackSource, type SlackTransport } from "./slackSource.ts";
import { createSourcePoller } from "./sourcePoller.ts";

/**
 * Fixed, so that a time stamp that falls back to the clock can be compared exactly.
 */
const now = () => Date.parse("2031-05-02T12:00:00Z");

test("an event is clipped, keeps to one line and has an id without blanks", () => {
  const raw = {
    eventId: " run:CI build@1 ",
    source: "github",
    kind: "k",
    ts: -1,
    actor: { display: "Kim\nSays", relationship: "friend" },
    subject: { title: "One\ntwo" },
    text: "x".repeat(25_000),
    structured: { long: "x".repeat(40_000) },
  };
  // The time of -1 isn't above zero and becomes now(), "friend" is no known relationship and
  // becomes "external", and 40,000 characters exceed the 32,768 that `structured` may have, which
  // leaves an empty object.
  const event = normalizeEventEnvelope(raw, now);
  expect(event).toMatchObject({
    eventId: "run:CI_build@1",
    ts: now(),
    actor: { id: "", display: "Kim Says", relationship: "external" },
    subject: { title: "One two", url: "" },
    structured: {},
  });
  expect(event?.text).toHaveLength(20_000);
  // A kind of one blank is empty once trimmed, and an event without a kind is refused as a whole.
  expect(normalizeEventEnvelope({ ...raw, kind: " " }, now)).toBeNull();
});

test("pull requests and failed runs are found; one question that fails takes nothing from the others", async () => {
  const pull = {
    number: 4,
    title: "Fix",
    repository: { nameWithOwner: "o/app" },
    updatedAt: "2031-05-02T10:00:00Z",
    author: { login: "bump[bot]" },
  };
  // The keys are arguments of the command: a search has its filter at index 2, a run list its
  // repository at index 3. The search for review requests matches neither key and gets `{}`, which
  // is no array, so that probe fails.
  const answers: Record<string, unknown> = {
    "--author=@me": [pull, { number: "5" }, { ...pull, repository: {} }],
    "o/app": [{ workflowName: "CI build", databaseId: 9, createdAt: "never" }, {}],
  };
  const run: RunCommand = async (_, args) =>
    JSON.stringify(answers[args[2] ?? ""] ?? answers[args[3] ?? ""] ?? {});
  const events = await createGithubSource({ repos: ["o/app"] }).poll({ run, now });
  // Rows without a usable key are gone: the number "5" is text, one repository has no name, and
  // one run has no workflow name. "never" can't be parsed as a date, hence now().
  expect(events).toMatchObject([
    {
      eventId: `github:pull_request.updated:o/app#4@${Date.parse(pull.updatedAt)}`,
      actor: { id: "bump[bot]", relationship: "bot" },
    },
    {
      eventId: "github:workflow_run.failed:o/app:CI build@9",
      ts: now(),
      subject: { title: 'o/app: "CI build" failed' },
    },
  ]);
  // Without repositories there are just the two searches. Both fail, and the message carries the
  // reason of the first.
  const broken = createGithubSource().poll({ run: async () => "no", now });
  await expect(broken).rejects.toThrow(
    "github: every probe failed: Error: gh search prs (--review-requested=@me) output was not a JSON array",
  );
});

test("Slack tells of direct messages, mentions and answers, but not of the user's own", async () => {
  const ts = (minutesAgo: number) => ((now() - minutesAgo * 60_000) / 1000).toFixed(6);
  // With a lookback of one day, 5 minutes and 300 minutes lie inside it, and 3000 minutes, or 50
  // hours, outside.
  const [parent, recent, old] = [ts(300), ts(5), ts(3000)];
  // Looked up by method, then by method with channel or query. D2 has no entry and is refused,
  // which must cost nothing but its own messages.
  const replies: Record<string, object> = {
    "conversations.list": { channels: [{ id: "D1" }, { id: "D2" }, {}] },
    "conversations.history:D1": {
      messages: [
        { ts: recent, user: "U2", text: "Lunch?\nAt noon" },
        { ts: recent, user: "me" },
        { ts: recent, bot_id: "B1" },
      ],
    },
    "search.messages:@kim": {
      messages: {
        matches: [
          { ts: recent, user: "U3", channel: { id: "C1", name: "shop" }, text: "" },
          { ts: old, user: "U3", channel: { id: "C1" } },
        ],
      },
    },
    "search.messages:from:@kim": {
      messages: { matches: [{ channel: { id: "C1" }, thread_ts: parent }, { channel: { id: "C1" } }] },
    },
    "conversations.replies:C1": {
      messages: [
        { ts: parent, user: "U2" },
        { ts: recent, user: "U2", thread_ts: parent, text: "Done" },
        { ts: old, user: "U2", thread_ts: parent },
      ],
    },
  };
  const transport: SlackTransport = async (method, { channel, query }) => {
    const reply = replies[method] ?? replies[`${method}:${channel ?? query}`];
    return reply ? { ok: true, ...reply } : { ok: false, error: "channel_not_found" };
  };
  const source = createSlackSource({ transport, userId: "me", handle: "kim" });
  // Ordered as the source lists its probes. Missing are the user's own message, the mention and
  // the answer that are too old, and the thread's first message, which is no answer to itself.
  expect(await source.poll({ run: async () => "", now })).toMatchObject([
    { kind: "message.dm", subject: { title: "Lunch?" }, actor: { id: "U2", relationship: "teammate" } },
    {
      kind: "message.dm",
      subject: { title: "D1: message from B1" },
      actor: { id: "B1", relationship: "bot" },
    },
    { kind: "message.mention", subject: { title: "#shop: message from U3" } },
    { kind: "message.thread_reply", text: "Done", threadId: `C1:${parent}` },
  ]);
  const refused = createSlackSource({
    transport: async () => ({ error: "invalid_auth" }),
    userId: "me",
    handle: "kim",
  });
  await expect(refused.poll({ run: async () => "", now })).rejects.toThrow(
    "slack conversations.list: invalid_auth",
  );
});

test("a source that fails is left alone for longer each time, until it answers", async () => {
  let time = 0;
  let fails = true;
  const adapter = (name: string): EventSource => ({
    name,
    triagePrior: "digest",
    async poll() {
      if (fails) throw new Error("down");
      return [{ eventId: "1", source: name, kind: "k" }, {}];
    },
  });
  // "off" has an adapter but isn't enabled, "unknown" is enabled but has no adapter: neither may
  // leave a note.
  const poller = createSourcePoller({
    adapters: [adapter("a"), adapter("off")],
    enabledSources: ["a", "unknown"],
    run: async () => "",
    now: () => time,
  });
  const notesAt = async (minute: number) => {
    time = minute * 60_000;
    return (await poller.poll()).notes;
  };
  // The first failure at minute 0 blocks until 1, the second at 1 blocks for two minutes until 3.
  // The success at 3 clears the count, so the failure at 4 blocks until 5 only; a third in a row
  // would have blocked for four minutes.
  expect(await notesAt(0)).toEqual(["a: poll failed: down"]);
  expect(await notesAt(0.9)).toEqual(["a: backing off after 1 failure(s)"]);
  expect(await notesAt(1)).toEqual(["a: poll failed: down"]);
  expect(await notesAt(2.9)).toEqual(["a: backing off after 2 failure(s)"]);
  fails = false;
  expect(await notesAt(3)).toEqual(["a: dropped an envelope with no eventId/source/kind"]);
  fails = true;
  await notesAt(4);
  expect(await notesAt(5)).toEqual(["a: poll failed: down"]);
});
