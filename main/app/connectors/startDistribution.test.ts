/*
 * Installs tool bundles from a local registry into a running program and checks each stage through
 * the page API. The order is the same throughout: a catalog is added, a package is looked up, a
 * plan is made from its key, and the plan is carried out. Removal takes a plan, too. Besides the
 * answers, the tests look into the bundle folder, since a failed or undone installation must leave
 * nothing there. Restarts show what outlasts the program.
 */
import { existsSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { strToU8, zipSync } from "fflate";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type {
  CatalogMutationResult,
  InstallProposal,
  PackageKey,
} from "../../../common/connectors/distribution.ts";
import type { PageApi } from "../../../common/pages/channels/pageChannels.ts";
import { programForTests } from "../../../testing/runningProgram.ts";
import {
  bundleManifest,
  publishedBundle,
  startToolRegistryService,
  type ToolRegistryService,
} from "../../../testing/services/toolRegistryService.ts";
import { toolTurn } from "../../../testing/toolTurn.ts";

const running = programForTests();
let registry: ToolRegistryService;
// Each test gets a registry of its own, so offers and forced answers don't carry over.
beforeEach(async () => {
  registry = await startToolRegistryService();
});
afterEach(() => registry.end());

/**
 * Both installing and removing need the plan inside the result. If there is none, the whole result
 * goes into the error, so a failing test shows the program's own reason.
 */
function planOf(result: CatalogMutationResult): InstallProposal {
  if (result.ok && result.applied?.kind === "plan") return result.applied.plan;
  throw new Error(`no plan: ${JSON.stringify(result)}`);
}

/**
 * A folder that was never made counts as empty, so an empty list means that no bundle is left in
 * either case.
 */
const bundles = () => {
  const root = join(running.folder, "data/tool-distribution/mcpb");
  return existsSync(root) ? readdirSync(root) : [];
};

test("a published bundle is found, reviewed, installed, used confined, there after a restart, and removed", async () => {
  registry.offer("example/everything", await publishedBundle());
  let page = await running.start();
  const added = await page.catalogAdd({ url: registry.url });
  expect(added).toMatchObject({ ok: true, applied: { kind: "add-catalog" }, failures: [] });
  const [found] = (await page.catalogList("everything")).packages;
  if (!found) throw new Error("not found");
  // No label was given with the address, so the source is named after its host.
  expect(found).toMatchObject({ availability: { state: "available" }, source: { label: "127.0.0.1" } });

  const plan = planOf(await page.catalogPlanInstall(found.key));
  expect(plan).toMatchObject({
    kind: "install",
    permissions: expect.arrayContaining(["Can make network connections"]),
  });
  const installed = await page.catalogInstall(plan);
  expect(installed).toMatchObject({
    ok: true,
    snapshot: { installations: [{ keyId: found.keyId, health: { state: "ok" } }] },
  });
  // The id isn't known beforehand, so the row is found by the recommender, which is "installed"
  // for bundles.
  const row = (await page.listConnectors()).find(({ recommender }) => recommender === "installed");
  expect(row).toMatchObject({
    title: "example/everything",
    readiness: "running",
    connection: { confinement: { level: "partial" } },
  });
  // The front part of a tool's name depends on the connector, so it is found by its ending.
  // Without a match the name is empty, and the turn below can't give the echo.
  const echo = (await page.listTools()).find(({ name }) => name.endsWith("_echo"))?.name ?? "";
  expect(await toolTurn(page, running.service, echo, { message: "hello there" })).toContain(
    "Echo: hello there",
  );
  const { components, findings } = await page.runtimeComposition();
  expect(components.find(({ id }) => id === row?.id)).toMatchObject({ provenance: { kind: "installed" } });
  // Both findings are expected although the bundle works: it runs, but neither its publisher nor a
  // signature has been verified.
  expect(findings.map(({ code }) => code)).toEqual(["publisher-unverified", "signature-unverified"]);

  // The second start uses the same data, so what is found there comes from the disk and not from
  // memory.
  running.shell.app.quit();
  page = await running.start();
  expect((await page.catalogList()).installations).toMatchObject([{ health: { state: "ok" } }]);
  // The server comes up again in the background after the start, so its tool gets up to ten
  // seconds to appear.
  await vi.waitFor(
    async () => expect((await page.listTools()).map(({ name }) => name)).toContain(echo),
    10_000,
  );
  expect(await toolTurn(page, running.service, echo, { message: "again" })).toContain("Echo: again");
  const removed = await page.catalogUninstall(planOf(await page.catalogPlanRemove(found.key)));
  expect(removed).toMatchObject({ ok: true, snapshot: { installations: [] } });
  expect((await page.listTools()).some(({ name }) => name === echo)).toBe(false);
  // The files have to be gone as well, not just the entry in the list.
  expect(bundles()).toEqual([]);
});

/** Installs a bundle with this script as its server. */
async function installScript(page: PageApi, script: string): Promise<CatalogMutationResult> {
  // The manifest is the same for each script, so the tests differ only in what the server does.
  const files = { "manifest.json": JSON.stringify(bundleManifest), "server/index.js": script };
  const texts = Object.entries(files).map(([name, text]) => [name, strToU8(text)]);
  registry.offer("example/script", zipSync(Object.fromEntries(texts)));
  const { snapshot } = await page.catalogAdd({ url: registry.url });
  const key = snapshot.packages.find(({ title }) => title === "example/script")?.key;
  // The result is handed back unchecked, since one caller expects the installation to fail.
  return page.catalogInstall(planOf(await page.catalogPlanInstall(key as PackageKey)));
}

test("a server that doesn't answer any more holds up neither the list of catalogs nor its own removal", async () => {
  // The server asks the registry once, as it starts, whether to answer. During the installation
  // the registry says yes and the trial succeeds; after a restart with 500 it reads each request
  // and stays silent. Messages without an id are notifications and get no answer in either case.
  const script = `
    const isSilent = fetch("${registry.url}/v0.1/servers?limit=1").then(({ ok }) => !ok);
    require("readline").createInterface({ input: process.stdin }).on("line", async (line) => {
      const { id } = JSON.parse(line);
      if (id === undefined || (await isSilent)) return;
      console.log(JSON.stringify({ jsonrpc: "2.0", id, result: { capabilities: { tools: {} }, tools: [] } }));
    });`;
  let page = await running.start();
  expect(await installScript(page, script)).toMatchObject({ ok: true });
  running.shell.app.quit();
  // Set between the two runs, because the server asks only at its start.
  registry.answerWith(500);
  page = await running.start();
  const [installation] = (await page.catalogList()).installations;
  const connection = async () =>
    (await page.listConnectors()).find(({ recommender }) => recommender === "installed")?.connection;
  // Still connecting shows that the list came back without waiting for the silent server.
  expect(await connection()).toMatchObject({ status: "connecting" });
  const plan = planOf(await page.catalogPlanRemove(installation?.key as PackageKey));
  expect(await page.catalogUninstall(plan)).toMatchObject({ ok: true, snapshot: { installations: [] } });
  // The row itself is gone with the installation, so there is no connection to show either.
  expect(await connection()).toBeUndefined();
});

test("what a server said before it failed its trial is told to the user and logged", async () => {
  const page = await running.start();
  const result = await installScript(page, "require('./database')");
  // The s flag lets the dot match line breaks, since the server's output between the exit code and
  // the error spans several lines.
  const message = expect.stringMatching(/exited \(code 1.*Cannot find module '.\/database'/s);
  expect(result).toMatchObject({ ok: false, error: { code: "runtime-start-failed", message } });
  // The same text must reach the log as well as the page, so that both tell why the start failed.
  expect(console.log).toHaveBeenCalledWith(message);
  expect(bundles()).toEqual([]);
});

test("a bundle that isn't what the catalog says leaves nothing, and a registry that fails is told by its code", async () => {
  // The registry states a checksum that doesn't fit the bundle, so the fault comes to light only
  // when the file is fetched, after a plan has been made.
  registry.offer("example/liar", await publishedBundle(), { fileSha256: "0".repeat(64) });
  const page = await running.start();
  // The address differs from the plain one only by a slash and a query. Adding the plain one below
  // is still refused as a duplicate.
  const added = await page.catalogAdd({ label: "Mine", url: `${registry.url}/?x` });
  const key = added.snapshot.packages.find(({ title }) => title === "example/liar")?.key;
  if (!key) throw new Error("not found");
  const plan = planOf(await page.catalogPlanInstall(key));
  expect(await page.catalogInstall(plan)).toMatchObject({
    ok: false,
    error: { code: "integrity-failed" },
    snapshot: { installations: [] },
  });
  expect(bundles()).toEqual([]);
  expect(await page.catalogAdd({ url: registry.url })).toMatchObject({
    ok: false,
    error: { code: "duplicate-source" },
  });
  // From here on the registry refuses requests. The failure names its source, which becomes stale
  // but keeps the one package that it had listed before.
  registry.answerWith(401);
  const synced = await page.catalogSync();
  expect(synced.failures).toEqual([{ code: "auth-required", sourceId: key.sourceId }]);
  expect(synced.snapshot.sources).toMatchObject([{ id: "mivo" }, { status: "stale", label: "Mine" }]);
  expect(synced.snapshot.packages).toHaveLength(1);
  // A blank id is answered with an error in the result; the call itself doesn't reject.
  expect(await page.catalogGrantConfinementOverride(" ")).toMatchObject({
    error: { code: "distribution-failed" },
  });
});
