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

/** Empties a body that nobody needs, so that the connection can serve again; a long or slow one is dropped with it. */
export async function discardBody(response: Response, withinMs = 1000, maxBytes = 65_536): Promise<void> {
  const reader = response.body?.getReader();
  if (!reader) return;
  const timer = setTimeout(() => void reader.cancel().catch(() => {}), withinMs);
  try {
    for (let left = maxBytes; left > 0; ) {
      const { done, value } = await reader.read();
      if (done) return;
      left -= value.length;
    }
    await reader.cancel();
  } catch {
    // It is gone as well.
  } finally {
    clearTimeout(timer);
  }
}
