/** One running copy for each user-data folder: the first one hears how those after it were started. */
import { createHash } from "node:crypto";
import { lstatSync, mkdirSync, realpathSync, rmSync, statSync, writeFileSync } from "node:fs";
import { connect, createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { ownSockets } from "../../../common/ownSockets.ts";
import { isRecord, parseJson } from "../../../common/records.ts";

export interface InstanceLockOptions {
  userData: string;
  start: InstanceStart;
  onSecondInstance(start: InstanceStart): void;
}

export interface InstanceStart {
  argv: readonly string[];
  /** Of its environment, what the running copy has a use for. */
  variables: Readonly<Record<string, string>>;
}

/** The way to give the lock up, or null when another copy holds it and has been told of this one. */
export async function takeInstanceLock({
  userData,
  start,
  onSecondInstance,
}: InstanceLockOptions): Promise<(() => void) | null> {
  const address = addressOf(userData);
  ownSockets.add(address);
  for (;;) {
    const release = await listen(address, onSecondInstance);
    if (release) return release;
    const found = identityOf(address);
    if (await tellOwner(address, start)) return null;
    // An owner that begins just now has made its socket but doesn't listen on it yet.
    await wait(100);
    if (await tellOwner(address, start)) return null;
    if (found) removeStale(address, found);
  }
}

const maxMessageLength = 1_000_000;
const answerTimeoutMs = 1500;

/** Null when the address is taken. Where the system has no such sockets, two copies are better than none. */
function listen(
  address: string,
  onSecondInstance: (start: InstanceStart) => void,
): Promise<(() => void) | null> {
  const server = createServer((socket) => {
    let text = "";
    socket.setEncoding("utf8").on("error", () => {});
    socket.on("data", (piece) => {
      text += piece;
      if (text.length > maxMessageLength) socket.destroy();
      if (socket.destroyed || !text.endsWith("\n")) return;
      socket.end();
      const start = parseJson(text);
      if (!isRecord(start)) return;
      const argv = Array.isArray(start.argv) ? start.argv.map(String) : [];
      const variables = Object.entries(isRecord(start.variables) ? start.variables : {});
      onSecondInstance({
        argv,
        variables: Object.fromEntries(variables.map(([name, v]) => [name, String(v)])),
      });
    });
  });
  return new Promise((resolve) => {
    server.on("error", (error: NodeJS.ErrnoException) =>
      resolve(error.code === "EADDRINUSE" ? null : () => {}),
    );
    server.listen(address, () => resolve(() => void server.close()));
    server.unref();
  });
}

/** False when nobody listens. An owner too busy to answer still has the lock, and reads the message later. */
function tellOwner(address: string, start: InstanceStart): Promise<boolean> {
  return new Promise((resolve) => {
    let isHeard = false;
    const socket = connect(address, () => {
      isHeard = true;
      socket.write(`${JSON.stringify(start)}\n`);
    });
    socket.setTimeout(answerTimeoutMs, () => socket.destroy());
    socket.on("error", () => {});
    socket.on("close", () => resolve(isHeard));
    socket.resume();
  });
}

/**
 * Removes the socket of a copy that was killed. Several copies may have found it; were they all to remove it, the
 * second would remove the new socket of the first.
 */
function removeStale(address: string, found: string): void {
  const mark = `${address}.${found}`;
  try {
    writeFileSync(mark, "", { flag: "wx" });
  } catch {
    // Another copy is at it, unless it was killed in that very moment.
    const madeAt = statSync(mark, { throwIfNoEntry: false })?.mtimeMs ?? Date.now();
    if (Date.now() - madeAt > 5000) rmSync(mark, { force: true });
    return;
  }
  if (identityOf(address) === found) rmSync(address, { force: true });
  rmSync(mark, { force: true });
}

/** Empty on Windows, where nothing is left of a killed copy, and where a look at a pipe would take up a connection. */
function identityOf(file: string): string {
  if (process.platform === "win32") return "";
  const stat = statSync(file, { throwIfNoEntry: false });
  return stat ? `${stat.ino}-${Math.trunc(stat.ctimeMs * 1000)}` : "";
}

/** Short enough for a socket, whatever the folder is called, and in a place that only this user reaches. */
function addressOf(userData: string): string {
  mkdirSync(userData, { recursive: true });
  const name = createHash("sha256").update(realpathSync(userData)).digest("hex").slice(0, 24);
  if (process.platform === "win32") return `\\\\.\\pipe\\morvane-mivo-${name}`;
  const folder = join(process.env.XDG_RUNTIME_DIR || tmpdir(), `morvane-mivo-${process.getuid?.() ?? 0}`);
  return join(isOwnFolder(folder) ? folder : userData, `${name}.sock`);
}

/** Made where there is nothing. In the shared folder for temporary files, anybody may have put something there first. */
function isOwnFolder(path: string): boolean {
  try {
    mkdirSync(path, { recursive: true, mode: 0o700 });
  } catch {
    return false;
  }
  const found = lstatSync(path, { throwIfNoEntry: false });
  return found?.isDirectory() === true && found.uid === process.getuid?.();
}
