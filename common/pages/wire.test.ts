import { expect, test } from "vitest";
import { fromWire, toWire } from "./wire.ts";

test("plain values, bytes and undefined arguments arrive as they were", () => {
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
