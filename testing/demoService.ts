/** The model of the demo: it looks at the working folder with a few harmless tools and tells what it found. */
import type { ChatMessage } from "../common/chatMessage.ts";
import { callsTools, type ModelAnswer, type ModelService, says, startModelService } from "./modelService.ts";

/**
 * Nothing is kept between requests: each answer follows from the messages sent along. A request
 * without tools gets the closing text at once.
 */
export function startDemoService(): Promise<ModelService> {
  return startModelService({ script: ({ messages, tools = [] }) => demoAnswer(messages, tools.length > 0) });
}

/**
 * Each answer waits this long, so the three answers of a full round take at least 1800 ms.
 */
const thinkingMs = 600;

function demoAnswer(messages: readonly ChatMessage[], hasTools: boolean): ModelAnswer {
  const asked = messages.findLastIndex(({ role }) => role === "user");
  // Only results after the last user message count, so each question starts the round anew. None
  // leads to `list_dir`, one leads to the two searches, and their results make three, which leads
  // to the text.
  const results = messages.slice(asked + 1).filter(({ role }) => role === "tool");
  const delayMs = thinkingMs;
  if (hasTools && results.length === 0) return { ...callsTools(["list_dir", { path: "." }]), delayMs };
  if (hasTools && results.length === 1) {
    return {
      ...callsTools(["glob", { pattern: "*.md" }], ["grep", { pattern: "TODO", path: "." }]),
      delayMs,
    };
  }
  return says(answerText, { delayMs });
}

const answerText = `Hello! I am a **stand-in** for the model service, so I always say the same. But the tools above were real: I listed your working folder, looked for Markdown files and searched them for notes.

| Step | Tool | Changes anything? |
|---|---|---|
| look around | \`list_dir\` | no |
| find documents | \`glob\` | no |
| search | \`grep\` | no |

To talk to a real model, set the service's address and your key:

\`\`\`sh
export MORVANE_BASE_URL=https://…
export MORVANE_API_KEY=…
npm start
\`\`\`
`;
