import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { imagePart, textPart } from "../../../common/sessions/chatMessage.ts";
import {
  type ChatRequest,
  type ModelService,
  says,
  startModelService,
} from "../../../testing/services/modelService.ts";
import { contextWindow } from "./contextWindow.ts";
import { ModelClient, type ModelClientOptions } from "./modelClient.ts";
import type { RetryNotice } from "./retries.ts";

let service: ModelService;
beforeEach(async () => {
  service = await startModelService({
    models: [{ id: "morvane-1", max_model_len: 64_000 }, { id: "other" }],
  });
});
afterEach(() => service.close());

const question = [{ role: "user" as const, content: "Hi" }];
const clientOf = (options: ModelClientOptions = {}) =>
  new ModelClient({
    baseUrl: `${service.baseUrl}/v1/`,
    apiKey: "key",
    env: {},
    sleepFn: async () => {},
    ...options,
  });

test("a chat carries the request's own fields, the headers and what it reports back", async () => {
  service.answer(
    says("Hello", {
      usage: { input_tokens: 100, output_tokens: 20 },
      headers: { "server-timing": "cache;dur=2, processing;dur=0" },
    }),
  );
  const told: unknown[] = [];
  const reply = await clientOf({ reasoning: false }).chat(question, [], {
    toolChoice: "auto",
    privacy: "no-content",
    request: { top_p: 0.5, chat_template_kwargs: { extra: 1 }, max_tokens: 10 },
    onUsage: (usage) => told.push(usage),
    onFinish: (reason) => told.push(reason),
    onTiming: (timing) => told.push(Object.keys(timing)),
  });
  expect(reply).toMatchObject({ role: "assistant", content: "Hello" });
  expect(told).toEqual([
    ["networkMs", "modelProcessingMs", "downloadMs"],
    { promptTokens: 100, completionTokens: 20, totalTokens: 120, reported: true, model: "morvane-1" },
    "stop",
  ]);
  const { path, headers, body } = service.requests[0]!;
  expect(path).toBe("/v1/chat/completions");
  expect(headers).toMatchObject({
    authorization: "Bearer key",
    "x-morvane-no-train": "1",
    "x-morvane-privacy": "no-content",
  });
  expect(body).toEqual({
    model: "morvane-1",
    max_tokens: 10,
    temperature: 0,
    top_p: 0.5,
    messages: question,
    chat_template_kwargs: { extra: 1, enable_thinking: false },
  });
});

test("a text that was cut inside a character is sent as valid text", async () => {
  const content = "\ud83d\ud83d\ude00\\ud83d \\\ude00";
  await clientOf().chat([{ role: "user", content }]);
  expect(service.requests[0]?.body.messages).toEqual([
    { role: "user", content: "\ufffd\ud83d\ude00\\ud83d \\\ufffd" },
  ]);
});

test("a route names another address, model and variant, and learns its own window", async () => {
  const routes = [{ id: "mine", baseUrl: `${service.baseUrl}/lab`, variant: "v2", wireModel: "lab" }];
  const client = clientOf({ routes, allowModelTraining: true });
  await client.chat(question, [], { model: "mine" });
  const chat = service.requests.find(({ path }) => path === "/lab/v1/chat/completions");
  expect(chat?.body.model).toBe("lab");
  expect(chat?.headers["x-morvane-variant"]).toBe("v2");
  expect(chat?.headers["x-morvane-no-train"]).toBeUndefined();
  expect(service.requests.some(({ path }) => path === "/lab/v1/models")).toBe(true);
});

test("throttled attempts are repeated, each told with the number of the coming one", async () => {
  service.answer({ status: 429, headers: { "retry-after": "3" } }, { status: 503 }, says("At last"));
  const notices: RetryNotice[] = [];
  const slept: number[] = [];
  const client = clientOf({ random: () => 0, sleepFn: async (ms) => void slept.push(ms) });
  const reply = await client.chat(question, [], { onRetry: (notice) => notices.push(notice) });
  expect(reply.content).toBe("At last");
  expect(slept).toEqual([3000, 400]);
  expect(notices).toEqual([
    { attempt: 2, attempts: 6, delayMs: 3000, status: 429, source: "retry-after" },
    { attempt: 3, attempts: 6, delayMs: 400, status: 503, source: "backoff" },
  ]);
});

test.each([
  [
    "a refusal isn't repeated",
    [{ status: 401, text: `no ${"x".repeat(400)}` }],
    `morvane: 401 no ${"x".repeat(297)}`,
  ],
  [
    "the schedule ends",
    Array(6).fill({ status: 500 }),
    "morvane: gave up after 6 attempts (last status 500)",
  ],
])("%s", async (_, answers, message) => {
  service.answer(...answers);
  await expect(clientOf().chat(question)).rejects.toThrow(message);
  expect(service.chats()).toHaveLength(answers.length);
});

test.each([
  { text: "code", bytesPerToken: 3, share: 3 / 4, requests: [2, 1] },
  { text: "digits", bytesPerToken: 2.5, share: 1 / 2, requests: [3, 1] },
  { text: "base64", bytesPerToken: 1.5, share: 1 / 2, requests: [4, 2] },
])("a model that refuses a window full of $text is asked for less from then on", async (row) => {
  await service.close();
  service = await startModelService({ bytesPerToken: row.bytesPerToken });
  const client = clientOf();
  const long = [{ role: "user" as const, content: "word ".repeat(200_000) }];
  const learned = Math.floor(client.windowOf() * row.share);
  for (const requests of row.requests) {
    expect((await client.chat(long)).content).toBe("Done.");
    expect(service.chats()).toHaveLength(requests);
    service.requests.length = 0;
  }
  expect(client.windowOf()).toBe(learned);

  service.answer(...Array(4).fill({ status: 400, text: "no" }));
  await expect(client.chat(long)).rejects.toThrow("morvane: 400");
  expect(client.windowOf()).toBe(learned);
});

test("a model that refuses long answers is asked for short ones from then on", async () => {
  const script = ({ max_tokens }: ChatRequest) =>
    max_tokens > 4096 ? { status: 422, text: "no" } : says("Fine.");
  service.answer(script, script, script, script);
  const client = clientOf();
  for (const max_tokens of [9000, 9000, 3000]) await client.chat(question, [], { request: { max_tokens } });
  expect(service.chats().map(({ max_tokens }) => max_tokens)).toEqual([9000, 2048, 2048, 3000]);
});

test.each(['{"choices":[]}', "<html>Sign in</html>", ""])(
  "a reply without a message is a failure: %j",
  async (body) => {
    const client = clientOf({ fetchFn: async () => new Response(body) });
    await expect(client.chat(question)).rejects.toThrow("morvane: response had no choices[0].message");
  },
);

test("a failure whose text never ends is repeated, and an answer without end is given up", async () => {
  const endless = (status: number) =>
    new Response(new ReadableStream({ pull: (stream) => stream.enqueue(new Uint8Array(1_000_000)) }), {
      status,
    });
  const replies = [endless(503), endless(200)];
  const client = clientOf({ fetchFn: async () => replies.shift() as Response });
  await expect(client.chat(question)).rejects.toThrow("The answer is over 16 MB");
  expect(replies).toEqual([]);
});

test("a refusal whose text never ends is told with what came of it", async () => {
  const text = new TextEncoder().encode("no pictures");
  const body = new ReadableStream({ start: (stream) => stream.enqueue(text) });
  const client = clientOf({ fetchFn: async () => new Response(body, { status: 400 }) });
  await expect(client.chat(question)).rejects.toThrow("morvane: 400 no pictures");
});

test("a connection that is lost while the answer comes counts as one", async () => {
  const torn = new ReadableStream({ pull: (stream) => stream.error(new TypeError("terminated")) });
  await expect(clientOf({ fetchFn: async () => new Response(torn) }).chat(question)).rejects.toThrow(
    /^network: /,
  );
});

test("stopping ends the request under way and the wait between attempts", async () => {
  service.answer({ delayMs: 5000 }, { status: 503 });
  const first = new AbortController();
  const underWay = clientOf().chat(question, [], { signal: first.signal });
  await vi.waitFor(() => expect(service.chats()).toHaveLength(1));
  first.abort();
  await expect(underWay).rejects.toMatchObject({ name: "AbortError" });

  const second = new AbortController();
  const waiting = clientOf({ sleepFn: undefined }).chat(question, [], {
    signal: second.signal,
    onRetry: () => second.abort(),
  });
  await expect(waiting).rejects.toMatchObject({ name: "AbortError" });
});

test("a key that can't be sent isn't quoted", async () => {
  const client = clientOf({ apiKey: "secret\nkey" });
  await expect(client.chat(question)).rejects.toThrow(/^(?!.*secret).*Authorization/);
  await expect(clientOf({ apiKey: "" }).chat(question)).rejects.toThrow("not configured");
  for (const baseUrl of [service.baseUrl.replace("//", "//user:secret@"), "https://user:secret@bad host"]) {
    await expect(clientOf({ baseUrl }).chat(question)).rejects.toThrow(/^(?!.*secret).*address/);
  }
});

test("capabilities and served models are asked once at a time and remembered", async () => {
  const client = clientOf();
  const [first, second] = await Promise.all([client.refreshCapabilities(), client.refreshCapabilities()]);
  expect(first).toBe(second);
  await client.refreshCapabilities();
  expect(contextWindow()).toBe(64_000);
  expect(await client.refreshServedModels()).toEqual(["morvane-1", "other"]);
  await Promise.all([client.warm(), client.warm()]);
  expect(service.requests.map(({ path }) => path)).toEqual(["/v1/models", "/v1/models", "/echo"]);
});

test("the debug log holds the exchange without the images' data", async () => {
  const traceDir = mkdtempSync(join(tmpdir(), "trace-"));
  const image = `data:image/png;base64,${"A".repeat(9978)}`;
  await clientOf({ traceDir }).chat([{ role: "user", content: [textPart("see"), imagePart(image)] }]);
  const line = readFileSync(join(traceDir, "mivo.jsonl"), "utf8");
  expect(line).toContain("data:image/png;base64,<9978 base64 chars elided>");
  expect(service.chats()[0]?.messages[0]?.content).toEqual([textPart("see"), imagePart(image)]);
  rmSync(traceDir, { recursive: true });
});
