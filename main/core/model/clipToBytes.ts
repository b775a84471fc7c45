/** Cuts text to a size in UTF-8 bytes, with a mark that says so. */
import { clippingMarker } from "../../../common/text/text.ts";

export function clipToBytes(text: string, limit: number): string {
  if (limit <= 0) return "";
  if (text.length * 3 <= limit || Buffer.byteLength(text) <= limit) return text;
  const marker = headOfBytes(clippingMarker, limit);
  const room = limit - Buffer.byteLength(marker);
  return room > 0 ? headOfBytes(text, room) + marker : marker;
}

/** The longest beginning of whole code points that fits. */
function headOfBytes(text: string, limit: number): string {
  // No character is smaller than a byte, so the rest needn't be encoded.
  const bytes = Buffer.from(text.slice(0, limit));
  if (bytes.length <= limit) return text.slice(0, limit);
  let end = limit;
  // A byte 10xxxxxx goes on with the code point before it.
  while (end > 0 && ((bytes[end] ?? 0) & 0xc0) === 0x80) end--;
  return bytes.toString("utf8", 0, end);
}
