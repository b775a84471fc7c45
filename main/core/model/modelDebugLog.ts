/** Every exchange with the model service in a file, for a developer who asked for it. */
import { appendFileSync, mkdirSync } from "node:fs";
import { join } from "node:path";

export interface ModelExchange {
  startedAt: number;
  request: unknown;
  response: unknown;
}

const longImage = 256;

/** Appends one line; failures are ignored. */
export function appendModelDebugLog(folder: string, exchange: ModelExchange, now = Date.now()): void {
  if (!folder) return;
  try {
    mkdirSync(folder, { recursive: true });
    const { startedAt, request, response } = exchange;
    const entry = {
      ts: new Date(now).toISOString(),
      component: "mivo",
      duration_ms: now - startedAt,
      request,
      response,
    };
    appendFileSync(join(folder, "mivo.jsonl"), `${JSON.stringify(entry, withoutImageData)}\n`, {
      mode: 0o600,
    });
  } catch {
    // A log that can't be written must not end a turn.
  }
}

function withoutImageData(_key: string, value: unknown): unknown {
  if (typeof value !== "string" || value.length <= longImage || !value.startsWith("data:image/"))
    return value;
  const head = value.slice(0, value.indexOf(",") + 1);
  return `${head}<${value.length - head.length} base64 chars elided>`;
}
