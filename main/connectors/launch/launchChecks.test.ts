/*
 * Pins down the checks that come before and after a connector's start: which domains can be
 * enforced, which declared runtimes are refused, where a program is found and when a server no
 * longer fits its contract. The cases are plain tables and objects, and the search for programs
 * gets its platform, environment and files passed in, so neither Windows nor real files are
 * needed. Many rows hold an input that would pass one check and must fail at another, so the order
 * of the checks is tested too.
 */
import { describe, expect, test } from "vitest";
import type { ConnectorCatalogEntry } from "../../../common/connectors/connectorEntry.ts";
import { detectContractDrift, perCallRuntimeProblem, resolveExecutable } from "./launchChecks.ts";
import { normalizeReviewedDomain, reviewedNetworkPolicy } from "./reviewedDomains.ts";

// Between them the rows show trimming, lower case, the dropped final dot, the kept "*.", the ASCII
// form of an umlaut and that a single label is enough.
test.each([
  [" *.Example.COM. ", "*.example.com"],
  ["münchen.example", "xn--mnchen-3ya.example"],
  ["localhost", "localhost"],
])("the reviewed domain %s reads %s", (value, domain) => {
  expect(normalizeReviewedDomain(value)).toBe(domain);
});

// Each fails for its own reason: "*." leaves nothing behind the wildcard, "*.10.0.0.1" leaves an
// address, and "0x7f.1" looks like two labels but is converted to 127.0.0.1. The 7 isn't text at
// all.
test.each([
  "",
  "*",
  "*.",
  "a.*.com",
  "127.0.0.1",
  "*.10.0.0.1",
  "0x7f.1",
  "a.com:443",
  "https://a.com",
  "a b.com",
  "-a.com",
  7,
])("%s is no domain", (value) => {
  expect(() => normalizeReviewedDomain(value)).toThrow(`invalid reviewed network domain: ${value}`);
});

// "A.com" and "a.com" must merge into one, and an entry that names no domains adds nothing as long
// as another does.
test("a network policy needs domains that can be enforced", () => {
  const entries = {
    one: { networkDomains: ["b.com", "a.com"] },
    two: { networkDomains: ["A.com"] },
    three: {},
  };
  expect(reviewedNetworkPolicy(entries).domains).toEqual(["a.com", "b.com"]);
  // Gives back the policy itself when nothing is thrown, so an unexpected success shows up as a
  // difference in the comparison.
  const codeOf = (manifest: unknown) => {
    try {
      return reviewedNetworkPolicy(manifest);
    } catch (error) {
      return (error as { code: string }).code;
    }
  };
  // An entry without the field only lacks domains, while null asks for any host; the two must end
  // in different codes.
  expect(
    [
      undefined,
      { one: {} },
      { one: 1 },
      { one: { networkDomains: "a.com" } },
      { one: { networkDomains: null } },
    ].map(codeOf),
  ).toEqual([
    "missing-domain-policy",
    "missing-domain-policy",
    "invalid-domain",
    "invalid-domain",
    "unbounded-domain-policy",
  ]);
});

// The third row is stateless and still refused, because being remote is checked first. The lone
// "s" and "c" at the end tell apart the two messages that share a prefix.
test.each<[Pick<ConnectorCatalogEntry, "mcpRuntime" | "run">, boolean, string | null]>([
  [{}, true, null],
  [{ mcpRuntime: { execution: "sometimes" as "per-call" } }, false, "per-call-runtime-contract-invalid"],
  [
    { mcpRuntime: { execution: "per-call", state: "stateless" } },
    true,
    "per-call-state-handoff-unsupported: s",
  ],
  [{ mcpRuntime: { execution: "per-call" } }, false, "per-call-state-handoff-unsupported: c"],
  [
    { mcpRuntime: { execution: "per-call", state: "stateless" }, run: {} },
    false,
    "per-call-confinement-required",
  ],
  [{ mcpRuntime: { execution: "per-call", state: "stateless" }, run: { confinement: {} } }, false, null],
])("a declared runtime %j (remote: %s) gives %s", (connector, isRemote, problem) => {
  // A null problem stays null and is compared as such; a text needs only to occur in the result.
  expect(perCallRuntimeProblem(connector, isRemote)).toEqual(problem && expect.stringContaining(problem));
});

describe("a program is looked for", () => {
  // Only the listed paths exist.
  const look = (command: string, platform: NodeJS.Platform, present: string[], env: NodeJS.ProcessEnv) =>
    resolveExecutable(command, { platform, env, home: "/home/me", exists: (path) => present.includes(path) });

  test("on Windows in each folder with all its endings, the bare name last", () => {
    // The variable is spelled "Path" and has an empty folder in the middle; neither may disturb
    // the search. Without PATHEXT the default endings apply.
    const env = { Path: "C:\\a;;C:\\b" };
    // The folder outranks the ending: npx.cmd in the first folder wins over npx.exe in the second,
    // and over the bare npx beside it.
    expect(look("npx", "win32", ["C:\\b\\npx.exe", "C:\\a\\npx", "C:\\a\\npx.cmd"], env)).toBe(
      "C:\\a\\npx.cmd",
    );
    // A name with an extension gets no other added, so x.js.exe is passed over.
    expect(look("x.js", "win32", ["C:\\a\\x.js.exe", "C:\\b\\x.js"], env)).toBe("C:\\b\\x.js");
  });

  test("elsewhere as it is called, at last among the user's .NET tools", () => {
    const env = { PATH: "/bin:/usr/bin" };
    expect(look("uv", "linux", ["/usr/bin/uv"], env)).toBe("/usr/bin/uv");
    expect(look("uv", "linux", ["/home/me/.dotnet/tools/uv"], env)).toBe("/home/me/.dotnet/tools/uv");
    // An absolute path that doesn't exist is not looked for elsewhere, even if a program of that
    // name is in PATH.
    expect(look("/opt/uv", "linux", ["/usr/bin/uv"], env)).toBeNull();
  });
});

test("a server drifts from its contract by any difference but a trailing .0", () => {
  const contract = {
    server: "relay",
    packageVersion: "0.3",
    protocolVersion: "2025-06-18",
    tools: ["b", "a"],
  };
  // In another order than in the contract, which must not count as a drift.
  const tools = [{ name: "a" }, { name: "b" }];
  const reported = { serverInfo: { name: "relay", version: "0.3.0" }, protocolVersion: "2025-06-18" };
  expect(detectContractDrift(contract, tools, reported)).toBeNull();
  // Without a list of tools the contract isn't checked at all, so even the wrong server name
  // passes.
  expect(detectContractDrift({ server: "other" }, tools, reported)).toBeNull();
  expect(detectContractDrift(contract, [...tools, { name: "c" }], reported)).toMatchObject({
    expected: ["a", "b"],
    actual: ["a", "b", "c"],
  });
  const other = { ...reported, serverInfo: { name: "relay", version: "0.3.1" } };
  // Version "0.3" accepts "0.3" and "0.3.0" and nothing else.
  expect(detectContractDrift(contract, tools, other)).toMatchObject({ reportedPackageVersion: "0.3.1" });
  // A contract that pins a protocol isn't met by a server that reports none.
  expect(detectContractDrift(contract, tools, { ...reported, protocolVersion: null })).not.toBeNull();
});
