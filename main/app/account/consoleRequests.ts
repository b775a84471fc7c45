/** How the program speaks with the account's console: where it is, and what its answers must look like. */
import { makerEndpoints } from "../../../common/makerEndpoints.ts";
import { isRecord, parseJson, trimmed, type UnknownRecord } from "../../../common/records.ts";
import { tokenPrefixes } from "../../../common/settings/tokenPrefixes.ts";
import type { HttpFetch } from "../../core/http/httpPool.ts";
import { readText } from "../../core/http/responseBody.ts";

const maxAnswerBytes = 1024 ** 2;

/** A sign-in or a renewal that failed; the console may give codes of its own. */
export class LoginError extends Error {
  override readonly name = "LoginError";
  readonly code: string;

  constructor(code: string, message = code) {
    super(message);
    this.code = code;
  }
}

export function consoleUrl(env: NodeJS.ProcessEnv): string {
  return trimmed(env.MORVANE_CONSOLE_URL) || makerEndpoints.console;
}

export function withoutTrailingSlashes(url: string): string {
  return url.trim().replace(/(?<!\/)\/+$/, "");
}

/** An answer that isn't a JSON object counts as an empty one. */
export async function postToConsole(
  url: string,
  body: UnknownRecord,
  { fetch, signal }: { fetch: HttpFetch; signal?: AbortSignal },
): Promise<{ status: number; ok: boolean; answer: UnknownRecord }> {
  const headers = { "Content-Type": "application/json" };
  const response = await fetch(url, { method: "POST", headers, body: JSON.stringify(body), signal });
  const answer = parseJson(await readText(response, maxAnswerBytes));
  return { status: response.status, ok: response.ok, answer: isRecord(answer) ? answer : {} };
}

/** The token, or empty when it isn't of the kind that is expected. */
export function bearerToken(type: unknown, token: unknown, kind: keyof typeof tokenPrefixes): string {
  if (trimmed(type).toLowerCase() !== "bearer") return "";
  return tokenOfKind(token, kind);
}

export function tokenOfKind(token: unknown, kind: keyof typeof tokenPrefixes): string {
  return typeof token === "string" && token.startsWith(tokenPrefixes[kind]) ? token : "";
}
