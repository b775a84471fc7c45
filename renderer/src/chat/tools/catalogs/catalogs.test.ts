import { expect, test } from "vitest";
import {
  type CatalogMutationResult,
  type CatalogView,
  emptyCatalogView,
  type ListedPackage,
} from "../../../../../common/connectors/distribution.ts";
import { fakeMain } from "../../../../../testing/fakeMain.ts";
import { createCatalogs, shownCatalogs } from "./catalogs.ts";
import {
  catalogResultText,
  type InstalledConnection,
  type ListedInstallation,
  orphanState,
  packageState,
  versionText,
} from "./catalogWords.ts";

const snapshot = emptyCatalogView;
/**
 * The code ends up in both the code and the message, so a test can tell the store's own wording in
 * `notice` from the refusal's words in `reason`.
 */
const failed = (code: string): CatalogMutationResult => ({
  ok: false,
  error: { code, message: `Because of ${code}` },
  failures: [],
  snapshot,
});
/**
 * `kind` sends confirm to `catalogInstall` rather than `catalogUninstall`, and `keyId` becomes the
 * store's `busy` while it runs.
 */
const plan = { id: "p", kind: "install", keyId: "k" };

test("a review stays open until its change went well, and what was typed until it was taken", async () => {
  const answers: CatalogMutationResult[] = [];
  // One queue serves all three requests: whichever is called next takes the oldest answer. Answers
  // must therefore be pushed in the order in which the store will ask.
  const answer = () => answers.shift();
  const { api, called } = fakeMain({
    catalogAdd: answer,
    catalogPlanInstall: answer,
    catalogInstall: answer,
  });
  let installed = 0;
  const catalogs = createCatalogs(api, () => installed++);
  catalogs.type({ url: " http://a.test " });
  answers.push(failed("invalid-source"));
  await catalogs.add();
  expect(called("catalogAdd")).toEqual([[{ url: "http://a.test" }]]);
  expect(catalogs.store.get()).toMatchObject({
    form: { url: " http://a.test " },
    notice: expect.stringMatching(/^Use an HTTPS/),
    reason: "Because of invalid-source",
    busy: "",
  });
  const done = { ok: true as const, failures: [], snapshot };
  // The plan takes the first answer and the confirm after it takes the second, which refuses the
  // change.
  answers.push({ ...done, applied: { kind: "plan", plan } } as never, failed("proposal-stale"));
  await catalogs.plan("install", { key: { sourceId: "a", kind: "mcp", name: "b" }, keyId: "k" });
  await catalogs.confirm();
  expect(catalogs.store.get()).toMatchObject({
    review: plan,
    notice: expect.stringContaining("changed after"),
  });
  // No second plan is asked for here: the refused confirm left the review in the store, so
  // confirming again is enough.
  answers.push({ ...done, applied: null });
  await catalogs.confirm();
  expect(catalogs.store.get()).toMatchObject({
    review: null,
    notice: "Tool installed and connected.",
    reason: "",
  });
  // Adding, planning and the refused confirm don't count; the one confirm that went well does.
  expect(installed).toBe(1);
});

test("only catalogs of others are listed, with what is installed and in none of them", () => {
  // The key id equals the name, so the expected lists below read as names.
  const offered = (type: string, name: string) => ({
    keyId: name,
    key: { name },
    title: name,
    description: "",
    source: { type, label: "" },
  });
  // "own" is both offered and installed, so it is no orphan, although as a built-in package it
  // isn't listed either. "gone" is installed but among no packages, which makes it one.
  const view = {
    ...snapshot,
    sources: [
      { id: "mivo", label: "Mivo", type: "builtin" },
      { id: "a", label: "Mine", type: "generic-registry", error: { code: "not-synced" } },
    ],
    packages: [offered("builtin", "own"), offered("generic-registry", "theirs")],
    installations: [offered("builtin", "own"), offered("generic-registry", "gone")],
  } as unknown as CatalogView;
  const names = (search: string) => {
    const { sources, packages, orphans } = shownCatalogs(view, search);
    return [
      sources.map(({ id }) => id),
      packages.map(({ keyId }) => keyId),
      orphans.map(({ keyId }) => keyId),
    ];
  };
  expect(names("")).toEqual([["a"], ["theirs"], ["gone"]]);
  // The search is trimmed and lowercased to "the", which is found in "theirs" but in neither
  // "Mine" nor "gone".
  expect(names(" THE ")).toEqual([[], ["theirs"], []]);
  // A source is also found by the code of its error, here "not-synced".
  expect(names("synced")).toEqual([["a"], [], []]);
});

test("catalogs that couldn't be read are counted", () => {
  const failures = [{ code: "unreachable", sourceId: "a" }];
  expect(catalogResultText({ ok: true, applied: null, failures, snapshot }, "Done.")).toBe(
    "Done. 1 source could not refresh.",
  );
});

test("the card of an installed tool tells how it is doing now, and of both versions", () => {
  const offered = { availability: { state: "available" }, version: "2.0.0" } as ListedPackage;
  const installed = (state: string) =>
    ({ health: { state, code: "integrity-failed" }, version: "1.0.0" }) as ListedInstallation;
  const connection = (status: string) => ({ status, error: "No bwrap" }) as InstalledConnection;
  expect(packageState(offered).action).toBe("install");
  // Each row gives the installation's state, the connection's status, and the badge and text
  // expected of them. The first row has trouble on both sides and expects the damage to be told,
  // not the failed connection.
  for (const [state, status, badge, text] of [
    ["damaged", "error", "needs repair", "failed verification (integrity-failed)"],
    ["ok", "error", "connection error", "not connected (runtime-start-failed). No bwrap"],
    ["error", "connected", "installed", "installed and connected."],
    ["ok", "connecting", "installed", "MCPB installed."],
  ] as const) {
    const shown = packageState(offered, installed(state), connection(status));
    expect(shown).toMatchObject({ badge, text: expect.stringContaining(text), action: "remove" });
  }
  expect(orphanState(installed("ok"), connection("error")).text).toContain(
    "unavailable (runtime-start-failed)",
  );
  // The installed version is named only where it differs from the offered one.
  expect(versionText(offered, installed("ok"))).toBe("Version 2.0.0, installed 1.0.0");
  expect(versionText(offered, { ...installed("ok"), version: "2.0.0" })).toBe("Version 2.0.0");
});
