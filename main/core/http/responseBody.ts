/** Reads what a service answers, but never without end. */

export class BodyTooLongError extends Error {
  override readonly name = "BodyTooLongError";

  constructor(maxBytes: number) {
    super(`The answer is over ${Math.round(maxBytes / 1024 ** 2)} MB, so it was not read to its end.`);
  }
}

/** The whole body; fails with `BodyTooLongError` as soon as it is longer, and ends the transfer then. */
export async function readBody(response: Response, maxBytes: number): Promise<Buffer> {
  const reader = response.body?.getReader();
  if (!reader) return Buffer.alloc(0);
  const chunks: Uint8Array[] = [];
  let size = 0;
  for (;;) {
    const { done, value } = await reader.read();
    if (done) return Buffer.concat(chunks);
    size += value.length;
    if (size > maxBytes) {
      void reader.cancel().catch(() => {});
      throw new BodyTooLongError(maxBytes);
    }
    chunks.push(value);
  }
}

export async function readText(response: Response, maxBytes: number): Promise<string> {
  return new TextDecoder().decode(await readBody(response, maxBytes));
}

/**
 * What comes of a body within a moment, up to a size; never fails. A short one is read to its end, so that the connection
 * can serve again; a long or slow one is dropped with it.
 */
export async function readBeginning(
  response: Response,
  { withinMs = 1000, maxBytes = 65_536 } = {},
): Promise<string> {
  const reader = response.body?.getReader();
  const chunks: Uint8Array[] = [];
  const timer = setTimeout(() => void reader?.cancel().catch(() => {}), withinMs);
  try {
    for (let left = maxBytes; reader && left > 0; ) {
      const { done, value } = await reader.read();
      if (done) break;
      chunks.push(value);
      left -= value.length;
      if (left <= 0) await reader.cancel();
    }
  } catch {
    // What came counts.
  } finally {
    clearTimeout(timer);
  }
  return new TextDecoder().decode(Buffer.concat(chunks));
}
