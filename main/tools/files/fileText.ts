/** The text of a file as its author saw it: spreadsheets still save tables in the encodings of older systems. */
export function decodeFileText(bytes: Buffer): string {
  const mark = bytes.toString("hex", 0, 2);
  if (mark === "fffe") return new TextDecoder("utf-16le").decode(bytes);
  if (mark === "feff") return new TextDecoder("utf-16be").decode(bytes);
  const text = bytes.toString();
  // One broken character among whole ones doesn't make another encoding of it.
  const isOther = text.includes("\ufffd") && !/[^\0-\x7f\ufffd]/.test(text);
  // The western one with Turkish letters in place of Icelandic ones, as Node 20 misreads "€" and quotes in the other.
  return isOther ? new TextDecoder("windows-1254").decode(bytes) : text;
}
