/*
 * Sends values through the writer and reader of `wire.ts` and compares what comes out, first in
 * messages that stand alone, then with one writer and one reader that keep their state from
 * message to message.
 */
import { expect, test } from "vitest";
import { createWireReader, createWireWriter, crossesOnce, fromWire, toWire } from "./wire.ts";

test("plain values, bytes and undefined arguments arrive as they were", () => {
  // The 70,000 bytes take three pieces of 0x8000 in `toBase64`, and a record with its own `$` key
  // must not be read as a mark.
  const values = [
    undefined,
    null,
    { text: "é\u2028", list: [1, undefined, { $: "bytes", base64: "trap" }], "": false },
    Uint8Array.from({ length: 70_000 }, (_, i) => i),
    JSON.parse('{"__proto__": {"a": 1}}'),
  ];
  expect(fromWire(toWire(values))).toEqual(values);
  expect(fromWire(toWire([{ gone: undefined }]))).toEqual([{}]);
});

test("a record that lasts crosses once, also after a message that could not be written", () => {
  const write = createWireWriter();
  const read = createWireReader();
  const row = crossesOnce({ title: "A chat", inner: { $: "trap" }, none: undefined });
  // `row` took number 0 before the bigint made `JSON.stringify` throw. That number is never kept,
  // so the next message must carry the record in full, as number 1.
  expect(() => write([row, 1n])).toThrow();
  const [first, again] = read(write([row, row])) as unknown[];
  expect(first).toEqual({ title: "A chat", inner: { $: "trap" } });
  expect(again).toBe(first);
  const known = write({ rows: [{ title: "Another" }, row] });
  expect(known).not.toContain("A chat");
  expect((read(known) as { rows: unknown[] }).rows[1]).toBe(first);
});
