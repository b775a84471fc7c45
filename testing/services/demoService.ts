/** The model of the demo: it looks at the working folder with a few harmless tools and tells what it found. */
import type { ChatMessage } from "../../common/sessions/chatMessage.ts";
import {
  type ChatRequest,
  callsTools,
  type ModelAnswer,
  type ModelService,
  says,
  startModelService,
} from "./modelService.ts";

/** The pause before each answer lets the windows show that the model thinks. */
export function startDemoService({ thinkingMs = 600 } = {}): Promise<ModelService> {
  return startModelService({
    models: [{ id: "demo" }],
    script: (request) => ({ ...demoAnswer(request), delayMs: thinkingMs }),
  });
}

type Call = [name: string, args: { path?: string; pattern?: string }];

/** What each round calls, given the results so far. */
const rounds: ((results: readonly ChatMessage[]) => Call[])[] = [
  () => [["list_dir", { path: "." }]],
  () => [
    ["glob", { pattern: "*.md" }],
    ["grep", { pattern: "TODO", path: "." }],
  ],
  (results) => {
    const path = results.map(({ content }) => /^\S.*\.md$/m.exec(String(content))?.[0]).find(Boolean);
    return path ? [["read_file", { path }]] : [];
  },
];

const purposes = {
  list_dir: "look around",
  glob: "find documents",
  grep: "search for notes",
  read_file: "read a document",
};

const greeting = "Hello! I am a **stand-in** for the model service, so I always say the same.";

function demoAnswer({ messages, tools = [] }: ChatRequest): ModelAnswer {
  // Without a folder there is nothing that the tools could look at.
  if (/no working directory/i.test(String(messages[0]?.content))) {
    return says(
      `${greeting}\n\n**Choose a folder** above the text box and ask again: I look around in it with real tools.`,
    );
  }
  const turn = messages.slice(messages.findLastIndex(({ role }) => role === "user") + 1);
  const called = turn.map(({ tool_calls = [] }) => tool_calls).filter((calls) => calls.length > 0);
  const results = turn.filter(({ role }) => role === "tool");
  const offered = tools.map((tool) => tool.function.name);
  const calls = (rounds[called.length]?.(results) ?? []).filter(([name]) => offered.includes(name));
  if (calls.length > 0) return callsTools(...calls);
  return says(answerText(called.flat().map((call) => call.function.name)));
}

function answerText(used: readonly string[]): string {
  const steps = Object.entries(purposes)
    .filter(([name]) => used.includes(name))
    .map(([name, purpose]) => `| ${purpose} | \`${name}\` | no |`)
    .join("\n");
  const table = `The tools above were real, though:

| Step | Tool | Changes anything? |
|---|---|---|
${steps}

`;
  return `${greeting}

${steps && table}To talk to a real model, set the service's address and your key:

\`\`\`sh
export MORVANE_BASE_URL=https://…
export MORVANE_API_KEY=…
export MORVANE_MODEL=…
npm start
\`\`\`
`;
}
