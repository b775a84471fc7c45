/** Carries plain values between a page and the main process as text: what JSON can hold, bytes and undefined. */
import { isRecord } from "../records.ts";

/** A record with this key means something other than itself. */
const mark = "$";

export function toWire(value: unknown): string {
  return JSON.stringify(pack(value));
}

export function fromWire(text: string): unknown {
  const value: unknown = JSON.parse(text);
  return text.includes(`"${mark}":`) ? unpack(value) : value;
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

function unpack(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(unpack);
  if (!isRecord(value)) return value;
  switch (value[mark]) {
    case undefined:
      return Object.fromEntries(Object.entries(value).map(([key, field]) => [key, unpack(field)]));
    case "bytes":
      return Uint8Array.from(atob(String(value.base64)), (character) => character.charCodeAt(0));
    case "record":
      return Object.fromEntries(
        (value.fields as [string, unknown][]).map(([key, field]) => [key, unpack(field)]),
      );
    default:
      return undefined;
  }
}

function toBase64(bytes: Uint8Array): string {
  let binary = "";
  // In pieces: a call takes only so many arguments.
  for (let at = 0; at < bytes.length; at += 0x8000) {
    binary += String.fromCharCode(...bytes.subarray(at, at + 0x8000));
  }
  return btoa(binary);
}
