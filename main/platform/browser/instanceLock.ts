/** One running copy for each user-data folder: the first one hears the command lines of those started after it. */
import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";

export interface InstanceLockOptions {
  userData: string;
  argv: readonly string[];
  onSecondInstance(argv: readonly string[]): void;
}

/** True when this copy is the only one; else the running one has been told of it. */
export function takeInstanceLock({ userData, argv, onSecondInstance }: InstanceLockOptions): boolean {
  const address = addressOf(userData);
  const file = join(userData, "instance.lock");
  mkdirSync(userData, { recursive: true });
  while (!claim(file)) {
    // A process id may by now belong to another program; only one that answers holds the lock.
    if (isRunning(ownerOf(file)) && tellOwner(address, argv)) return false;
    rmSync(file, { force: true });
  }
  if (process.platform !== "win32") rmSync(address, { force: true });
  const server = createServer((socket) => {
    let text = "";
    socket.setEncoding("utf8").on("error", () => {});
    socket.on("data", (piece) => {
      text += piece;
      if (text.length > maxMessageLength) socket.destroy();
      if (socket.destroyed || !text.endsWith("\n")) return;
      socket.end("ok");
      const values = parseList(text);
      if (values) onSecondInstance(values);
    });
  });
  server.on("error", () => {});
  server.listen(address).unref();
  process.once("exit", () => {
    if (ownerOf(file) === process.pid) rmSync(file, { force: true });
  });
  return true;
}

const maxMessageLength = 1_000_000;

function claim(file: string): boolean {
  try {
    writeFileSync(file, String(process.pid), { flag: "wx", mode: 0o600 });
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "EEXIST") return false;
    throw error;
  }
}

/** Asks in a process of its own, because the answer is needed at once. An owner that is just starting gets time. */
function tellOwner(address: string, argv: readonly string[]): boolean {
  const script = `
    const [, address, argv] = process.argv;
    const ask = () => require("node:net").connect(address, function () { this.write(argv + "\\n"); })
      .on("data", () => process.exit(0)).on("error", () => setTimeout(ask, 100));
    ask();
    setTimeout(() => process.exit(1), 1500);`;
  return spawnSync(process.execPath, ["-e", script, address, JSON.stringify(argv)]).status === 0;
}

/** Short enough for a socket, whatever the folder is called, and in a place that only this user reaches. */
function addressOf(userData: string): string {
  const name = `morvane-mivo-${createHash("sha256").update(userData).digest("hex").slice(0, 24)}`;
  if (process.platform === "win32") return `\\\\.\\pipe\\${name}`;
  const folder = join(process.env.XDG_RUNTIME_DIR || tmpdir(), `morvane-mivo-${process.getuid?.() ?? 0}`);
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  return join(folder, `${name.slice(-24)}.sock`);
}

function ownerOf(file: string): number {
  try {
    return Number.parseInt(readFileSync(file, "utf8"), 10);
  } catch {
    return 0;
  }
}

function isRunning(pid: number): boolean {
  if (!(pid > 0) || pid === process.pid) return false;
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === "EPERM";
  }
}

function parseList(text: string): string[] | null {
  try {
    const values: unknown = JSON.parse(text);
    return Array.isArray(values) ? values.map(String) : null;
  } catch {
    return null;
  }
}
