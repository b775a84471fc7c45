/*
 * Runs whole app turns against a scripted model service to check that chats outgrowing the model's
 * window still get their answers. The script decides each reply from the messages it is sent, so
 * it needs no counter of its own. startChat sets up the service, the folder and the chat for one
 * test, and the hook after each test clears them away again.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, expect, it, vi } from "vitest";
import type { ChatMessage } from "../../../common/sessions/chatMessage.ts";
import type { SessionEvent } from "../../../common/sessions/sessionEvent.ts";
import {
  callsTools,
  type ModelScript,
  type ModelService,
  says,
  startModelService,
} from "../../../testing/services/modelService.ts";
import { testTurns } from "../../../testing/turnServices.ts";
import { ModelClient } from "../../core/model/modelClient.ts";
import type { TurnRequest } from "../state/turnRequest.ts";
import { runAppTurn } from "./appTurn.ts";
import { programPart } from "./turnRequestParts.ts";

/**
 * Set by startChat and cleared away after each test, so a test has to call startChat first, and
 * once only.
 */
let service: ModelService;
let home: string;

/** One chat in a folder of its own, with the program's own tools. */
async function startChat(script?: ModelScript, bytesPerToken?: number) {
  const models = [
    { id: "morvane-1", max_model_len: 131_072 },
    { id: "small", max_model_len: 40_000 },
    { id: "huge", max_model_len: 1_000_000 },
  ];
  service = await startModelService({ script, models, bytesPerToken });
  home = mkdtempSync(join(tmpdir(), "mivo-long-"));
  const { services } = testTurns({ home, baseUrl: service.baseUrl });
  const messages: ChatMessage[] = [];
  const events: SessionEvent[] = [];
  // The same messages array goes into each run, which makes the turns one growing chat. The
  // request is spread last, so a test can replace any part, such as the client.
  const run = (prompt: string, request: Partial<TurnRequest> = {}) =>
    runAppTurn(services, {
      ...programPart(services),
      messages,
      prompt,
      cwdHint: home,
      workspaceDir: home,
      rules: { decide: () => "run" },
      onEvent: (event) => events.push(event),
      ...request,
    });
  return { run, messages, events };
}

afterEach(async () => {
  await service.close();
  rmSync(home, { recursive: true });
});

/**
 * The line has 36 characters, and repeat rounds down: code(40_000) gives 1111 lines, or 39,996
 * bytes.
 */
const code = (bytes: number) => "  const total = add(first, second);\n".repeat(bytes / 36);

/** What the model read last of the user, and what it has done since. */
function lastTurn(messages: readonly ChatMessage[]) {
  // Counts assistant messages after the last user message: 0 when the prompt has just been asked,
  // 1 after the first round of tool calls. The prompt is JSON, so its text ends with a quote.
  const turn = messages.slice(messages.findLastIndex(({ role }) => role === "user"));
  const prompt = JSON.stringify(turn[0]?.content);
  return { prompt, rounds: turn.filter(({ role }) => role === "assistant").length };
}

it("answers in each of 60 turns that read and write long files", async () => {
  // A request without tools is the one for a summary. Otherwise two rounds of tool calls come
  // before the answer, which makes the three requests per turn counted below.
  const chat = await startChat(({ messages, tools }) => {
    if (!tools) return says("They worked on files.");
    const { prompt, rounds } = lastTurn(messages);
    if (rounds === 2) return says(`Answer to ${prompt}`);
    return callsTools(
      ["read_file", { path: "in.js" }],
      ["write_file", { path: "out.js", content: code(40_000) }],
    );
  }, 3.3);
  writeFileSync(join(home, "in.js"), code(70_000));
  for (let turn = 0; turn < 60; turn++) {
    const { text } = await chat.run(`Question ${turn}`);
    // The closing quote keeps "Question 1" from matching an answer to "Question 12".
    expect(text).toMatch(new RegExp(`Answer to .*Question ${turn}"`));
  }
  // Each turn asks three times, and a summary may come first: hardly any was refused.
  const summaries = chat.events.filter(
    (event) => event.type === "context_status" && event.action === "compacted",
  );
  // Sixty turns make 180 requests. Beyond these and the summaries, at most two more may have been
  // sent.
  expect(service.chats().length - 60 * 3 - summaries.length).toBeLessThan(3);
  expect(readFileSync(join(home, "out.js"), "utf8")).toBe(code(40_000));
}, 60_000);

it("writes a file that is too long for one answer in pieces", async () => {
  const piece = code(40_000);
  // Round 0 tries all five pieces in one call. Round 1 writes one piece and rounds 2 to 5 append
  // four, which makes five. The quoted END keeps the shell from expanding the text, and each piece
  // ends with a line break, so END stands on its own line.
  const chat = await startChat(({ messages }) => {
    const { rounds } = lastTurn(messages);
    if (rounds === 0) return callsTools(["write_file", { path: "out.js", content: piece.repeat(5) }]);
    if (rounds === 1) return callsTools(["write_file", { path: "out.js", content: piece }]);
    if (rounds < 6) return callsTools(["run_command", { command: `cat >> out.js <<'END'\n${piece}END` }]);
    return says("Written.");
  });
  expect(await chat.run("Write it.")).toMatchObject({ text: "Written." });
  expect(readFileSync(join(home, "out.js"), "utf8")).toBe(piece.repeat(5));
});

it.each([
  { wireModel: "small", contextWindow: 40_000, bytes: 24_000 },
  // No request may be over 2 MiB, whatever the model could read.
  { wireModel: "huge", contextWindow: 393_216, bytes: 400_000 },
])(
  "goes by the window of the $wireModel model that is asked",
  async ({ wireModel, contextWindow, bytes }) => {
    const chat = await startChat(({ tools }) => says(tools ? "Fine." : "They talked."));
    // The chat asks for "mine", while the service knows the model by its wireModel.
    const routes = [{ id: "mine", baseUrl: service.baseUrl, variant: "", wireModel }];
    const client = new ModelClient({ baseUrl: service.baseUrl, apiKey: "key", routes });
    const mine = { client, modelOverride: "mine" };
    await chat.run("Hi", mine);
    // The window is only known some time after the first request, so the long messages wait for
    // it.
    await vi.waitFor(() => expect(client.windowOf({ model: "mine" })).toBe(contextWindow));
    // Six messages of 400,000 bytes come to about 2.4 million, more than 2 MiB, so the chat as a
    // whole must be shortened.
    for (let turn = 0; turn < 6; turn++) {
      // None of the messages is too long by itself.
      expect(await chat.run(code(bytes), mine)).toMatchObject({ text: "Fine." });
    }
    expect(chat.events).toContainEqual(expect.objectContaining({ type: "context_status", contextWindow }));
  },
);
