/** Cuts text to a size in UTF-8 bytes, with a mark that says so. */
import { clippingMarker } from "../../../common/text/text.ts";

export function clipToBytes(text: string, limit: number): string {
  if (limit <= 0) return "";
  if (text.length * 3 <= limit || Buffer.byteLength(text) <= limit) return text;
  const marker = headOfBytes(clippingMarker, limit);
  const room = limit - Buffer.byteLength(marker);
  return room > 0 ? headOfBytes(text, room) + marker : marker;
}

/** Cuts out the middle: the end of a long text often says what it is for. */
export function clipMiddleToBytes(text: string, limit: number): string {
  if (limit <= 0 || text.length * 3 <= limit || Buffer.byteLength(text) <= limit)
    return clipToBytes(text, limit);
  const marker = `${clippingMarker}\n`;
  const half = Math.floor((limit - Buffer.byteLength(marker)) / 2);
  return half > 0 ? headOfBytes(text, half) + marker + tailOfBytes(text, half) : clipToBytes(text, limit);
}

/** The longest beginning of whole code points that fits. */
export function headOfBytes(text: string, limit: number): string {
  // No character is smaller than a byte, so the rest needn't be encoded.
  const bytes = Buffer.from(text.slice(0, limit));
  if (bytes.length <= limit) return text.slice(0, limit);
  let end = limit;
  // A byte 10xxxxxx goes on with the code point before it.
  while (end > 0 && ((bytes[end] ?? 0) & 0xc0) === 0x80) end--;
  return bytes.toString("utf8", 0, end);
}

/** The longest end of whole code points that fits. */
function tailOfBytes(text: string, limit: number): string {
  const bytes = Buffer.from(text.slice(-limit));
  let start = Math.max(0, bytes.length - limit);
  while (start < bytes.length && ((bytes[start] ?? 0) & 0xc0) === 0x80) start++;
  return bytes.toString("utf8", start);
}
