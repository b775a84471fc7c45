/** Asks the makers' feeds endpoint. What it answers is bounded, and a document is what its index said. */
import { createHash } from "node:crypto";
import { errorText } from "../../../common/records.ts";
import { BodyTooLongError, readText } from "../../core/http/responseBody.ts";
import { secureUrl } from "../../core/http/secureUrl.ts";
import { type FeedItem, type IndexedFeedItem, maxDocumentBytes, parseFeedIndex } from "./feedIndex.ts";

export interface FeedEndpoint {
  url: string;
  appVersion: string;
  platform: string;
  fetch: typeof globalThis.fetch;
}

/**
 * The index reports its failures as a value, while fetchFeedDocument throws them.
 */
export type FetchedIndex =
  | { status: "fresh"; items: IndexedFeedItem[]; etag: string }
  | { status: "unchanged" }
  | { status: "error"; error: string };

const maxIndexBytes = 262_144;
const requestTimeoutMs = 20_000;
const maxRedirects = 5;

/** With a token, the index holds what the user's workspace gets, too. */
export async function fetchFeedIndex(
  endpoint: FeedEndpoint,
  { token = "", etag = "" }: { token?: string; etag?: string },
): Promise<FetchedIndex> {
  // Spans even the check of the address, so a bad URL comes back as an error status like a failed
  // request does.
  try {
    const url = addressOf(endpoint, token);
    const { appVersion, platform } = endpoint;
    if (appVersion) url.searchParams.set("app", appVersion);
    if (platform) url.searchParams.set("platform", platform);
    const response = await request(endpoint, url, token, etag);
    // Has to come before the check of ok, which is false for a 304.
    if (response.status === 304) return { status: "unchanged" };
    if (!response.ok) throw new Error(`feed index status ${await dropped(response)}`);
    const text = await textUpTo(response, maxIndexBytes, "feed index is too large");
    // Text that isn't JSON throws here and ends in the catch below.
    const { items, error } = parseFeedIndex(JSON.parse(text));
    if (error) throw new Error(error);
    // An answer without the header gives "", and a request with an empty etag asks for no
    // comparison.
    return { status: "fresh", items, etag: response.headers.get("etag") ?? "" };
  } catch (error) {
    return { status: "error", error: errorText(error) };
  }
}

/** The parsed document; throws for one that isn't what the index named. */
export async function fetchFeedDocument(
  endpoint: FeedEndpoint,
  { feed, id, digest }: FeedItem,
  token: string,
): Promise<unknown> {
  // With a token this address already ends in "/available", so the document is asked for below the
  // same path as the index.
  const url = addressOf(endpoint, token);
  url.search = "";
  // For feed "models" and id "x", "/feeds/" becomes "/feeds/models/x/" and the digest. Slashes at
  // the end are cut so that none is doubled.
  url.pathname = `${url.pathname.replace(/\/+$/, "")}/${feed}/${id}/${digest}`;
  const response = await request(endpoint, url, token);
  if (!response.ok) throw new Error(`document status ${await dropped(response)}`);
  const text = await textUpTo(response, maxDocumentBytes, "document is too large");
  // Compared before the text is parsed, so no content other than what the index named gets
  // further. The digest must be in lower-case hex, which parseFeedIndex sees to.
  if (digestOf(text) !== digest) throw new Error("document does not match its published digest");
  return JSON.parse(text);
}

/**
 * A string is hashed as its UTF-8 bytes.
 */
export function digestOf(text: string): string {
  return createHash("sha256").update(text).digest("hex");
}

/**
 * Makes a new URL on each call, which the callers then change freely.
 */
function addressOf({ url }: FeedEndpoint, token: string): URL {
  const address = checked(url);
  if (token) address.pathname = `${address.pathname.replace(/\/+$/, "")}/available`;
  return address;
}

function checked(address: string): URL {
  const url = secureUrl(address);
  if (!url) throw new Error("feed url must be https");
  return url;
}

/** Follows redirects itself: each must be as safe as the first address, and none takes the token elsewhere. */
async function request(
  { appVersion, platform, fetch }: FeedEndpoint,
  first: URL,
  token: string,
  etag = "",
): Promise<Response> {
  // One signal for the whole chain: all redirects and the reading of the final body share the 20
  // seconds.
  const signal = AbortSignal.timeout(requestTimeoutMs);
  let url = first;
  // Ends only by return or throw. Redirects 1 to 5 are followed, so at most six requests go out; a
  // redirect in answer to the sixth throws.
  for (let redirects = 0; ; redirects++) {
    // Built anew for each hop, because whether the token goes along depends on the origin of the
    // current address. Scheme, host and port must all equal those of the first.
    const headers = {
      Accept: "application/json",
      "User-Agent": `morvane-mivo/${appVersion || "0"} (${platform})`,
      ...(etag && { "If-None-Match": etag }),
      ...(token && url.origin === first.origin && { Authorization: `Bearer ${token}` }),
    };
    // With "manual" fetch hands over the redirect instead of following it, which would skip the
    // checks below.
    const response = await fetch(url, { headers, signal, redirect: "manual" });
    const location = response.headers.get("location");
    // A redirect without a location is returned like any other answer; the callers refuse it
    // because it isn't ok.
    if (![301, 302, 303, 307, 308].includes(response.status) || !location) return response;
    await dropped(response);
    if (redirects === maxRedirects) throw new Error("feed redirected too many times");
    // A relative location is resolved against the address that sent it, not against the first one.
    url = checked(new URL(location, url).href);
  }
}

/** The limit counts characters, of which each takes up to three bytes. */
async function textUpTo(response: Response, limit: number, tooLong: string): Promise<string> {
  // A UTF-16 unit takes at most three bytes in UTF-8, so no text within the limit is cut off here.
  const text = await readText(response, 3 * limit).catch((error) => {
    throw error instanceof BodyTooLongError ? new Error(tooLong) : error;
  });
  // Still needed after the byte limit: plain ASCII of twice the limit fits into the bytes but has
  // too many characters.
  if (text.length > limit) throw new Error(tooLong);
  return text;
}

/** Ends a response whose body nobody reads, and gives its status. */
async function dropped(response: Response): Promise<number> {
  // A response may have no body, and a failed cancel must not hide the status that the caller
  // wants to report.
  await response.body?.cancel().catch(() => {});
  return response.status;
}
