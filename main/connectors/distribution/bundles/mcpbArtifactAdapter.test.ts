/*
 * Runs the bundle adapter against small archives made in memory, with `fetch` replaced and a fresh
 * folder for each test. Bundles are staged, finalized, restored and swept as in an installation,
 * and the tests look at the resulting launch settings, the errors and what is left on disk. The
 * helpers build an archive, an adapter that downloads it and a request whose digest matches it, so
 * that a refusal comes from the one thing a test changed.
 */
import { createHash } from "node:crypto";
import { readdirSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { strToU8, type Zippable, zipSync } from "fflate";
import { beforeEach, expect, test } from "vitest";
import { bundleManifest } from "../../../../testing/services/toolRegistryService.ts";
import { temporaryFolder } from "../../../../testing/temporaryFolder.ts";
import { McpbArtifactAdapter, type McpbArtifactAdapterOptions } from "./mcpbArtifactAdapter.ts";
import { planBundleLaunch } from "./planBundleLaunch.ts";

let root: string;
beforeEach(() => {
  root = temporaryFolder();
});

type Manifest = Record<string, unknown>;

/** A small bundle; `manifest` and `files` change it. */
function bundle(manifest: Manifest = {}, files: Zippable = {}): Uint8Array {
  // Later entries win: a key in `manifest` replaces the default one, and a path in `files` is
  // added or replaces a file.
  return zipSync({
    "manifest.json": strToU8(JSON.stringify({ ...bundleManifest, ...manifest })),
    "server/index.js": strToU8("process.stdin.resume()"),
    ...files,
  });
}

/**
 * Bytes are wrapped in a new `Response` for every call, because a body can be read only once. A
 * function takes the place of `fetch` itself, for tests about the download.
 */
function adapterFor(answer: Uint8Array | typeof fetch, more: Partial<McpbArtifactAdapterOptions> = {}) {
  return new McpbArtifactAdapter({
    root,
    platform: "linux",
    home: "/home/me",
    processExecPath: "/opt/node",
    fetch: typeof answer === "function" ? answer : async () => new Response(answer as BodyInit),
    ...more,
  });
}

const sha256 = (bytes: Uint8Array) => createHash("sha256").update(bytes).digest("hex");

function requestFor(archive: Uint8Array, identifier = "https://tools.test/a.mcpb") {
  // Taken from the very bytes that are served, so the integrity check passes unless a test changes
  // something afterwards.
  const digest = sha256(archive);
  const transport = { type: "stdio" } as const;
  const descriptor = { registryType: "mcpb", identifier, transport, fileSha256: digest };
  return { descriptor, digest, version: "1.0.0", keyId: '["a","mcp","b/c"]', title: "Tool" };
}

/**
 * `config` changes the command that is launched, `more` the fields around it, such as `type` or
 * `entry_point`.
 */
const server = (config: Manifest, more: Manifest = {}) => ({
  server: {
    type: "node",
    entry_point: "server/index.js",
    mcp_config: { command: "node", ...config },
    ...more,
  },
});

// Each row breaks one rule and names a part of the expected message. The rows go roughly from
// names and sizes in the archive to the manifest and then to the launch settings.
test.each<[string, string, Uint8Array]>([
  ["a name above the folder", "an unsafe path", bundle({}, { "../x": strToU8("x") })],
  ["an absolute name", "an unsafe path", bundle({}, { "/x": strToU8("x") })],
  ["a name on a drive", "an unsafe path", bundle({}, { "C:x": strToU8("x") })],
  ["a backslash", "an unsafe path", bundle({}, { "a\\b": strToU8("x") })],
  ["a reserved name", "a reserved file name", bundle({}, { ".RUNTIME/x": strToU8("x") })],
  ["too many entries", "safe extraction limits", bundle({}, manyFolders(20_001))],
  ["a false size", "could not be safely extracted", withFalseSize(bundle())],
  ["no archive", "could not be safely extracted", strToU8("hello")],
  ["no manifest", "no root manifest.json", zipSync({ "a/manifest.json": strToU8("{}") })],
  ["a manifest that is none", "does not match a supported", bundle({ author: 1 })],
  ["a manifest without end", "manifest is too large", bundle({ description: "x".repeat(1024 ** 2) })],
  ["another version", "does not match the pinned", bundle({ version: "1.0.1" })],
  ["Python", "bundled Node.js and native binary", bundle(server({}, { type: "python" }))],
  ["another system", "does not support this device", bundle({ compatibility: { platforms: ["win32"] } })],
  [
    "settings that it needs",
    "cannot collect",
    bundle({ user_config: { a: { type: "string", title: "A", description: "A", required: true } } }),
  ],
  ["another program", "through the standard node command", bundle(server({ command: "/usr/bin/node" }))],
  ["another script", "launch its bundled entry point directly", bundle(server({ args: ["-e", "1"] }))],
  ["an entry point outside", "must be a bundled file", bundle(server({}, { entry_point: "../x.js" }))],
  // biome-ignore lint/suspicious/noTemplateCurlyInString: the format's own placeholders.
  ["an open setting", "unresolved configuration", bundle(server({ env: { A: "${user_config.a}" } }))],
  ["a secret by its name", "runtime secrets", bundle(server({ env: { API_KEY: "x" } }))],
  ["a secret by its value", "runtime secrets", bundle(server({ env: { A: "ghp_0123456789abcdef" } }))],
])("a bundle with %s is refused and leaves nothing", async (_, reason, archive) => {
  await expect(adapterFor(archive).stage(requestFor(archive))).rejects.toThrow(reason);
  // Staging has to clean up after itself when it fails, wherever that happens.
  expect(readdirSync(root)).toEqual([]);
});

/** All of them empty. */
function manyFolders(count: number): Zippable {
  // The slash at the end makes each a folder. Folders are never kept as files, yet they count as
  // entries, so 20,001 of them pass the limit of 20,000.
  return Object.fromEntries(Array.from({ length: count }, (_, at) => [`${at}/`, new Uint8Array()]));
}

/** Claims in its directory that its first file is one byte long. */
function withFalseSize(archive: Uint8Array): Uint8Array {
  const bytes = Buffer.from(archive);
  // `PK\x01\x02` starts an entry of the zip's central directory, and the unpacked size is stored
  // 24 bytes further. The sum of sizes stays harmless, so the lie shows only when the entry is
  // unpacked.
  bytes.writeUInt32LE(1, bytes.indexOf("PK\x01\x02") + 24);
  return bytes;
}

test("downloads follow a few redirects, but not to this machine, and end at the limit", async () => {
  const archive = bundle();
  // The count belongs to the returned function and is used up by its calls, so each attempt needs
  // a new one. `/next` is relative and stays on the first host.
  const redirects = (count: number, location = "/next"): typeof fetch => {
    let left = count;
    return async () =>
      left-- > 0
        ? new Response(null, { status: 302, headers: { location } })
        : new Response(archive as BodyInit);
  };
  const request = requestFor(archive);
  // Six is the first count that fails; five, at the end of this test, still leads to the archive.
  await expect(adapterFor(redirects(6)).stage(request)).rejects.toThrow("redirected too many times");
  await expect(adapterFor(redirects(1, "http://127.0.0.1/")).stage(request)).rejects.toThrow(
    "cannot redirect to a loopback service",
  );
  // The answer names no length, so only reading it can show that it is too long. It grows by 1 MiB
  // a piece.
  const endless = async () =>
    new Response(new ReadableStream({ pull: (to) => to.enqueue(new Uint8Array(2 ** 20)) }));
  await expect(adapterFor(endless).stage(request)).rejects.toThrow("too large");
  // Never answers by itself and settles only when the signal aborts, so the 20 ms below end it.
  const silent: typeof fetch = (_, init) =>
    new Promise((_resolve, reject) =>
      init?.signal?.addEventListener("abort", () => reject(new Error("late"))),
    );
  await expect(adapterFor(silent, { fetchTimeoutMs: 20 }).stage(request)).rejects.toMatchObject({
    code: "artifact-unreachable",
  });
  // The two files are the manifest and the script.
  expect((await adapterFor(redirects(5)).stage(request)).contentFiles).toHaveLength(2);
});

test("a bundle is started by the program itself, from its place, with its settings filled in", async () => {
  // biome-ignore-start lint/suspicious/noTemplateCurlyInString: the format's own placeholders.
  const archive = bundle({
    name: "My Tool!",
    user_config: {
      dirs: { type: "directory", title: "D", description: "D", multiple: true, default: ["/a", "/b"] },
    },
    ...server({
      args: ["${__dirname}/server/index.js", "${user_config.dirs}", "in ${HOME}"],
      env: { LOG: "${/}", API_KEY: "" },
    }),
  });
  // biome-ignore-end lint/suspicious/noTemplateCurlyInString: the format's own placeholders.
  const adapter = adapterFor(archive);
  // The settings are checked after `finalize`, because the paths in them must point to the final
  // place and no longer to the staging folder.
  const { path, connector } = await adapter.finalize(await adapter.stage(requestFor(archive)));
  // The setting with two folders turns one argument into two, while `${HOME}` is filled in within
  // its text. The empty `API_KEY` doesn't count as a secret, or staging would have failed.
  expect(connector).toMatchObject({
    prefix: expect.stringMatching(/^my_tool_[0-9a-f]{8}$/),
    run: {
      command: "/opt/node",
      args: [join(path, "server/index.js"), "/a", "/b", "in /home/me"],
      env: { LOG: "/", TMPDIR: join(path, ".runtime") },
      inheritEnv: false,
      confinement: { filesystem: { readOnlyRoots: [path] }, enforcement: "required" },
    },
  });
});

test("a signed bundle is unpacked without its signature, and kept with it", async () => {
  // The block follows the end of the zip. The digest in the request covers the archive together
  // with this block.
  const archive = Buffer.concat([bundle(), Buffer.from("MCPB_SIG_V1\0\0\0\x01xMCPB_SIG_END")]);
  const adapter = adapterFor(archive);
  const request = requestFor(archive);
  const installed = await adapter.finalize(await adapter.stage(request));
  expect(installed.contentFiles).toEqual(["manifest.json", "server/index.js"]);
  // Restoring from the record has to give the same settings as the installation did.
  expect((await adapter.restore({ ...request, ...installed })).connector).toEqual(installed.connector);
});

test("an installed bundle that was changed isn't started, and is replaced when it is installed again", async () => {
  const archive = bundle();
  const adapter = adapterFor(archive);
  const request = requestFor(archive);
  const installed = await adapter.finalize(await adapter.stage(request));
  const { path, digest } = installed;
  const record = { ...request, ...installed };
  // A file that isn't among the recorded `contentFiles` doesn't spoil the check.
  writeFileSync(join(path, "added.js"), "");
  expect((await adapter.restore(record)).connector).toEqual(installed.connector);
  // A changed file that is listed does, although the archive beside it is still intact.
  writeFileSync(join(path, "server/index.js"), "evil()");
  await expect(adapter.restore(record)).rejects.toMatchObject({ code: "integrity-failed" });
  // The same archive leads to the same folder, so the old record fits again after the damaged
  // files were replaced.
  await adapter.finalize(await adapter.stage(request));
  expect((await adapter.restore(record)).connector).toEqual(installed.connector);
  // A record can't point outside the root, even with the right digest as the folder's name.
  await expect(adapter.restore({ ...record, path: join(root, "..", digest) })).rejects.toThrow(
    "path is invalid",
  );
  // The root itself holds all bundles and isn't one of them.
  await expect(adapter.discard(root)).rejects.toThrow("refusing to remove");
});

test("what installations that were cut off have left goes after an hour", async () => {
  const archive = bundle();
  const adapter = adapterFor(archive);
  const { path } = await adapter.finalize(await adapter.stage(requestFor(archive)));
  // Staged but never finalized, as after an installation that was cut off.
  const { stagingPath } = await adapter.stage(requestFor(archive));
  await adapter.sweep([]);
  // Both folders are new, so they stay although the list of those to keep is empty.
  expect(readdirSync(root)).toHaveLength(2);
  // 4,000,000 ms are about 67 minutes, just over the hour.
  const long = new Date(Date.now() - 4_000_000);
  for (const left of [path, stagingPath]) utimesSync(left, long, long);
  // Both are old now; the listed one stays and the staging folder goes.
  await adapter.sweep([path]);
  expect(readdirSync(root)).toHaveLength(1);
  // No longer listed, the installed bundle goes as well.
  await adapter.sweep([]);
  expect(readdirSync(root)).toEqual([]);
});

test("a native program on Windows is found with its ending", async () => {
  // Manifest and command say `bin/tool`, but the archive holds only `bin/tool.exe`.
  const archive = bundle(server({ command: "bin/tool" }, { type: "binary", entry_point: "bin/tool" }), {
    "bin/tool.exe": strToU8("MZ"),
  });
  const { stagingPath, ...staged } = await adapterFor(archive, { platform: "win32" }).stage(
    requestFor(archive),
  );
  // Before `finalize` the command still points into the staging folder.
  expect(staged.connector.run?.command).toBe(join(stagingPath, "bin/tool.exe"));
  // Planned again without the file, the launch is refused: the plan looks at what is on disk, not
  // only at the manifest.
  rmSync(join(stagingPath, "bin/tool.exe"));
  const machine = { platform: "win32", home: "", processExecPath: "" } as const;
  await expect(planBundleLaunch(stagingPath, staged, machine)).rejects.toThrow("must be a bundled file");
});
