/*
 * Runs the Copilot tool against a fake Direct Line service that answers from a script. The fake
 * notes each request and remembers whether the question was posted, which tells the look
 * beforehand from the polls that follow. The tests then read the tool's result together with the
 * noted requests, to see which message was taken and how often the service was asked.
 */
import { expect, test } from "vitest";
import type { UnknownRecord } from "../../../common/records.ts";
import { copilotConnectorTool } from "./copilot.ts";

const secret = "channel-secret";
/**
 * The sender is the default user id of copilotEnvConfig and the id is the one the fake gives to
 * the post, so the code can recognise this message as the question.
 */
const question = { id: "q", type: "message", from: { id: "mivo-user" }, text: "Who is on call?" };
const said = (id: string, text: string) => ({ id, type: "message", from: { id: "agent" }, text });

/** A conversation whose polls answer with these activities in turn; the last one goes on. */
function copilot(polls: UnknownRecord[][], before: UnknownRecord[] = []) {
  const requests: string[] = [];
  let posted = false;
  const tool = copilotConnectorTool({
    env: { COPILOT_DIRECTLINE_SECRET: secret, COPILOT_DIRECTLINE_ENDPOINT: "https://lines.test/v3/" },
    // Rests end at once, so forty polls take no real waiting and the time limit, measured by the
    // real clock, stays far off.
    sleep: async () => {},
    async fetch(url, init = {}) {
      requests.push(`${init.method} ${url}`);
      expect(new Headers(init.headers).get("authorization")).toBe(`Bearer ${secret}`);
      // The space in the id shows that it is encoded in later addresses, as a%20b.
      if (url.endsWith("/conversations")) return Response.json({ conversationId: "a b" });
      if (init.method === "POST") {
        posted = true;
        return Response.json({ id: "q" });
      }
      // A GET before the post is the look at what already stands there. Its watermark is the one
      // the first poll sends.
      if (!posted) return Response.json({ activities: before, watermark: "1" });
      const activities = polls.length > 1 ? polls.shift() : polls[0];
      return Response.json({ activities, watermark: "2" });
    },
  });
  return { ask: (signal?: AbortSignal) => tool.run({ prompt: question.text }, { signal }), requests };
}

// In the first poll the question is absent, so "Anything else?" is held back. In the second, the
// greeting is dropped as seen, the question is found and only what follows it counts.
test("the answer is the first message after the question, without the secret", async () => {
  const greeting = said("0", "Hello!");
  const { ask, requests } = copilot(
    [
      [greeting, said("1", "Anything else?")],
      [greeting, said("1", "Anything else?"), question, said("2", ` Ann, ${secret} `)],
    ],
    [greeting],
  );
  expect(await ask()).toMatchObject({ exitCode: 0, output: "Ann, «redacted»" });
  // The second poll still asks from watermark 1, because the first, undecided one did not move it.
  expect(requests.at(-1)).toBe("GET https://lines.test/v3/conversations/a%20b/activities?watermark=1");
});

test("a service that never shows the question is believed at the third look", async () => {
  const { ask, requests } = copilot([[said("1", "Ann")]]);
  expect(await ask()).toMatchObject({ output: "Ann" });
  // Polls 0 and 1 wait for the question, and poll 2 takes the message. The look beforehand has no
  // watermark in its address and is not counted.
  expect(requests.filter((request) => request.includes("watermark"))).toHaveLength(3);
});

test("without an answer it gives up, and at the user's word at once", async () => {
  expect(await copilot([[question]]).ask()).toMatchObject({
    error: true,
    output: "error: no reply from copilot (timed out polling)",
  });
  const stop = new AbortController();
  // The call is under way when the abort comes. The fake fetch ignores its signal, so the checks
  // between requests have to notice it.
  const asked = copilot([[question]]).ask(stop.signal);
  stop.abort();
  expect(await asked).toMatchObject({ aborted: true, output: "error: aborted" });
});

test("it is hidden until there is a secret", async () => {
  const tool = copilotConnectorTool({ env: {} });
  expect(tool.enabled).toBe(false);
  expect((await tool.run({ prompt: "Hi" }, {})).output).toContain("set COPILOT_DIRECTLINE_SECRET");
});
