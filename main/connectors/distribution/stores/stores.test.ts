/*
 * Checks the stores of catalogs against real files in a temporary folder. Two instances on one
 * path play two programs, so whatever one learns of the other goes through the file and its lock.
 * The expected text and digest are computed here with plain `JSON.stringify`, independently of the
 * code that works in pieces.
 */
import { createHash } from "node:crypto";
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { CatalogSnapshot } from "../../../../common/connectors/distribution.ts";
import { temporaryFolder } from "../../../../testing/temporaryFolder.ts";
import { CatalogSnapshotCache } from "./catalogSnapshotCache.ts";
import { CatalogSourceStore } from "./catalogSourceStore.ts";

const snapshot = (generation: number): CatalogSnapshot => ({
  schemaVersion: 1,
  generation,
  publishedAt: "2026-01-01T00:00:00.000Z",
  sources: [],
  packages: [],
});

test("two programs publish one after another, and a catalog that somebody changed counts for none", async () => {
  const file = join(temporaryFolder(), "new/catalog.json");
  const [one, other] = [new CatalogSnapshotCache(file), new CatalogSnapshotCache(file)];
  expect(await one.read()).toBeNull();
  await one.publish(snapshot(5));
  // A generation has to be higher than the stored one; 5 after 5 is stale.
  await expect(other.publish(snapshot(5))).rejects.toMatchObject({ code: "stale-snapshot" });
  await other.publish(snapshot(6));
  expect(await one.read()).toEqual(snapshot(6));
  // The lock names this very process, which is alive, so publishing is refused.
  writeFileSync(`${file}.lock`, JSON.stringify({ pid: process.pid, createdAt: Date.now(), token: "x" }));
  await expect(one.publish(snapshot(7))).rejects.toThrow("Another catalog publisher is active");
  // No running process is expected to have so high an ID, so the lock counts as left behind
  // although it is new.
  writeFileSync(`${file}.lock`, JSON.stringify({ pid: 2 ** 30, createdAt: Date.now(), token: "x" }));
  // The digest no longer fits the text. If the 9 counted, publishing 7 below would be stale.
  writeFileSync(file, readFileSync(file, "utf8").replace('"generation": 6', '"generation": 9'));
  expect(await one.read()).toBeNull();
  await one.publish(snapshot(7));
  expect(await other.read()).toEqual(snapshot(7));
});

test("a large catalog is stored as one text, though it is written and read in pieces", async () => {
  const file = join(temporaryFolder(), "catalog.json");
  // The description imitates the line breaks and braces by which `parseSnapshotText` finds
  // entries; JSON escapes the breaks, so they must not match. The "é" takes two bytes, which tells
  // byte offsets from character offsets.
  const offered = (at: number) => ({
    keyId: `${at}`,
    description: `é\n      }\n      {"packages": []`.repeat(9),
    packages: [{ registryType: "npm", at }, {}],
    remotes: [],
  });
  // The descriptions alone make about 945,000 characters, more than three pieces of 262,144.
  const large = {
    ...snapshot(1),
    sources: [{ id: "a", label: "A", type: "x", status: "fresh", syncedAt: null }],
    packages: Array.from({ length: 3000 }, (_, at) => offered(at)),
  } as unknown as CatalogSnapshot;
  await new CatalogSnapshotCache(file).publish(large);
  const digest = createHash("sha256").update(JSON.stringify(large)).digest("hex");
  const stored = { snapshot: large, integrity: { algorithm: "sha256", digest } };
  expect(readFileSync(file, "utf8")).toBe(`${JSON.stringify(stored, null, 2)}\n`);
  expect(await new CatalogSnapshotCache(file).read()).toEqual(large);
  // Without indentation no entry is found, and the whole text is parsed at once.
  writeFileSync(file, JSON.stringify(stored));
  expect(await new CatalogSnapshotCache(file).read()).toEqual(large);
});

test("a catalog is added once, under the user's name or that of its host", () => {
  const store = new CatalogSourceStore(join(temporaryFolder(), "sources.json"));
  const { id } = store.add({ url: "https://a.test/?x" });
  expect(store.list()).toMatchObject([{ label: "a.test", url: "https://a.test/v0.1/servers" }]);
  // Both addresses come down to the same `/v0.1/servers`, so the second is a duplicate.
  expect(() => store.add({ url: "https://a.test/v0.1", label: "Mine" })).toThrow("already configured");
  expect(() => store.add({ url: "https://b.test", label: "x".repeat(81) })).toThrow("too long");
  expect(() => store.remove("b")).toThrow("not configured");
  store.remove(` ${id.toUpperCase()} `);
  expect(store.list()).toEqual([]);
});
