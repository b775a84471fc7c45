/*
 * Runs describeTurnError over a table of errors and compares each result with the exact sentence a
 * user would read. Refusals are told by their status, even one that sits behind a wrapper's cause,
 * and plain errors by their wording.
 */
import { expect, test } from "vitest";
import { ModelServiceError, refusalOf } from "../../core/model/modelServiceError.ts";
import { describeTurnError } from "./turnErrorText.ts";

const rejected = "Your API key was rejected (401/403). Open Settings and check the key and base URL.";
const unreachable = "Couldn't reach Morvane. Check your connection and the base URL in Settings.";

// Rows with a stray 403, 401 or "network" in their text pin that a rejected key is told from the
// refusal's status, and that a service's own words skip the connection patterns.
test.each([
  [refusalOf(401, ""), rejected],
  [new Error("Mivo could not compact this conversation", { cause: refusalOf(403, "") }), rejected],
  [refusalOf(400, '{"error":{"message":"too long by 403 tokens"}}'), "too long by 403 tokens"],
  [refusalOf(402, '{"error":{"message":"Insufficient credit"}}'), "Insufficient credit"],
  [refusalOf(422, '{"detail":"no network plan"}'), "no network plan"],
  [refusalOf(404, "<html>Gone</html>"), "morvane: 404 <html>Gone</html>"],
  [refusalOf(409, ""), "morvane: 409"],
  [
    new ModelServiceError(429, "morvane: gave up after 6 attempts (last status 429)"),
    "Morvane is busy right now (rate-limited). Wait a moment and try again.",
  ],
  [new TypeError("fetch failed"), unreachable],
  [new Error("gh: HTTP 401"), "gh: HTTP 401"],
])("%s", (error, expected) => {
  expect(describeTurnError(error)).toBe(expected);
});
