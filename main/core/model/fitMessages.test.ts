import { expect, test } from "vitest";
import {
  type ChatMessage,
  type FunctionSpec,
  imagePart,
  textPart,
} from "../../../common/sessions/chatMessage.ts";
import { fitMessages } from "./fitMessages.ts";
import { estimateRequest } from "./requestSize.ts";

const image = imagePart("data:image/png;base64,AA==");
const long = (length: number) => `first ${"é\n".repeat(length / 2)} last`;
const calls = (args: object): ChatMessage => ({
  role: "assistant",
  content: null,
  tool_calls: [{ id: "1", type: "function", function: { name: "write", arguments: JSON.stringify(args) } }],
});
const tools: FunctionSpec[] = [
  { type: "function", function: { name: "write", description: "x".repeat(8000), parameters: {} } },
];

test("a request that fits keeps its messages, each with its texts in one", () => {
  const messages: ChatMessage[] = [
    { role: "user", content: [textPart("a"), image] },
    calls({ text: long(1000) }),
    { role: "user", content: [image, textPart("a"), image, textPart("b")] },
  ];
  const fitted = fitMessages(messages, 1000, 10_000);
  expect([fitted[0] === messages[0], fitted[1] === messages[1]]).toEqual([true, true]);
  expect(fitted[2]?.content).toEqual([image, textPart("a\nb"), image]);
});

test("what is too long loses its middle, also in a call, and the system's text is spared", () => {
  const system: ChatMessage = { role: "system", content: long(6000) };
  const messages: ChatMessage[] = [
    system,
    { role: "user", content: [image, textPart(long(90_000))] },
    calls({ path: "/a", text: long(50_000) }),
    { role: "tool", tool_call_id: "1", content: "Written." },
  ];
  const fitted = fitMessages(messages, 1000, 10_000, tools);
  expect(estimateRequest(fitted, tools)).toBeLessThanOrEqual(9000);
  expect(estimateRequest(fitted, tools)).toBeGreaterThan(8500);
  expect([fitted[0], fitted[3]]).toEqual([system, messages[3]]);
  const whole = /^first .*\n…\[clipped to model input budget\]\n.* last$/s;
  expect(fitted[1]?.content).toEqual([image, textPart(expect.stringMatching(whole))]);
  const args = fitted[2]?.tool_calls?.[0]?.function.arguments ?? "";
  expect(JSON.parse(args)).toEqual({ path: "/a", text: expect.stringMatching(whole) });
});

test("the new message is only shortened when it is too long itself", () => {
  const messages = [9000, 12_000, 9000].map(
    (length): ChatMessage => ({ role: "user", content: `${length} ${long(length)}` }),
  );
  const fitted = fitMessages(messages, 1000, 10_000);
  expect(fitted.map((message, index) => message === messages[index])).toEqual([false, false, true]);
  expect(estimateRequest(fitted)).toBeLessThanOrEqual(9000);
  // What the program says after it in the user's name takes nothing from it.
  const reminded: ChatMessage[] = [...messages, { role: "user", content: long(2000) }];
  expect(fitMessages(reminded, 1000, 10_000, [], messages[2])[2]).toBe(messages[2]);
});

test("a question is still read beside a system text that is larger than the window", () => {
  const messages: ChatMessage[] = [
    { role: "system", content: long(60_000) },
    { role: "user", content: "And now?" },
  ];
  const fitted = fitMessages(messages, 1000, 10_000);
  expect(fitted[1]).toBe(messages[1]);
  expect(estimateRequest(fitted)).toBeLessThanOrEqual(9000);
});
