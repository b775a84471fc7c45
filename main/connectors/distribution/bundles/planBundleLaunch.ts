/** Checks an unpacked bundle, and makes of it a connector that can be started confined. */
import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import { chmod, mkdir, readFile, rm, stat } from "node:fs/promises";
import { join, resolve } from "node:path";
import type { ConnectorCatalogEntry } from "../../../../common/connectors/connectorEntry.ts";
import type { BundleManifestSummary, DistributionCode } from "../../../../common/connectors/distribution.ts";
import { parseJson } from "../../../../common/records.ts";
import { isFile } from "../../../core/process/searchPath.ts";
import { DistributionError } from "../keys/distributionError.ts";
import { bundleContentDigest, isStrictlyInside, runtimeName, safeBundlePath } from "./bundleFiles.ts";
import { isSecretVariable } from "./secretValues.ts";
import { hasPlaceholder, resolveServerConfig } from "./serverConfig.ts";

/** It is read in one go at each start. */
const maxManifestBytes = 1024 ** 2;

/**
 * The adapter hands its whole options object over as this, so a field added here becomes a
 * constructor option of the adapter too.
 */
export interface BundleMachine {
  platform: NodeJS.Platform;
  /**
   * Fills the HOME placeholder of a manifest, and is the parent of the DESKTOP, DOCUMENTS and
   * DOWNLOADS ones.
   */
  home: string;
  /** The program that runs the scripts of bundles. */
  processExecPath: string;
}

/**
 * What the unpacked folder is held against. While staging, the digest and file list have just been
 * taken from the fresh files; on a restore they come from the installation record, and the version
 * from the manifest summary stored in it.
 */
export interface ExpectedBundle {
  keyId: string;
  title: string;
  version: string;
  contentDigest: string;
  contentFiles: readonly string[];
  /** Begins with no temporary files of an earlier run. */
  resetRuntime?: boolean;
}

export interface McpbLaunchPlan {
  manifest: BundleManifestSummary;
  connector: ConnectorCatalogEntry;
}

/**
 * Checks what the manifest alone can tell first, then the files, and changes the folder only after
 * both have passed. The plan holds absolute paths below the folder, so one made for a staging
 * folder is of no use after the move; finalize therefore plans again at the final path.
 */
export async function planBundleLaunch(
  folder: string,
  expected: ExpectedBundle,
  machine: BundleMachine,
): Promise<McpbLaunchPlan> {
  const manifest = await readManifest(folder);
  const { server, compatibility, user_config: userConfig = {} } = manifest;
  const platforms: readonly string[] = compatibility?.platforms ?? [];
  if (manifest.version !== expected.version) {
    const message = "The MCPB manifest version does not match the pinned catalog release";
    throw refusal("integrity-failed", message);
  }
  if (server.type !== "node" && server.type !== "binary") {
    const message = "This release supports bundled Node.js and native binary MCPB servers only";
    throw refusal("unsupported-runtime", message);
  }
  // No list means that every platform will do. A list that is present but empty refuses all of
  // them.
  if (compatibility?.platforms && !platforms.includes(machine.platform)) {
    throw refusal("unsupported-platform", "This MCPB bundle does not support this device");
  }
  // A required or sensitive setting refuses the bundle even if it has a default. An optional one
  // with a default is filled in below; one without stops the plan only where a placeholder names
  // it.
  if (Object.values(userConfig).some(({ sensitive, required }) => sensitive || required)) {
    const message = "This MCPB bundle requires configuration that Mivo cannot collect in this release";
    throw refusal("setup-required", message);
  }
  const config = resolveServerConfig(manifest, { folder, ...machine });
  if (!config) throw refusal("unsupported-runtime", "The MCPB bundle has no runnable server configuration");

  const entryPoint = entryPointOf(folder, server, machine.platform);
  const { command, args } =
    server.type === "node"
      ? nodeLaunch(folder, entryPoint, config, machine.processExecPath)
      : binaryLaunch(folder, entryPoint, config, machine.platform);
  // Placeholders without a known value are still in the text here. With no default for "port", an
  // argument "${user_config.port}" arrives unchanged and is refused instead of reaching the server
  // literally.
  if ([config.command, ...config.args, ...Object.values(config.env)].some(hasPlaceholder)) {
    throw refusal("setup-required", "The MCPB bundle has unresolved configuration");
  }
  // Runs on the filled values, so a secret that came in through a default is noticed as well. A
  // blank value passes, whatever its name.
  if (Object.entries(config.env).some(([name, value]) => isSecretVariable(name, value))) {
    const message =
      "MCPB runtime secrets require keychain-backed configuration, which is not available in this release";
    throw refusal("setup-required", message);
  }
  // Has to come before the chmod and the runtime folder: no file gets its execute bit before the
  // contents match the digest.
  await checkContent(folder, expected);
  // Outside Windows a program starts only with an execute bit. Setting it with each plan makes the
  // start independent of the mode that the file has on disk.
  if (server.type === "binary" && machine.platform !== "win32") await chmod(entryPoint, 0o700);

  // The only folder that the server may write to, which is why the three variables for temporary
  // files point here. Without a reset, files of earlier runs stay.
  const runtime = join(folder, runtimeName);
  if (expected.resetRuntime) await rm(runtime, { recursive: true, force: true });
  await mkdir(runtime, { recursive: true, mode: 0o700 });
  // Derived from keyId alone, so id stays the same when another version of the package is
  // installed. The prefix is at most 24 + 1 + 8 = 33 characters long.
  const name = createHash("sha256").update(expected.keyId).digest("hex");
  return {
    manifest: manifestSummary(manifest),
    connector: {
      id: `mcpb-${name.slice(0, 20)}`,
      prefix: `${toolPrefix(manifest.name)}_${name.slice(0, 8)}`,
      title: expected.title,
      kind: "mcp",
      summary: "An installed MCP connector from a local catalog.",
      version: manifest.version,
      trust: "unverified",
      tierFloor: "prompt",
      routable: true,
      run: {
        command,
        args,
        cwd: folder,
        env: { ...config.env, TMPDIR: runtime, TMP: runtime, TEMP: runtime },
        inheritEnv: false,
        confinement: {
          filesystem: { readOnlyRoots: [folder], writableRoots: [runtime] },
          network: true,
          enforcement: "required",
        },
      },
      requires: { bins: [], platforms: [...platforms], network: true },
      distribution: { format: "mcpb", keyId: expected.keyId },
    },
  };
}

/**
 * The version kept here is the one that a later restore expects of the manifest on disk. An empty
 * display name gives way to the name, as does a missing one.
 */
function manifestSummary(manifest: Awaited<ReturnType<typeof readManifest>>): BundleManifestSummary {
  const { name, version, server, author } = manifest;
  return {
    manifestVersion: manifest.manifest_version ?? manifest.dxt_version,
    name,
    displayName: manifest.display_name || name,
    version,
    author: author.name || "Unknown",
    runtime: server.type,
  };
}

async function readManifest(folder: string) {
  const file = join(folder, "manifest.json");
  // The size is looked up first so that an oversized file is never loaded. A file that can't be
  // looked up counts as 0 and is left to the read below.
  const { size } = await stat(file).catch(() => ({ size: 0 }));
  if (size > maxManifestBytes) throw refusal("invalid-manifest", "The MCPB manifest is too large");
  const value = parseJson(await readFile(file, "utf8").catch(() => ""));
  if (value === undefined) throw refusal("invalid-manifest", "The MCPB manifest is not valid JSON");
  // Loaded here, as only installing a bundle needs the schemas.
  const { vAny } = await import("@anthropic-ai/mcpb/browser");
  // safeParse reports a mismatch by leaving data undefined instead of throwing, so the refusal
  // below covers it.
  const { data } = vAny.McpbManifestSchema.safeParse(value);
  if (data) return data;
  throw refusal("invalid-manifest", "The MCPB manifest does not match a supported MCPB schema");
}

function entryPointOf(
  folder: string,
  { type, entry_point: path }: { type: string; entry_point: string },
  platform: NodeJS.Platform,
): string {
  // An absolute path or one with ".." can resolve to a place outside the folder, so the result is
  // checked below, not the text.
  const named = resolve(folder, path);
  // On Windows a binary entry "server/run" stands for "server/run.exe" if only the latter exists.
  // A file with the exact name wins.
  const isProgram = type === "binary" && platform === "win32" && !existsSync(named);
  const entryPoint = isProgram && existsSync(`${named}.exe`) ? `${named}.exe` : named;
  if (isStrictlyInside(folder, entryPoint) && isFile(entryPoint)) return entryPoint;
  throw refusal("invalid-manifest", "The MCPB entry point must be a bundled file");
}

interface Launch {
  command: string;
  args: string[];
}

/** The program runs it itself, so that the bundle can't bring an interpreter of its own choice. */
function nodeLaunch(folder: string, entryPoint: string, config: Launch, processExecPath: string): Launch {
  // Only the bare name passes, in any case; "/usr/bin/node" is refused. The name is then replaced
  // by processExecPath.
  if (!/^node(?:\.exe)?$/i.test(config.command)) {
    const message = "The MCPB bundle must use its bundled Node.js server through the standard node command";
    throw refusal("unsupported-runtime", message);
  }
  const [script] = config.args;
  // Also keeps out options before the script: "--inspect" resolves to a path in the folder that
  // isn't the entry point.
  if (script !== undefined && resolve(folder, script) !== entryPoint) {
    const message = "The MCPB node command must launch its bundled entry point directly";
    throw refusal("unsupported-runtime", message);
  }
  // A relative script can stay as it is, since the plan sets the bundle folder as working
  // directory.
  return { command: processExecPath, args: script === undefined ? [entryPoint] : config.args };
}

function binaryLaunch(
  folder: string,
  entryPoint: string,
  { command, args }: Launch,
  platform: NodeJS.Platform,
): Launch {
  // Resolved against the folder and not looked up in PATH, so "python" means a file of that name
  // in the bundle.
  const named = resolve(folder, command);
  // The second case matches an entry point that entryPointOf has completed with ".exe".
  const isEntryPoint = named === entryPoint || (platform === "win32" && `${named}.exe` === entryPoint);
  if (isEntryPoint) return { command: entryPoint, args };
  const message = "The MCPB binary command must launch its bundled entry point directly";
  throw refusal("unsupported-runtime", message);
}

async function checkContent(folder: string, { contentDigest, contentFiles }: ExpectedBundle): Promise<void> {
  // Each listed path must come back unchanged from safeBundlePath before it is used to read a
  // file.
  if (!contentFiles.every((path) => safeBundlePath(path) === path)) {
    throw refusal("integrity-failed", "The MCPB installation lock has no verified file list");
  }
  const found = await bundleContentDigest(folder, contentFiles).catch(() => "");
  if (found === contentDigest) return;
  const message = "Installed MCPB files no longer match the verified installation lock";
  // The adapter's #reuse goes by this code: it removes the copy at the installed path and lets the
  // staged bundle take its place. Other errors cost the staged bundle and are thrown on.
  throw refusal("integrity-failed", message);
}

/**
 * "My Files!" becomes "my_files". A name without any ASCII letter or digit becomes "bundle".
 */
function toolPrefix(name: string): string {
  const words = name.toLowerCase().match(/[a-z0-9]+/g) ?? [];
  return words.join("_").slice(0, 24) || "bundle";
}

const refusal = (code: DistributionCode, message: string) => new DistributionError(code, message);
