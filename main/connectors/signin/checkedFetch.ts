/** The only way in which a sign-in talks to services: to safe addresses, without detours, and with an end. */
import { readBody } from "../../core/http/responseBody.ts";

type Fetch = typeof globalThis.fetch;

const maxAnswerBytes = 1024 ** 2;

/** Throws unless an address is safe for credentials: https, or this machine where `allowLoopback` holds. */
export function checkOAuthEndpoint(value: string | URL, { allowLoopback = true } = {}): URL {
  const url = new URL(value);
  const isLoopback = /^(?:localhost|127(?:\.\d+){3}|\[::1\])$/.test(url.hostname);
  if (url.protocol === "https:" || (url.protocol === "http:" && isLoopback && allowLoopback)) return url;
  throw new Error("Connector OAuth endpoint must use HTTPS.");
}

export function createCheckedFetch(fetch: Fetch, timeoutMs = 30_000) {
  return async (input: string | URL, init: RequestInit = {}): Promise<Response> => {
    const url = checkOAuthEndpoint(input);
    const signal = AbortSignal.timeout(timeoutMs);
    const response = await fetch(url, { ...init, redirect: "error", signal });
    const { status, statusText, headers } = response;
    const body = await readBody(response, maxAnswerBytes);
    return new Response(body.length > 0 ? (body as BodyInit) : null, { status, statusText, headers });
  };
}
