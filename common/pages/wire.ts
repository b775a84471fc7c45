/** Carries plain values between a page and the main process as text: what JSON can hold, bytes and undefined. */
import { isRecord } from "../records.ts";

/** A record with this key means something other than itself. */
const mark = "$";

export function toWire(value: unknown): string {
  return JSON.stringify(pack(value));
}

/** `readBase64` is for whoever has a faster way than a page. */
export function fromWire(text: string, readBase64 = fromBase64): unknown {
  const value: unknown = JSON.parse(text);
  return text.includes(`"${mark}":`) ? unpack(value, readBase64) : value;
}

function pack(value: unknown): unknown {
  if (value === undefined) return { [mark]: "undefined" };
  if (value instanceof Uint8Array) return { [mark]: "bytes", base64: toBase64(value) };
  if (Array.isArray(value)) return value.map(pack);
  if (!isRecord(value)) return value;
  const fields = Object.entries(value)
    .filter(([, field]) => field !== undefined && typeof field !== "function")
    .map(([key, field]): [string, unknown] => [key, pack(field)]);
  return Object.hasOwn(value, mark) ? { [mark]: "record", fields } : Object.fromEntries(fields);
}

function unpack(value: unknown, readBase64: typeof fromBase64): unknown {
  const inner = (part: unknown) => unpack(part, readBase64);
  if (Array.isArray(value)) return value.map(inner);
  if (!isRecord(value)) return value;
  switch (value[mark]) {
    case undefined:
      return Object.fromEntries(Object.entries(value).map(([key, field]) => [key, inner(field)]));
    case "bytes":
      return readBase64(String(value.base64));
    case "record":
      return Object.fromEntries(
        (value.fields as [string, unknown][]).map(([key, field]) => [key, inner(field)]),
      );
    default:
      return undefined;
  }
}

function fromBase64(text: string): Uint8Array {
  return Uint8Array.from(atob(text), (character) => character.charCodeAt(0));
}

function toBase64(bytes: Uint8Array): string {
  let binary = "";
  // In pieces: a call takes only so many arguments.
  for (let at = 0; at < bytes.length; at += 0x8000) {
    binary += String.fromCharCode(...bytes.subarray(at, at + 0x8000));
  }
  return btoa(binary);
}
