/** Carries plain values between a page and the main process as text: what JSON can hold, bytes and undefined. */
import { isRecord, type UnknownRecord } from "../records.ts";

/** A record with this key means something other than itself. */
const mark = "$";

const lasting = new WeakSet<object>();

/**
 * For records that are sent again and again, such as the rows of a long list: from now on this one can't change. It
 * crosses to each page once, which keeps it for good, and then a number stands for it.
 */
export function crossesOnce<Value extends object>(record: Value): Readonly<Value> {
  lasting.add(Object.freeze(record));
  return record;
}

export function toWire(value: unknown): string {
  return createWireWriter()(value);
}

/** `readBase64` is for whoever has a faster way than a page. */
export function fromWire(text: string, readBase64 = fromBase64): unknown {
  return createWireReader(readBase64)(text);
}

/** Writes for one reader, who reads everything in the same order. */
export function createWireWriter(): (value: unknown) => string {
  const numbers = new WeakMap<object, number>();
  let count = 0;
  return (value) => {
    const fresh = new Map<object, number>();

    function pack(part: unknown): unknown {
      if (part === undefined) return { [mark]: "undefined" };
      if (part instanceof Uint8Array) return { [mark]: "bytes", base64: toBase64(part) };
      if (Array.isArray(part)) return changeParts(part, pack);
      if (!isRecord(part)) return part;
      if (!lasting.has(part)) return packRecord(part);
      const known = numbers.get(part) ?? fresh.get(part);
      if (known !== undefined) return { [mark]: known };
      const record = packRecord(part);
      fresh.set(part, count);
      return { [mark]: count++, record };
    }

    function packRecord(record: UnknownRecord): UnknownRecord {
      const packed = changeParts(record, (field) => field && pack(field));
      if (!Object.hasOwn(record, mark)) return packed;
      return { [mark]: "record", fields: Object.entries(packed).filter(([, field]) => field !== undefined) };
    }

    const text = JSON.stringify(pack(value));
    // Only now, as a value that can't be written never reaches the reader.
    for (const [record, number] of fresh) numbers.set(record, number);
    return text;
  };
}

export function createWireReader(readBase64 = fromBase64): (text: string) => unknown {
  const records: unknown[] = [];

  function unpack(part: unknown): unknown {
    if (typeof part !== "object" || part === null) return part;
    if (!isRecord(part) || !Object.hasOwn(part, mark)) return changeParts(part, unpack);
    const meaning = part[mark];
    if (typeof meaning === "number") {
      if (part.record) records[meaning] = Object.freeze(unpack(part.record));
      return records[meaning];
    }
    if (meaning === "bytes") return readBase64(String(part.base64));
    return meaning === "record" ? Object.fromEntries(unpack(part.fields) as [string, unknown][]) : undefined;
  }

  return (text) => {
    const value: unknown = JSON.parse(text);
    return text.includes(`"${mark}":`) ? unpack(value) : value;
  };
}

/** The same list or record when none of its parts changes. */
function changeParts<Whole extends object>(whole: Whole, change: (part: unknown) => unknown): Whole {
  const parts = whole as UnknownRecord;
  let changed: UnknownRecord | null = null;
  for (const key of Object.keys(parts)) {
    const part = change(parts[key]);
    if (part === parts[key]) continue;
    changed ??= (Array.isArray(whole) ? [...whole] : { ...whole }) as UnknownRecord;
    changed[key] = part;
  }
  return (changed ?? whole) as Whole;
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
