/*
 * Holds the wording and the precedence of two checks: whether a tool can run in an environment,
 * and whether one tool may recommend another. Both answer with a reason that is null exactly when
 * nothing stands in the way, so the tables give just the reason and derive the yes or no from it.
 * The phone has a test of its own, because there every other finding must stay empty.
 */
import { expect, test } from "vitest";
import type { AvailabilityEnv } from "../../../common/tools/toolAssessment.ts";
import { checkRecommendationTrust } from "../../../common/tools/trust.ts";
import { checkRequirements } from "./requirements.ts";

/**
 * Has to be spelled out, since by default every program counts as found and variables are read
 * from the real process.
 */
const nothing: AvailabilityEnv = { hasBin: () => false, hasEnv: () => false };

test.each<[object, AvailabilityEnv, string | null]>([
  [{ requires: { bins: ["gh"], env: [], network: true } }, { hasBin: () => true }, null],
  [
    { requires: { bins: ["gh", "jq"], env: ["KEY"] } },
    nothing,
    "missing tools: gh, jq (not on PATH); missing environment: KEY",
  ],
  [
    { requires: { capabilities: ["spawn", "clipboard"] } },
    { capabilities: { spawn: {} } },
    "missing capability: clipboard",
  ],
  [
    { requires: { platforms: ["darwin", "linux"] } },
    { platform: "win32" },
    "not supported on win32 (needs darwin or linux)",
  ],
])("%j with %o: %s", (tool, env, reason) => {
  expect(checkRequirements(tool, env)).toMatchObject({ available: reason === null, reason });
});

test("a desktop tool is off its surface on a phone, where nothing else counts as missing", () => {
  const tool = { requires: { bins: ["gh"], platforms: ["darwin"] } };
  // `gh` is missing and the platform is not `darwin`, yet neither is reported: being off the
  // surface hides both.
  expect(checkRequirements(tool, { ...nothing, platform: "ios" })).toEqual({
    available: false,
    missingBins: [],
    missingCaps: [],
    missingEnv: [],
    wrongPlatform: false,
    offSurface: true,
    reason: "desktop only — needs a local machine, not available on the mobile client",
  });
  expect(checkRequirements({ surface: "any" }, { platform: "ios" }).available).toBe(true);
});

// `friend` is no known level and is judged as `unverified`, the word that the reason then shows.
test.each([
  [
    "verified",
    "community",
    "target trust community is below the publisher floor for install recommendations",
  ],
  [
    "friend",
    "builtin",
    "recommender trust unverified is below the publisher floor for install recommendations",
  ],
  ["builtin", "publisher", null],
])("%s recommends %s: %s", (recommenderTrust, targetTrust, reason) => {
  const answer = checkRecommendationTrust({ recommenderTrust, targetTrust });
  expect(answer).toMatchObject({ allowed: reason === null, reason });
});
