/** The text of a file as its author saw it: spreadsheets still save tables in the encodings of older systems. */
import { isUtf8 } from "node:buffer";

const wideEncodings: Readonly<Record<string, string>> = { fffe: "utf-16le", feff: "utf-16be" };

/** UTF-16 by its mark; undefined for everything else. */
export function wideEncoding(bytes: Buffer): string | undefined {
  return wideEncodings[bytes.toString("hex", 0, 2)];
}

export function decodeFileText(bytes: Buffer): string {
  const wide = wideEncoding(bytes);
  if (wide) return new TextDecoder(wide).decode(bytes);
  const text = bytes.toString();
  // One broken character among whole ones doesn't make another encoding of it.
  const isOther = text.includes("\ufffd") && !/[^\0-\x7f\ufffd]/.test(text);
  // Nearly the same as windows-1252, the usual one, in which Node 20 misreads "€" and typographic quotes.
  return isOther ? new TextDecoder("windows-1254").decode(bytes) : text;
}

/** The same bytes where they are UTF-8 already. */
export function inUtf8(bytes: Buffer): Buffer {
  return isUtf8(bytes) ? bytes : Buffer.from(decodeFileText(bytes));
}
