/** One pool of connections to the model service, kept open between the rounds of a turn. */
import type { Agent } from "undici";

/** As the platform's `fetch`, for callers that bring their own. */
export type HttpFetch = (url: string, init?: RequestInit) => Promise<Response>;

const keepAliveMs = 270_000;
/** Replies aren't streamed: not even a header comes before the whole answer has been written. */
const maxAnswerMs = 1_800_000;

/** Loaded when it is needed, as its size would hold up the start. */
export const loadHttpClient = () => import("undici");

/**
 * Timers stand still while the computer sleeps, so that a pool would offer connections that are long dead: after a pause
 * by the clock another one begins.
 */
export function createPooledFetch(now: () => number = Date.now): HttpFetch {
  let pool: Agent | undefined;
  let lastUsedAt = 0;

  return async (url, init) => {
    // An HTTP client refuses these addresses too, but quotes the password in them.
    if (!URL.canParse(url)) throw new Error("morvane: the service's address is not valid");
    const { username, password } = new URL(url);
    if (username || password) {
      throw new Error("morvane: the service's address must not hold a user name or password");
    }
    const { Agent, fetch: fetchWithPool } = await loadHttpClient();
    if (pool && now() - lastUsedAt > keepAliveMs) {
      // What still runs there ends first.
      void pool.close().catch(() => {});
      pool = undefined;
    }
    lastUsedAt = now();
    pool ??= new Agent({
      keepAliveTimeout: keepAliveMs,
      keepAliveMaxTimeout: keepAliveMs,
      headersTimeout: maxAnswerMs,
      bodyTimeout: maxAnswerMs,
    });
    const options = { ...init, dispatcher: pool } as unknown as Parameters<typeof fetchWithPool>[1];
    try {
      return (await fetchWithPool(url, options)) as unknown as Response;
    } finally {
      lastUsedAt = now();
    }
  };
}

export const pooledFetch = createPooledFetch();

/** Headers that can be sent. An HTTP client would quote a bad value, and so the key, in its error. */
export function safeHeaders(headers: Record<string, string>): Record<string, string> {
  for (const [name, value] of Object.entries(headers)) {
    if (!/^[\t\x20-\x7e\x80-\xff]*$/.test(value)) {
      throw new Error(`morvane: the value of ${name} holds characters that cannot be sent`);
    }
  }
  return headers;
}
