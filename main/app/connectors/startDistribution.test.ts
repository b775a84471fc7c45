import { existsSync, mkdirSync, readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { CatalogMutationResult, InstallProposal } from "../../../common/connectors/distribution.ts";
import type { PageApi } from "../../../common/pages/channels/pageChannels.ts";
import { type ModelService, startModelService } from "../../../testing/modelService.ts";
import { temporaryFolder } from "../../../testing/temporaryFolder.ts";
import { createTestShell, type TestShell } from "../../../testing/testShell.ts";
import {
  publishedBundle,
  startToolRegistryService,
  type ToolRegistryService,
} from "../../../testing/toolRegistryService.ts";
import { toolTurn } from "../../../testing/toolTurn.ts";
import { runProgram } from "../program.ts";

let folder: string;
let service: ModelService;
let registry: ToolRegistryService;
let shell: TestShell;

beforeEach(async () => {
  vi.spyOn(console, "log").mockReturnValue();
  folder = temporaryFolder();
  for (const name of ["home", "data"]) mkdirSync(join(folder, name));
  writeFileSync(join(folder, "data/settings.json"), '{"onboarded": true}');
  service = await startModelService();
  registry = await startToolRegistryService();
});

afterEach(async () => {
  shell.app.quit();
  vi.restoreAllMocks();
  await Promise.all([service.close(), registry.end()]);
});

async function started(): Promise<PageApi> {
  shell = createTestShell({ folders: { home: join(folder, "home"), logs: join(folder, "logs") } });
  const env = {
    PATH: process.env.PATH,
    MORVANE_MIVO_USER_DATA: join(folder, "data"),
    MORVANE_BASE_URL: service.baseUrl,
    MORVANE_API_KEY: "test-key",
  };
  runProgram(shell, env, {});
  shell.fire("ready");
  const window = shell.windowOf("chat");
  if (!window) throw new Error("There is no chat window.");
  await new Promise((resolve) => window.on("pageLoaded", () => resolve(null)));
  return shell.page(window);
}

function planOf(result: CatalogMutationResult): InstallProposal {
  if (result.ok && result.applied?.kind === "plan") return result.applied.plan;
  throw new Error(`no plan: ${JSON.stringify(result)}`);
}

const bundles = () => {
  const root = join(folder, "data/tool-distribution/mcpb");
  return existsSync(root) ? readdirSync(root) : [];
};

test("a published bundle is found, reviewed, installed, used confined, there after a restart, and removed", async () => {
  registry.offer("example/everything", await publishedBundle());
  let page = await started();
  const added = await page.catalogAdd({ url: registry.url });
  expect(added).toMatchObject({ ok: true, applied: { kind: "add-catalog" }, failures: [] });
  const [found] = (await page.catalogList("everything")).packages;
  if (!found) throw new Error("not found");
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
  const row = (await page.listConnectors()).find(({ recommender }) => recommender === "installed");
  expect(row).toMatchObject({
    title: "example/everything",
    readiness: "running",
    connection: { confinement: { level: "partial" } },
  });
  const echo = (await page.listTools()).find(({ name }) => name.endsWith("_echo"))?.name ?? "";
  expect(await toolTurn(page, service, echo, { message: "hello there" })).toContain("Echo: hello there");
  const { components, findings } = await page.runtimeComposition();
  expect(components.find(({ id }) => id === row?.id)).toMatchObject({ provenance: { kind: "installed" } });
  expect(findings.map(({ code }) => code)).toEqual(["publisher-unverified", "signature-unverified"]);

  shell.app.quit();
  page = await started();
  expect((await page.catalogList()).installations).toMatchObject([{ health: { state: "ok" } }]);
  expect(await toolTurn(page, service, echo, { message: "again" })).toContain("Echo: again");
  const removed = await page.catalogUninstall(planOf(await page.catalogPlanRemove(found.key)));
  expect(removed).toMatchObject({ ok: true, snapshot: { installations: [] } });
  expect((await page.listTools()).some(({ name }) => name === echo)).toBe(false);
  expect(bundles()).toEqual([]);
});

test("a bundle that isn't what the catalog says leaves nothing, and a registry that fails is told by its code", async () => {
  registry.offer("example/liar", await publishedBundle(), { fileSha256: "0".repeat(64) });
  const page = await started();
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
  registry.answerWith(401);
  const synced = await page.catalogSync();
  expect(synced.failures).toEqual([{ code: "auth-required", sourceId: key.sourceId }]);
  expect(synced.snapshot.sources).toMatchObject([{ id: "mivo" }, { status: "stale", label: "Mine" }]);
  expect(synced.snapshot.packages).toHaveLength(1);
  expect(await page.catalogGrantConfinementOverride(" ")).toMatchObject({
    error: { code: "distribution-failed" },
  });
});
