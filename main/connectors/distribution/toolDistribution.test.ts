/*
 * Runs the whole distribution against a registry service started for each test and a temporary
 * folder. `withCatalog` adds the registry as a catalog and syncs it, after which the tests plan,
 * install and remove. Calling `distributionIn` again on the same folder plays a restart: the new
 * instance knows only what reached the disk. Failures are brought about by replaced runtime
 * functions, changed files, a server that stays silent, or a child process that is killed.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { cpSync, readdirSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { strToU8, zipSync } from "fflate";
import { rolldown } from "rolldown";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { distributionIn, installFirst, removeFirst } from "../../../testing/distributionInstall.ts";
import {
  bundleManifest,
  startToolRegistryService,
  type ToolRegistryService,
} from "../../../testing/services/toolRegistryService.ts";
import { temporaryFolder } from "../../../testing/temporaryFolder.ts";
import type { DistributionRuntime } from "./distributionRuntime.ts";
import { DistributionError } from "./keys/distributionError.ts";

/**
 * The same bytes are offered again in later steps, so that a renewed offer equals the one that was
 * reviewed.
 */
const bundle = zipSync({
  "manifest.json": strToU8(JSON.stringify(bundleManifest)),
  "server/index.js": strToU8("process.stdin.resume()"),
});

let folder: string;
let registry: ToolRegistryService;
// The registry must offer the tool before `withCatalog` syncs, or the catalog would list nothing
// to install.
beforeEach(async () => {
  folder = temporaryFolder();
  registry = await startToolRegistryService();
  registry.offer("a/tool", bundle);
});
afterEach(() => registry.end());

/**
 * `runtime` replaces single functions of the runtime.
 */
async function withCatalog(runtime?: Partial<DistributionRuntime>) {
  const distribution = distributionIn(folder, runtime);
  await distribution.apply({ kind: "add-catalog", source: { url: registry.url } });
  await distribution.sync();
  return distribution;
}

const failing = () => Promise.reject(new DistributionError("runtime-start-failed", "no"));
const bundles = () => readdirSync(join(folder, "mcpb"));

// In the last case undoing fails as well. The code then tells of the failed rollback instead of
// the first failure, but the installation must be gone all the same.
test.each<[string, Partial<DistributionRuntime>, string]>([
  ["doesn't pass its trial", { healthCheck: failing }, "runtime-start-failed"],
  ["doesn't come up", { activate: failing }, "runtime-start-failed"],
  ["can't be taken back", { activate: failing, deactivate: failing }, "rollback-failed"],
])("a bundle that %s isn't installed", async (_, runtime, code) => {
  const distribution = await withCatalog(runtime);
  await expect(installFirst(distribution)).rejects.toMatchObject({ code });
  // Three places are checked: the view in memory, the folder of bundles, and what a restarted
  // instance reads from the disk.
  expect((await distribution.list()).installations).toEqual([]);
  expect(bundles()).toEqual([]);
  expect((await distributionIn(folder).list()).installations).toEqual([]);
});

test("only what was reviewed is installed, and only once", async () => {
  const distribution = await withCatalog();
  // The query is in capitals on purpose: the search ignores case.
  const [ref] = (await distribution.list("A/TOOL")).packages.map(({ key }) => key);
  const first = await distribution.plan({ kind: "install", ref });
  // A second plan for the same package takes the place of the first, whose ID is then no longer
  // found.
  const second = await distribution.plan({ kind: "install", ref });
  // A plan can be passed as the intent itself, since it carries `kind` and `id`, and `apply` takes
  // `id` when there is no `planId`.
  await expect(distribution.apply(first)).rejects.toMatchObject({ code: "proposal-expired" });
  registry.offer("a/tool", bundle, { version: "1.0.1" });
  await distribution.sync();
  // Emptied after the sync, so that the check below proves that the stale plan was refused before
  // anything was fetched.
  registry.requests.length = 0;
  await expect(distribution.apply(second)).rejects.toMatchObject({ code: "proposal-stale" });
  expect(registry.requests).toEqual([]);
  // With the old offer back, the second plan fits again; its refusal didn't use it up.
  registry.offer("a/tool", bundle);
  await distribution.sync();
  await distribution.apply(second);
  await expect(distribution.plan({ kind: "install", ref })).rejects.toMatchObject({
    code: "already-installed",
  });
  // The number 7 gets past the check for a missing plan and is refused further on, whereas an
  // intent with no plan at all is unsupported.
  await expect(distribution.apply({ kind: "install", planId: 7 })).rejects.toMatchObject({
    code: "approval-required",
  });
  await expect(distribution.apply({ kind: "install" })).rejects.toMatchObject({ code: "unsupported-intent" });
});

test("pages are told no more than the beginning of what a registry says", async () => {
  // The version has 1,000,002 characters, of which the view shows the first 1000.
  registry.offer("a/tool", bundle, { version: `1.${"0".repeat(1_000_000)}` });
  const { packages } = await (await withCatalog()).list();
  expect(packages.map(({ version }) => version.length)).toEqual([1000]);
});

test("a catalog keeps what it listed while it can't be read, and takes it along when it is removed", async () => {
  const distribution = await withCatalog();
  await installFirst(distribution);
  registry.answerWith(500);
  // The only catalog failed, so the sync rejects. It resolves with a list of failures when another
  // catalog could be read, as in the next test.
  await expect(distribution.sync()).rejects.toMatchObject({
    code: "sync-failed",
    failures: [{ code: "http-error" }],
  });
  const [source] = (await distribution.list()).sources;
  expect(source).toMatchObject({ status: "fresh" });
  // A sync that is under way can't bring it back.
  registry.answerWith(200);
  // Not awaited: the removal is asked for while the sync is under way. Before publishing, the sync
  // leaves out listings whose source is no longer configured.
  const syncing = distribution.sync();
  await distribution.apply({ kind: "remove-catalog", sourceId: source?.id });
  await syncing;
  // The installation outlives its catalog, also after a restart.
  const after = await distributionIn(folder).list();
  expect(after).toMatchObject({
    generation: 3,
    sources: [],
    packages: [],
    installations: [{ title: "a/tool" }],
  });
});

test("a catalog that doesn't answer holds up no installation", async () => {
  const distribution = await withCatalog();
  // Accepts connections but never answers, since it has no request handler.
  const silent = createServer().listen(0, "127.0.0.1");
  await once(silent, "listening");
  const url = `http://127.0.0.1:${(silent.address() as AddressInfo).port}`;
  await distribution.apply({ kind: "add-catalog", source: { url } });
  const onSynced = vi.fn();
  const syncing = distribution.sync().then(onSynced);
  // Only now is the sync surely waiting for an answer. Without this the installation might be over
  // before the catalog was asked.
  await once(silent, "request");
  await installFirst(distribution);
  expect(onSynced).not.toHaveBeenCalled();
  silent.close();
  // `close` only stops new connections; ending the open ones is what makes the pending request
  // fail.
  silent.closeAllConnections();
  await syncing;
  expect(onSynced).toHaveBeenCalledWith([{ code: "unreachable", sourceId: expect.any(String) }]);
});

test("the user's word lets a bundle run unconfined, outlasts a restart and can be taken back", async () => {
  const told: unknown[] = [];
  // Notes who granted the override for each entry, and the `allowBlocked` of each call.
  const activate: DistributionRuntime["activate"] = async (entries, { allowBlocked } = {}) => {
    told.push([entries.map(({ confinementOverride }) => confinementOverride?.grantedBy), allowBlocked]);
  };
  await installFirst(await withCatalog());
  // A new instance with the recording `activate`, so the installation above leaves no entry in
  // `told`.
  const distribution = distributionIn(folder, { activate });
  const keyId = (await distribution.list()).installations[0]?.keyId ?? "";
  await expect(distribution.grantConfinementOverride(keyId, " ")).rejects.toMatchObject({
    code: "invalid-confinement-override",
  });
  await expect(distribution.revokeConfinementOverride("x")).rejects.toMatchObject({
    code: "installation-not-found",
  });
  await distribution.grantConfinementOverride(keyId, " me ");
  const next = distributionIn(folder, { activate });
  await next.revokeConfinementOverride(keyId);
  // In order: the start, the grant, the start after the restart, and the revocation. The two
  // refused calls in between left no entry. The name is stored without its blanks.
  expect(told).toEqual([
    [[undefined], undefined],
    [["me"], false],
    [["me"], undefined],
    [[undefined], true],
  ]);
  // Here `activate` fails for the grant and again for going back, hence the code. The disk must
  // still hold the state from before the grant.
  const failingNext = distributionIn(folder, { activate: failing });
  await expect(failingNext.grantConfinementOverride(keyId, "me")).rejects.toMatchObject({
    code: "rollback-failed",
  });
  expect((await distributionIn(folder).list()).installations[0]).not.toHaveProperty("confinementOverride");
});

test("what can't be read isn't overwritten, and what was changed isn't started", async () => {
  const activate = vi.fn(async () => {});
  await installFirst(await withCatalog());
  const [package_] = bundles();
  const [version] = readdirSync(join(folder, "mcpb", package_ ?? ""));
  const script = join(folder, "mcpb", package_ ?? "", version ?? "", "server/index.js");
  // The file no longer matches what was installed, so the restarted instance reports damage and
  // must not activate it.
  writeFileSync(script, "evil()");
  const changed = distributionIn(folder, { activate });
  expect((await changed.list()).installations).toMatchObject([
    { health: { state: "damaged", code: "integrity-failed" } },
  ]);
  expect(activate).not.toHaveBeenCalled();
  // A damaged bundle can still be removed, files included.
  await removeFirst(changed);
  expect(bundles()).toEqual([]);

  // The empty proposal isn't valid and `installations` is missing, so the store refuses the file.
  writeFileSync(join(folder, "installations.json"), '{"schemaVersion": 1, "proposals": [{}]}');
  const broken = distributionIn(folder);
  expect((await broken.list()).errors).toEqual([{ code: "installation-store-corrupt" }]);
  // Planning recovers the store first: it moves the unreadable file aside, and the installation
  // starts from an empty state.
  await installFirst(broken);
  expect((await broken.list()).errors).toBeUndefined();
  expect(readdirSync(folder).filter((name) => name.includes(".corrupt."))).toHaveLength(1);
});

test("a program that is killed at any step of an installation or a removal left it whole or undone", async () => {
  await withCatalog();
  const script = join(temporaryFolder(), "install.mjs");
  // Bundled into a single script, so that the child process can import it with plain Node.
  const source = await rolldown({
    input: join(import.meta.dirname, "../../../testing/distributionInstall.ts"),
    platform: "node",
  });
  await source.write({ file: script, format: "esm", codeSplitting: false });
  await source.close();
  // Resolves to false when the program ran to its end before the given step was reached.
  const isKilledAt = async (step: number): Promise<boolean> => {
    // Each run gets its own copy, so that all begin alike and several can run at once.
    const copy = temporaryFolder();
    cpSync(folder, copy, { recursive: true });
    // Wraps the file functions with a countdown: with `step` 3 the process dies just before its
    // third call. `syncBuiltinESMExports` passes the wrappers on to named imports, and the script
    // is imported dynamically so that it loads after that.
    const code = `
      import fs from "node:fs";
      import { syncBuiltinESMExports } from "node:module";
      let left = ${step};
      for (const [from, names] of [
        [fs, ["mkdirSync", "openSync", "renameSync", "createWriteStream"]],
        [fs.promises, ["mkdir", "rename", "rm", "rmdir", "writeFile", "open"]],
      ]) for (const name of names) {
        const work = from[name];
        from[name] = (...args) => {
          if (--left === 0) process.kill(process.pid, "SIGKILL");
          return work(...args);
        };
      }
      syncBuiltinESMExports();
      const { distributionIn, installFirst, removeFirst } = await import(${JSON.stringify(script)});
      const distribution = distributionIn(${JSON.stringify(copy)});
      await installFirst(distribution);
      await removeFirst(distribution);`;
    const child = spawn(process.execPath, ["--input-type=module", "-e", code], { stdio: "inherit" });
    const [exitCode, signal] = await once(child, "exit");
    // Either the countdown killed the child or it ended with 0; an error of its own fails the
    // test.
    expect([exitCode, signal]).toEqual(signal ? [null, "SIGKILL"] : [0, null]);
    const next = distributionIn(copy);
    const { installations, errors } = await next.list();
    expect(errors).toBeUndefined();
    // Whichever state the kill left, the next instance must be able to go on from it: remove what
    // is whole, or install anew.
    if (installations.length > 0) {
      expect(installations).toMatchObject([{ health: { state: "ok" } }]);
      await removeFirst(next);
    } else await installFirst(next);
    return signal !== null;
  };
  let step = 1;
  // Goes on in fours, 1 to 4, then 5 to 8, until one run of a batch isn't killed.
  while ((await Promise.all([step, step + 1, step + 2, step + 3].map(isKilledAt))).every(Boolean)) step += 4;
  // At least 21 here means that steps 1 to 20 were all killed. It guards against a countdown that
  // hardly counts anything.
  expect(step).toBeGreaterThan(20);
});
