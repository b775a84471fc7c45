/*
 * Feeds a hand-written run of speech events to a segmenter and checks which utterances come out,
 * whether they count as cut off, and which time they bear.
 */
import { expect, test } from "vitest";
import { createUtteranceSegmenter } from "./utteranceSegmenter.ts";

test("utterances are put together from what was recognised, and what was cut off is marked", () => {
  const heard: unknown[] = [];
  const segmenter = createUtteranceSegmenter({
    onUtterance: (text, { flush, spokenAt }) => heard.push([text, flush, spokenAt]),
  });
  const transcript = (text: string, spokenAt: number, fields: object = {}) =>
    segmenter.handle({ type: "transcript", text, spokenAt, isFinal: true, speechFinal: false, ...fields });

  transcript("hel", 1, { isFinal: false });
  // Takes the place of the guess "hel" but keeps its earlier time, so "hello world" is dated 1.
  transcript("hello", 2);
  transcript("world", 3, { speechFinal: true });
  transcript("delete the photos", 4, { isCut: true });
  transcript("wait", 5, { isFinal: false });
  // Only a guess is held, so this ends nothing; the close hands "wait" over.
  segmenter.handle({ type: "utterance-end" });
  expect(segmenter.visible()).toBe("wait");
  segmenter.handle({ type: "close" });
  expect(heard).toEqual([
    ["hello world", false, 1],
    ["delete the photos", true, 4],
    ["wait", true, 5],
  ]);
});
