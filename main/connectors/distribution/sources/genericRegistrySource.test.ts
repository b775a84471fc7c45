/*
 * Checks the reading of a generic registry at three levels: one server record, the registry's
 * address, and the whole list of pages. Small builders make a valid record or page, and each case
 * changes just the part it is about. The listing tests hand GenericRegistrySource a fetch of their
 * own, so they need no network. Refusals are recognized by message for records and addresses, and
 * by code and source id for listings.
 */
import { expect, test } from "vitest";
import { GenericRegistrySource, type GenericRegistrySourceOptions } from "./genericRegistrySource.ts";
import { parseRegistryServer } from "./registryServer.ts";
import { normalizeRegistryUrl } from "./sourceConfig.ts";

/**
 * A record that passes as it stands. Fields in `more` replace these or are added to them.
 */
const server = (more: object = {}) => ({
  server: { name: "a.b/tool", description: "Does things", version: "1.0.0", ...more },
});
/**
 * The type is in capitals because the parser compares it without regard to case.
 */
const mcpb = (more: object = {}) => ({
  packages: [
    { registryType: "MCPB", identifier: "https://a.test/x.mcpb", transport: { type: "stdio" }, ...more },
  ],
});

// The last case nests 99 lists in a field that the parser doesn't otherwise read, so only the
// limit of 32 levels can refuse it.
test.each([
  ["a range", { version: "1.x" }],
  ["no namespace", { name: "tool" }],
  ["packages that are no list", { packages: {} }],
  ["a digest in capitals", mcpb({ fileSha256: "A".repeat(64) })],
  ["a bundle at no address", mcpb({ identifier: "x" })],
  ["a page with a password", { websiteUrl: "https://me:pw@a.test" }],
  ["a remote without an address", { remotes: [{ type: "sse" }] }],
  [
    "records in records without end",
    { websiteUrl: "https://a.test", more: JSON.parse(`${"[".repeat(99)}${"]".repeat(99)}`) },
  ],
])("a server with %s is refused", (_, more) => {
  // The message is checked too, so that an accidental TypeError in the parser wouldn't pass for a
  // refusal.
  expect(() => parseRegistryServer(server(more))).toThrow("does not match the Generic Registry");
});

test("no secret of a registry is kept", () => {
  // Nothing here says that it is secret; the name alone has to give it away.
  const environmentVariables = [
    { name: "API_KEY", description: "Yours", default: "leaked", choices: ["leaked"] },
  ];
  // The name "token" must win over its own isSecret: false, while the default of "region" has to
  // survive.
  const variables = { token: { isSecret: false, value: "leaked" }, region: { default: "eu" } };
  const release = parseRegistryServer(
    server({
      ...mcpb({ environmentVariables }),
      remotes: [{ type: "sse", url: "{host}/sse", variables }],
      repository: { url: "https://a.test", source: "git", accessToken: "leaked" },
    }),
  );
  expect(JSON.stringify(release)).not.toContain("leaked");
  expect(release.packages[0]?.environmentVariables).toEqual([
    { name: "API_KEY", description: "Yours", isSecret: true },
  ]);
  expect(release.remotes[0]?.variables).toEqual({ token: { isSecret: true }, region: { default: "eu" } });
});

test("a bundle at an unsafe address is listed, but can't be installed", () => {
  // Each address fails for another reason: plain HTTP to a host that isn't loopback, a query, and
  // a user with a password. All three parse as URLs, unlike the "x" above, which gets the whole
  // server refused.
  for (const identifier of ["http://a.test/x", "https://a.test/x?y", "https://me:pw@a.test/x"]) {
    expect(parseRegistryServer(server(mcpb({ identifier }))).packages).toEqual([
      expect.objectContaining({ identifier: "", unsupported: "unsafe-artifact-identifier" }),
    ]);
  }
});

// Null stands for an address that must be refused.
test.each([
  ["https://a.test", "https://a.test/v0.1/servers"],
  ["https://a.test/v0.1/servers/?a#b", "https://a.test/v0.1/servers"],
  ["https://a.test/api/v0.1", "https://a.test/api/v0.1/servers"],
  ["http://127.0.0.1:8/api", "http://127.0.0.1:8/api/v0.1/servers"],
  ["http://a.test", null],
  ["https://me:pw@a.test", null],
  ["a.test", null],
])("the registry %s", (text, url) => {
  if (url) expect(normalizeRegistryUrl(text)).toBe(url);
  else expect(() => normalizeRegistryUrl(text)).toThrow("Generic Registry URL");
});

/** Lists the pages one after another, by the cursors that they name. */
function registryOf(pages: unknown[], more: Partial<GenericRegistrySourceOptions> = {}) {
  // Pages are handed out in order, whatever cursor the request names.
  let next = 0;
  const fetch = async () => Response.json(pages[next++]);
  return new GenericRegistrySource({ id: "r", baseUrl: "https://a.test", fetch, ...more });
}
/**
 * Without a cursor, JSON leaves nextCursor out, which ends the list just as "" does.
 */
const page = (nextCursor?: unknown, ...servers: unknown[]) => ({ servers, metadata: { nextCursor } });

test("a registry is read page by page, and servers that can't be read are counted", async () => {
  // The bare {} on the second page is the one that counts as rejected.
  const source = registryOf([page("2", server()), page("", {}, server({ name: "a/other" }))]);
  expect(await source.list()).toMatchObject({
    releases: [{ name: "a.b/tool" }, { name: "a/other" }],
    rejectedRecords: 1,
  });
});

// In the first case the second page names "2" again, so the listing stops before the third page.
// With maxPages at 1 the first page is read, and its cursor leads to the error instead of a second
// request.
test.each<[string, unknown[], Partial<GenericRegistrySourceOptions>, string]>([
  ["goes round in circles", [page("2"), page("2"), page()], {}, "invalid-schema"],
  ["has a cursor that is none", [page(42)], {}, "invalid-schema"],
  ["lists nothing that can be read", [page("", {})], {}, "invalid-schema"],
  ["never ends", [page("2"), page("3")], { maxPages: 1 }, "invalid-schema"],
  ["sends too much", [page("", server())], { maxBytes: 10 }, "invalid-schema"],
  ["doesn't answer", [], { fetch: () => Promise.reject(new Error("no")) }, "unreachable"],
  ["wants a sign-in", [], { fetch: async () => new Response("", { status: 401 }) }, "auth-required"],
])("a registry that %s", async (_, pages, more, code) => {
  await expect(registryOf(pages, more).list()).rejects.toMatchObject({ code, sourceId: "r" });
});
