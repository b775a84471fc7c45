/*
 * Plays whole turns against the demo's model service through the real `ModelClient`, with a
 * service of its own for each test. No tool is run: the helper answers each call with a fixed text
 * and asks again until a reply calls nothing. The tests then compare the calls of each round and
 * the closing text.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import type { ChatMessage, FunctionSpec } from "../../common/sessions/chatMessage.ts";
import { ModelClient } from "../../main/core/model/modelClient.ts";
import { buildSystemPrompt } from "../../main/turn/prompt/systemPrompt.ts";
import { startDemoService } from "./demoService.ts";
import type { ModelService } from "./modelService.ts";

let service: ModelService;
beforeEach(async () => {
  // The first test asks four times, which at the default pause of 600 ms would take 2.4 seconds.
  service = await startDemoService({ thinkingMs: 0 });
});
afterEach(() => service.close());

/** Runs a turn as the program would; answers the tools called in each round, and the last text. */
async function runDemo(toolNames: readonly string[], listing: string, system = buildSystemPrompt()) {
  const client = new ModelClient({ baseUrl: service.baseUrl, apiKey: "demo", env: {} });
  const tools = toolNames.map(
    (name): FunctionSpec => ({ type: "function", function: { name, description: "", parameters: {} } }),
  );
  const messages: ChatMessage[] = [
    { role: "system", content: system },
    { role: "user", content: "Hi" },
  ];
  const rounds: string[][] = [];
  for (;;) {
    const reply = await client.chat(messages, tools);
    const calls = reply.tool_calls ?? [];
    if (calls.length === 0) return { rounds, text: String(reply.content) };
    rounds.push(calls.map(({ function: { name, arguments: args } }) => `${name} ${args}`));
    // The demo counts the replies with calls since the last user message to find its round.
    // Without this push it would repeat the first one forever.
    messages.push(reply);
    for (const { id } of calls) messages.push({ role: "tool", tool_call_id: id, content: listing });
  }
}

test("the demo reads a document that it found and tells what it did", async () => {
  const { rounds, text } = await runDemo(
    ["list_dir", "glob", "grep", "read_file"],
    "[list .]\nsrc/\nREADME.md\n",
  );
  // The third round takes the first result line that ends in `.md`: `[list .]` and `src/` don't,
  // `README.md` does.
  expect(rounds).toEqual([
    ['list_dir {"path":"."}'],
    ['glob {"pattern":"*.md"}', 'grep {"pattern":"TODO","path":"."}'],
    ['read_file {"path":"README.md"}'],
  ]);
  expect(text).toContain("| read a document | `read_file` | no |");
});

test("without a folder the demo asks for one", async () => {
  // The demo looks for "no working directory" in the system prompt, so a new wording there must be
  // matched in the demo.
  const system = buildSystemPrompt({}, { hasWorkingDirectory: false });
  const { rounds, text } = await runDemo(["list_dir"], "", system);
  expect(rounds).toEqual([]);
  expect(text).toContain("Choose a folder");
});

test("the demo calls only what it was offered", async () => {
  // No round names this tool, so the first is filtered down to nothing and the table of steps is
  // left out.
  const { rounds, text } = await runDemo(["other"], "");
  expect(rounds).toEqual([]);
  expect(text).not.toContain("Step");
});
