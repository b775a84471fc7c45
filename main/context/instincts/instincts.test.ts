/*
 * Checks how instincts, tool accept rates reported by other users, are asked for and read. The
 * first two tables cover what is sent: the coarse bucket an ask falls into, and the address
 * derived from the usage address. The parsing test then covers which rows of an answer count, and
 * the cache test drives one cache through success, expiry, failure and withdrawn consent with a
 * clock and a fetch function it controls. The last test covers the screen features, where free
 * text must not get through.
 */
import { expect, test } from "vitest";
import { makeMemorySignature } from "../memory/asks/memorySignature.ts";
import { createInstinctsCache, parseInstincts, parseTrending, reputationUrl } from "./communityInstincts.ts";
import { instinctBucket } from "./instinctBucket.ts";
import { createScreenFeatures } from "./screenFeatures.ts";

test.each([
  ["iTerm2", "why is the test failing", "app:terminal|intent:fix-test"],
  ["Finder", "sort this out", "app:other|intent:other"],
  ["Google Chrome", "What is on this page?", "app:browser|intent:explain"],
])("%s, %s: %s", (frontApp, intent, bucket) => {
  expect(instinctBucket(makeMemorySignature({ frontApp, intent }))).toBe(bucket);
});

// The usage address is trimmed and its ending replaced. A bucket goes into the query only in the
// fourth case; with "*" or an app like "no" the question is the general one. An address with
// nothing left but a slash gives "", so there is nothing to ask.
test.each([
  [" https://a.b/v1/usage/ ", undefined, "https://a.b/v1/reputation"],
  ["https://a.b/v1", "*", "https://a.b/v1/reputation"],
  ["https://a.b/x", "app:no|intent:other", "https://a.b/x/v1/reputation"],
  ["https://a.b", "app:chat|intent:search", "https://a.b/v1/reputation?bucket=app%3Achat%7Cintent%3Asearch"],
  [" / ", undefined, ""],
])("%s asks %s at %s", (usage, bucket, url) => {
  expect(reputationUrl(usage, bucket)).toBe(url);
});

test("what was judged in the situation counts before what holds everywhere", () => {
  const bucket = "app:editor|intent:edit-code";
  const row = (acceptRate: unknown, more = {}) => ({ tool: "t", acceptRate, decisions: "4", ...more });
  const rate = (...tools: unknown[]) => parseInstincts({ tools })?.t?.acceptRate;
  // The general 0.1 comes first but gives way to the first row with a bucket; neither the second
  // such row nor a later general one replaces 0.2.
  expect(rate(row(0.1), row(0.2, { bucket }), row(0.3, { bucket }), row(0.4))).toBe(0.2);
  expect(parseInstincts({ tools: [row("x")] })).toBeNull();
  // The trending list is more lenient: "t" stays with a null rate and its "4" read as a number,
  // while "b" is dropped for want of decisions.
  expect(
    parseTrending({ tools: [row("x"), { tool: "a", decisions: 9, acceptRate: 1 }, { tool: "b" }] }),
  ).toEqual([
    { tool: "a", decisions: 9, acceptRate: 1 },
    { tool: "t", decisions: 4, acceptRate: null },
  ]);
});

test("answers are kept for a while, outlive failures, and go with the user's consent", async () => {
  let time = 0;
  let answer = () => Promise.resolve(Response.json({ tools: [{ tool: "t", acceptRate: 1 }] }));
  let asked = 0;
  const fetchFn = () => {
    asked++;
    return answer();
  };
  const cache = createInstinctsCache({ fetchFn, now: () => time, ttlMs: 10 });
  const usageUrl = "https://a.b";
  await cache.refresh({ usageUrl });
  await cache.refresh({ usageUrl });
  expect([asked, cache.instinctsFor("app:chat|intent:other")?.t?.acceptRate]).toEqual([1, 1]);
  // An answer exactly as old as ttlMs has expired, so the next refresh asks again.
  time = 10;
  const working = answer;
  answer = () => Promise.reject(new Error("offline"));
  expect(await cache.refresh({ usageUrl })).toHaveProperty("t");
  answer = working;
  // The failure didn't renew the kept answer, so this asks a third time. Consent is withdrawn
  // while the request is under way, and its late answer must not fill the cache again.
  const late = cache.refresh({ usageUrl });
  await cache.refresh({ usageUrl: "" });
  expect([await late, cache.instincts(), asked]).toEqual([null, null, 3]);
});

test("of a picture only known words are told", async () => {
  const extract = () => ({ screen: " Diff ", screenEntity: "secret plans", screenError: false, more: 1 });
  expect(await createScreenFeatures({ extract }).features({})).toEqual({
    screen: "diff",
    screenError: false,
  });
  const failing = createScreenFeatures({ describe: () => Promise.reject(new Error("no")) });
  expect(await failing.features({ image: 1 })).toEqual({});
  expect(createScreenFeatures().enabled).toBe(false);
});
