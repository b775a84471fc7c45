/*
 * Plays the browser's end of the debugging pipe with two in-memory streams: `asked` gathers what
 * the connection writes, and `say` feeds it messages. A page session is attached, questioned and
 * detached, then the whole pipe closes.
 */
import { PassThrough } from "node:stream";
import { expect, test } from "vitest";
import { connectDevtools } from "./devtools.ts";

test("answers reach their question however the pipe cuts them, and none is waited for after the end", async () => {
  const [output, input] = [new PassThrough(), new PassThrough()];
  let asked = "";
  output.on("data", (bytes) => {
    asked += bytes;
  });
  const browser = connectDevtools(output, input);
  const say = (...messages: object[]) => {
    const bytes = Buffer.from(messages.map((message) => `${JSON.stringify(message)}\0`).join(""));
    // Seven bytes at a time also cut through characters, here the three bytes of „, so decoding
    // piece by piece would garble the title.
    for (let at = 0; at < bytes.length; at += 7) input.write(bytes.subarray(at, at + 7));
  };
  const attached = new Promise((resolve) => browser.on("Target.attachedToTarget", resolve));
  say({ method: "Target.attachedToTarget", params: { sessionId: "a" } });
  await attached;
  const page = browser.session("a")!;
  const [title, refused, unanswered] = [1, 2, 3].map(() => page.send("Runtime.evaluate", { expression: "" }));
  // The answers come in reverse, 2 before 1, and question 3 gets none before its page goes.
  say(
    { sessionId: "a", id: 2, error: { message: "No such thing." } },
    { sessionId: "a", id: 1, result: "„Käse“ 🧀" },
    { method: "Target.detachedFromTarget", params: { sessionId: "a" } },
  );
  await expect(refused).rejects.toThrow("No such thing.");
  expect(await title).toBe("„Käse“ 🧀");
  await expect(unanswered).rejects.toThrow("ended");
  await page.ended;
  await expect(page.send("Page.enable")).rejects.toThrow("ended");

  const closing = browser.send("Browser.close");
  input.destroy();
  await expect(closing).rejects.toThrow("ended");
  expect(asked).toContain(`{"id":3,"method":"Runtime.evaluate"`);
});
