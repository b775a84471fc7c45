/*
 * Pins down how requirements and provisions are compared, from an authorized contract or a
 * confinement policy through to the decision. The first cases turn real contracts into
 * requirements and hold them against the presets, checking the exact list of unmet items. Later
 * ones build both sides by hand to reach roots, domains and flags that the presets leave out. The
 * rest cover domain patterns, the check before a confined launch, and the reading of stored
 * provisions.
 */
import { tmpdir } from "node:os";
import { expect, test } from "vitest";
import type { CapabilityProvision, CapabilityRequirement } from "../../../common/tools/capability.ts";
import type { ConfinementPolicy } from "../../../common/tools/confinement.ts";
import { authorizeContract } from "./capabilityContracts.ts";
import { backgroundProvision, frontierProvision, liveProvision, watchProvision } from "./provisionPresets.ts";
import {
  checkLaunchConfinement,
  domainMatches,
  launchBlockedText,
  makeProvision,
  matchProvision,
  requirementFromContract,
  validateProvision,
  type WorkSurface,
} from "./provisions.ts";

/**
 * Goes through real authorization, since requirementFromContract validates its contract again
 * before reading it.
 */
function requirement(surface: WorkSurface, operations = ["process.execute", "filesystem.write"]) {
  const { effective } = authorizeContract(
    { version: 1, operations, destinations: ["."], credentials: [], network: true, delegationDepth: 0 },
    { authorization: { id: "a" }, baseDestination: `${tmpdir()}/mivo-no-such-folder` },
  );
  return requirementFromContract(effective, { surface });
}

// The last column lists the unmet items in the order in which matchProvision checks them. Live
// under background work, for example, gives interactive approvals, no confinement and only a
// session, hence three items.
test.each<[WorkSurface, string[], CapabilityProvision, string[]]>([
  ["background", ["process.execute"], backgroundProvision(), []],
  ["background", ["process.execute"], liveProvision(), ["approvals", "confinement", "persistence"]],
  ["frontier-detached", ["filesystem.write"], frontierProvision("claude"), []],
  ["frontier-detached", ["filesystem.write"], frontierProvision("claude", "ephemeral"), ["persistence"]],
  ["frontier-detached", ["filesystem.write"], backgroundProvision(), ["approvals", "cancellation"]],
  ["live", ["model.complete", "grep"], liveProvision(), []],
  [
    "watch",
    ["filesystem.write", "process.execute"],
    watchProvision(),
    ["confinement", "effect:write", "effect:process", "filesystem"],
  ],
])("%s work with %j", (surface, operations, provision, unmet) => {
  const decision = matchProvision(requirement(surface, operations), provision);
  expect(decision).toMatchObject({ allowed: unmet.length === 0, unmet });
  // A refusal carries the provision's own reason, so the user reads why that backend is limited.
  if (!decision.allowed) expect(decision.reason).toBe(provision.reason);
});

// "/workshop" begins with the text "/work" but isn't below that folder, so a plain prefix
// comparison would fail here.
test("roots, domains and the manifest are matched one by one", () => {
  const required: CapabilityRequirement = {
    version: 1,
    enforcement: "required",
    filesystemRoots: ["/work/sub", "/workshop"],
    networkDomains: ["https://api.a.com/v1", "a.com"],
    process: "required",
    reviewedManifest: "required",
  };
  // The fields come last in the spread, so each call overrides the live preset and the default
  // root.
  const provision = (fields: Partial<CapabilityProvision>) =>
    makeProvision({ ...liveProvision(), filesystemRoots: ["/work"], ...fields });
  expect(matchProvision(required, provision({ networkDomains: ["*.a.com"] }))).toMatchObject({
    code: "capability-mismatch",
    unmet: ["filesystem-root:/workshop", "network-domain:a.com", "process", "reviewed-manifest"],
  });
  // A null domain list covers every domain, so both domain items disappear from the unmet list.
  expect(matchProvision(required, provision({ networkDomains: null, process: true })).unmet).toEqual([
    "filesystem-root:/workshop",
    "reviewed-manifest",
  ]);
  // A requirement that doesn't say "required" lets any provision pass, but even then there must be
  // one.
  expect(matchProvision({ version: 1 }, provision({})).allowed).toBe(true);
  expect(matchProvision({ version: 1 }, null)).toMatchObject({ allowed: false, unmet: ["backend"] });
});

test.each([
  ["*", "a.com", true],
  ["*.a.com", "x.y.a.com", true],
  ["*.a.com", "a.com", false],
  ["*.a.com", "evila.com", false],
  ["A.com.", "https://a.com:8443/x", true],
  ["a.com", "a.com@b.com", false],
  ["", "", false],
])("the pattern %j and the domain %j: %s", (pattern, domain, expected) => {
  expect(domainMatches(pattern, domain)).toBe(expected);
});

test("a connector that must be confined starts only where it is", () => {
  const scope = { filesystem: "write-roots", network: "unchanged" } as const;
  const reason = "this kernel has no namespaces.";
  const policy: ConfinementPolicy = { filesystem: { writableRoots: ["/w"] }, enforcement: "required" };
  // The scope claims "write-roots" in both calls, so the level alone decides the outcome.
  const check = (level: "partial" | "unavailable") =>
    checkLaunchConfinement({ policy, enforcement: { level, backend: "x", reason, scope } });
  expect(check("partial").allowed).toBe(true);
  const refused = check("unavailable");
  expect(refused).toMatchObject({ allowed: false, code: "confinement-unavailable" });
  // The negated test narrows the type: only a refusal has a reason to pass on.
  expect(!refused.allowed && launchBlockedText(refused)).toBe(
    `blocked before launch: this connector requires filesystem confinement and ${reason}`,
  );
});

test("a stored provision is read back whole or not at all", () => {
  // Null and false are meaningful values here and must survive the round trip, unlike undefined.
  const stored = makeProvision({ ...watchProvision(), networkDomains: null, process: false });
  expect(validateProvision({ ...stored, backend: ` ${stored.backend} `, extra: 1 })).toEqual(stored);
  expect(() => validateProvision([])).toThrow("capability provision must be an object");
  // Each entry spoils one field of an otherwise valid provision, so that field alone causes the
  // refusal. "write-roots" is a known word, but contradicts the confinement "none" of the watch
  // preset.
  for (const broken of [
    { version: 2 },
    { backend: " " },
    { backend: 5 },
    { effects: ["fly"] },
    { filesystem: "write-roots" },
    { filesystemRoots: [""] },
    { filesystemRoots: [5] },
    { process: "yes" },
  ]) {
    expect(() => validateProvision({ ...stored, ...broken })).toThrow(
      "invalid versioned capability provision",
    );
  }
});
