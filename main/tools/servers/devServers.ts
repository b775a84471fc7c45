/** Finds the development servers that a repository's own scripts start. */
import { existsSync } from "node:fs";
import { readdir, readFile } from "node:fs/promises";
import { basename, join, relative } from "node:path";
import { isRecord, parseJson, type UnknownRecord } from "../../../common/records.ts";

/**
 * startDevServer recognises a server that it left running by comparing cwd and command, so both
 * have to come out the same each time the same repository is searched.
 */
export interface DevServer {
  name: string;
  command: string;
  cwd: string;
  /** 0 when there is none to wait for. */
  port: number;
}

/**
 * In order of preference: a package that has both "dev" and "start" is started with "dev".
 */
const scriptNames = ["dev", "start", "serve", "dev:renderer"];
/**
 * Looked for as substrings of the script, in this order, so "vite --open" gives 5173.
 */
const portsOfPrograms = { vite: 5173, next: 3000, astro: 4321 };
const commonPort = 3000;

export async function detectDevServers(root: string, component = ""): Promise<DevServer[]> {
  const servers: DevServer[] = [];
  for (const folder of await devServerFolders(root, component)) {
    const server = await packageServer(root, folder);
    if (server) servers.push(server);
  }
  if (servers.length > 0) return servers;
  // The Makefile counts only when no package has a fitting script. The first matching line wins,
  // whatever the order of the names here, and the lookahead passes over an assignment such as
  // "run:=1".
  const [, target] = /^(dev|run|serve):(?!=)/m.exec(await readText(join(root, "Makefile"))) ?? [];
  return target ? [{ name: "make", command: `make ${target}`, cwd: root, port: 0 }] : [];
}

async function devServerFolders(root: string, component: string): Promise<string[]> {
  const folders = [root];
  // The search goes one level below the root and one level below "packages", no deeper. Sorting
  // keeps the servers in the same order on every call.
  for (const parent of [root, join(root, "packages")]) {
    const entries = await readdir(parent, { withFileTypes: true }).catch(() => []);
    const names = entries.filter((entry) => entry.isDirectory()).map(({ name }) => name);
    folders.push(...names.sort().map((name) => join(parent, name)));
  }
  const wanted = component.trim().toLowerCase();
  // An empty component is part of every path and so keeps every folder with a manifest, while the
  // root, whose relative path is empty, passes only then.
  const found = folders.filter(
    (folder) =>
      existsSync(join(folder, "package.json")) &&
      // Where the repository itself stands says nothing of its components.
      relative(root, folder).replaceAll("\\", "/").toLowerCase().includes(wanted),
  );
  return found.length > 0 ? found : [root];
}

async function packageServer(root: string, folder: string): Promise<DevServer | null> {
  const manifest = parseJson(await readText(join(folder, "package.json")));
  if (!isRecord(manifest) || !isRecord(manifest.scripts)) return null;
  const scripts: UnknownRecord = manifest.scripts;
  const script = scriptNames.find((name) => typeof scripts[name] === "string");
  if (!script) return null;
  const yarnOrNpm = existsSync(join(folder, "yarn.lock")) ? "yarn" : "npm";
  // A pnpm lock file in the root decides for every package; otherwise a yarn.lock in the package's
  // own folder does, and npm is what remains.
  const manager = existsSync(join(root, "pnpm-lock.yaml")) ? "pnpm" : yarnOrNpm;
  return {
    name: (typeof manifest.name === "string" && manifest.name) || basename(folder),
    command: `${manager} run ${script}`,
    cwd: folder,
    port: guessDevPort(String(scripts[script])),
  };
}

/**
 * A port written in the script beats the program's usual one: "PORT=81 next dev" gives 81, "next
 * dev" gives 3000, and "node ." falls back to commonPort.
 */
export function guessDevPort(script: string): number {
  const [, port] = /(?:--port[ =]|PORT=)(\d{2,5})/.exec(script) ?? [];
  if (port) return Number(port);
  return Object.entries(portsOfPrograms).find(([program]) => script.includes(program))?.[1] ?? commonPort;
}

/**
 * A missing or unreadable file reads as empty text, so callers need no check of their own.
 */
function readText(path: string): Promise<string> {
  return readFile(path, "utf8").catch(() => "");
}
