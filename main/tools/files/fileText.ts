/** The text of a file: UTF-16 where it begins with its mark, else UTF-8. */

const wideEncodings: Readonly<Record<string, string>> = { fffe: "utf-16le", feff: "utf-16be" };

/** UTF-16 by its mark; undefined for everything else. */
export function wideEncoding(bytes: Buffer): string | undefined {
  return wideEncodings[bytes.toString("hex", 0, 2)];
}

export function decodeFileText(bytes: Buffer): string {
  const wide = wideEncoding(bytes);
  return wide ? new TextDecoder(wide).decode(bytes) : bytes.toString();
}
