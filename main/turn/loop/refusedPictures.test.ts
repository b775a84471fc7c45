/*
 * Runs turns with pictures against a scripted model service and checks what is sent again after a
 * refusal, what the user is told and what stays in the conversation. Messages carry over from one
 * run to the next within a test, so later requests contain the earlier pictures too, unless they
 * had to go.
 */
import { afterEach, beforeEach, expect, it } from "vitest";
import { says } from "../../../testing/services/modelService.ts";
import { startTurnRuns, type TurnRuns } from "../../../testing/turnRuns.ts";

let turns: TurnRuns;
beforeEach(async () => {
  turns = await startTurnRuns();
});
afterEach(() => turns.service.close());

it.each([413, 422])("sends the text alone when the service refuses its pictures with %i", async (status) => {
  const imageDataUrls = ["data:image/png;base64,AAAA"];
  turns.service.answer({ status, text: "no" }, says("A cat?"));
  const { text } = await turns.run({ prompt: "What is this?", imageDataUrls });
  expect(text).toMatch(/^A cat\?\n\nMivo sent your message without its pictures/);
  // The first chat is the refused one, the second the repeat without the picture.
  const [, sent] = turns.service.chats();
  expect(JSON.stringify(sent?.messages)).toContain("What is this?");
  // The picture is gone from the conversation itself, so the next turn doesn't send it again.
  expect(JSON.stringify(turns.messages)).not.toContain("AAAA");
});

it("shows the model each new picture, and leaves out the oldest where there is no room for all", async () => {
  const picture = (letter: string) => `data:image/png;base64,${letter.repeat(900_000)}`;
  for (const letter of "ABCDEFGHIJ") {
    const { text } = await turns.run({ imageDataUrls: [picture(letter)] });
    const sent = JSON.stringify(turns.service.chats().at(-1)?.messages);
    // Finds runs of ten equal capital letters. The set keeps the order of first appearance, so its
    // last entry belongs to the newest picture.
    expect([...new Set(sent.match(/([A-Z])\1{9}/g))].at(-1)).toBe(letter.repeat(10));
    const leftOut =
      "Mivo left out earlier pictures of this chat, since the model service didn't take them any more.";
    // Two of these pictures fit into a request and a third doesn't. From C on, each turn has to
    // drop one more, so the note comes every time.
    expect(text).toBe(letter < "C" ? "Done." : `Done.\n\n${leftOut}`);
  }
});

it("keeps a chat's pictures when a request is refused for another reason", async () => {
  const imageDataUrls = ["data:image/png;base64,AAAA"];
  await turns.run({ imageDataUrls });
  // One refusal for each try: with both pictures, without the new one, and without either.
  turns.service.answer(...Array(3).fill({ status: 400, text: "no" }));
  await expect(turns.run({ imageDataUrls })).rejects.toThrow("morvane: 400 no");
  // Counts the pictures in each request, as splitting gives one piece more than there are matches.
  // The leading 1 is the first turn's request.
  const sent = turns.service.chats().map(({ messages }) => JSON.stringify(messages).split("AAAA").length - 1);
  expect(sent).toEqual([1, 2, 1, 0]);
  await turns.run({});
  // Three pieces mean two pictures: both came back after the failed turn.
  expect(JSON.stringify(turns.service.chats().at(-1)).split("AAAA")).toHaveLength(3);
});

it("gives up when the service refuses a message without pictures", async () => {
  // With no picture to leave out there is nothing else to try, so the service's own error comes
  // through.
  turns.service.answer({ status: 400, text: "no" });
  await expect(turns.run({})).rejects.toThrow("morvane: 400 no");
});
