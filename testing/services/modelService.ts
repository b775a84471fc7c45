/**
 * A stand-in of the hosted model service: it speaks the same wire and answers what a test tells it to. As the real ones, it
 * refuses what its window can't hold and cuts off what is longer than the answer that was asked for.
 */
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import type { ChatMessage, FunctionSpec, ModelToolCall } from "../../common/sessions/chatMessage.ts";

export interface ChatRequest {
  model: string;
  messages: ChatMessage[];
  tools?: FunctionSpec[];
  max_tokens: number;
  /**
   * Further fields of the body are kept as they came, so a test can check them.
   */
  [field: string]: unknown;
}

export interface ReceivedRequest {
  path: string;
  headers: IncomingMessage["headers"];
  /** The body of a chat request. */
  body: ChatRequest;
}

export interface ModelAnswer {
  message?: Partial<ChatMessage>;
  finishReason?: string;
  usage?: Record<string, number>;
  /** Any other status than 200 is answered with `text`. */
  status?: number;
  /**
   * Sent as it is; with status 200 it goes unused.
   */
  text?: string;
  headers?: Record<string, string>;
  delayMs?: number;
}

/**
 * Gets the parsed body of the request and may take its time; the response waits for it.
 */
export type ModelScript = (request: ChatRequest) => ModelAnswer | Promise<ModelAnswer>;

export interface ModelServiceOptions {
  /** Answers requests for which no queued answer is left. */
  script?: ModelScript;
  models?: { id: string; max_model_len?: number }[];
  /** How it counts; real tokenizers are at 3 to 4 for code. */
  bytesPerToken?: number;
}

export interface ModelService {
  /** For MORVANE_BASE_URL. */
  baseUrl: string;
  /** Every request, oldest first. */
  requests: ReceivedRequest[];
  chats(): ChatRequest[];
  /** Answers for the coming chat requests, one each. */
  answer(...answers: (ModelAnswer | ModelScript)[]): void;
  close(): Promise<void>;
}

/**
 * Counts for the whole module rather than for one service, so no two calls made here share an id.
 */
let calls = 0;

/** An answer in words. */
export function says(text: string, answer: ModelAnswer = {}): ModelAnswer {
  // The fields of `answer` replace whole fields: a `message` given there drops `text`.
  return { message: { content: text }, finishReason: "stop", ...answer };
}

/** An answer that calls tools, each with its name and arguments. */
export function callsTools(...tools: [name: string, args: unknown][]): ModelAnswer {
  // Arguments given as a string go out untouched, so a test can also send broken JSON; anything
  // else is serialized.
  const toolCalls = tools.map(
    ([name, args]): ModelToolCall => ({
      id: `call_${++calls}`,
      type: "function",
      function: { name, arguments: typeof args === "string" ? args : JSON.stringify(args) },
    }),
  );
  return { message: { content: null, tool_calls: toolCalls }, finishReason: "tool_calls" };
}

export async function startModelService({
  script = () => says("Done."),
  models = [{ id: "morvane-1", max_model_len: 131_072 }],
  bytesPerToken = 3.5,
}: ModelServiceOptions = {}): Promise<ModelService> {
  const requests: ReceivedRequest[] = [];
  // Taken from the front, one for each chat request that fits the window.
  const queue: (ModelAnswer | ModelScript)[] = [];

  async function respond(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const chunks: Buffer[] = [];
    for await (const chunk of request) chunks.push(chunk as Buffer);
    const text = Buffer.concat(chunks).toString();
    // A request without a body, such as the GET for the models, is recorded with an empty object.
    const body = (text ? JSON.parse(text) : {}) as ChatRequest;
    const path = request.url ?? "";
    // Recorded before the path is looked at, so requests that end in an error are listed too.
    requests.push({ path, headers: request.headers, body });
    // Strings go out unchanged and other values as JSON. Headers of the answer come last and can
    // replace the content type.
    const send = (status: number, value: unknown, headers: Record<string, string> = {}) => {
      response.writeHead(status, { "Content-Type": "application/json", ...headers });
      response.end(typeof value === "string" ? value : JSON.stringify(value));
    };
    if (path.endsWith("/v1/models")) return send(200, { data: models });
    if (path === "/echo") return send(200, {});
    if (!path.endsWith("/v1/chat/completions")) return send(404, "not found");

    const inputTokens = countTokens(body, bytesPerToken);
    // An unknown model gets the window of the first one. Without any model, or without a length
    // for it, nothing is too long.
    const window = (models.find(({ id }) => id === body.model) ?? models[0])?.max_model_len ?? Infinity;
    // Input and requested output share the window. With 131,072 tokens, 130,000 of input and 2,000
    // of output make 132,000 and are refused. This happens before the queue is touched, so the
    // queued answer stays for the next request.
    if (inputTokens + body.max_tokens > window) {
      const message = `This model's maximum context length is ${window} tokens, but ${inputTokens} tokens of input and ${body.max_tokens} of output were asked for.`;
      return send(400, { error: { message } });
    }

    // Taken before anything is awaited, so that two requests at once can't get the same queued
    // answer.
    const next = queue.shift() ?? script;
    const answer = typeof next === "function" ? await next(body) : next;
    if (answer.delayMs) await new Promise((resolve) => setTimeout(resolve, answer.delayMs));
    if (answer.status && answer.status !== 200) return send(answer.status, answer.text ?? "", answer.headers);
    // Fields that the answer leaves out get defaults; its own role or content replaces them.
    const whole = { role: "assistant" as const, content: null, ...answer.message };
    // The limit in tokens becomes one in characters: 100 tokens at 3.5 are 350.
    const message = cutOff(whole, Math.floor(body.max_tokens * bytesPerToken));
    // `cutOff` hands back the very same object when everything fitted, so comparing identities
    // tells whether something was cut. A cut overrides the reason that the test gave.
    const finishReason = message === whole ? (answer.finishReason ?? "stop") : "length";
    const usage = answer.usage ?? { prompt_tokens: inputTokens, completion_tokens: 20 };
    send(200, { choices: [{ message, finish_reason: finishReason }], usage }, answer.headers);
  }

  const server = createServer((request, response) => {
    // A body that isn't JSON or a script that throws breaks the connection; without this the
    // client would wait for a response that never comes.
    respond(request, response).catch((error) => response.destroy(error));
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  return {
    baseUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    requests,
    // Computed anew at each call, and includes requests that were refused for their length.
    chats: () => requests.filter(({ path }) => path.endsWith("/chat/completions")).map(({ body }) => body),
    answer: (...answers) => void queue.push(...answers),
    close() {
      // Idle or still delayed connections would otherwise keep `close` from finishing.
      server.closeAllConnections();
      return new Promise((resolve) => server.close(() => resolve()));
    },
  };
}

/**
 * A flat price, whatever the size of the picture.
 */
const tokensPerPicture = 300;

/**
 * Counts the tools, the texts and the names and arguments of calls, but no roles or other fields.
 * Without tools the text "[]" still counts: with "hello" that is 7 bytes, at 3.5 for a token 2
 * tokens, and with one picture 302.
 */
function countTokens({ messages, tools = [] }: ChatRequest, bytesPerToken: number): number {
  const texts = [JSON.stringify(tools)];
  let pictures = 0;
  for (const { content, tool_calls = [] } of messages) {
    // Content is a string, a list of parts or null; all three are brought into one list.
    for (const part of Array.isArray(content) ? content : [content ?? ""]) {
      if (typeof part === "string") texts.push(part);
      else if (part.type === "text") texts.push(part.text);
      else pictures++;
    }
    for (const call of tool_calls) texts.push(call.function.name, call.function.arguments);
  }
  // Bytes are counted rather than characters, so "é" weighs two. Rounding happens once, over all
  // texts together.
  return Math.ceil(Buffer.byteLength(texts.join("")) / bytesPerToken) + pictures * tokensPerPicture;
}

/** The beginning of an answer: its words, then its calls. */
function cutOff(message: ChatMessage, maxCharacters: number): ChatMessage {
  let left = maxCharacters;
  let isCut = false;
  // Takes from a budget that words and calls share, so the order of the calls to it matters. With
  // 5 left, "Hello" fits whole and leaves 0; the next text that isn't empty comes back empty and
  // marks the cut.
  const take = (text: string) => {
    const taken = text.slice(0, left);
    left -= taken.length;
    isCut ||= taken !== text;
    return taken;
  };
  const content = typeof message.content === "string" ? take(message.content) : message.content;
  // The call in which the budget runs out stays, with the beginning of its arguments, which is
  // usually broken JSON. Those after it are left out, and so are all of them when the words were
  // already cut. Names cost nothing.
  const calls = message.tool_calls?.flatMap((call) =>
    isCut ? [] : [{ ...call, function: { ...call.function, arguments: take(call.function.arguments) } }],
  );
  return isCut ? { ...message, content, ...(calls && { tool_calls: calls }) } : message;
}
