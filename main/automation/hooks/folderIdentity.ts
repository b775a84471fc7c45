import { execFile } from "node:child_process";
import { stat } from "node:fs/promises";

/** Tells a folder from another in its place. The number alone is soon given to the next one. */
export const identityOf = ({ dev, ino, birthtimeMs }: { dev: number; ino: number; birthtimeMs: number }) =>
  `${dev} ${ino} ${birthtimeMs}`;

/** The disk on which a folder lies. */
export const diskOf = (identity: string) => identity.slice(0, identity.indexOf(" "));

const asked = new Map<string, Promise<string>>();

/**
 * Which folder is at a path; rejects when there is none. A network disk that has failed never answers, and would keep
 * one of the few threads with which this process reads all its files. So another process asks, one for each folder.
 */
export function folderIdentity(path: string): Promise<string> {
  const answer = asked.get(path) ?? ask(path).finally(() => asked.delete(path));
  asked.set(path, answer);
  return answer;
}

function ask(path: string): Promise<string> {
  return new Promise((resolve, reject) => {
    const program = ["-e", question, path];
    const child = execFile(process.execPath, program, { windowsHide: true }, (_, answer) => {
      // None where no process can be started, as while the program is replaced by a newer one.
      if (!answer) return resolve(stat(path).then(identityOf));
      const { reason, ...found } = JSON.parse(answer);
      return reason ? reject(new Error(reason)) : resolve(identityOf(found));
    });
    child.unref();
  });
}

/** Ends with this process, also while it waits for the disk. */
const question = `
process.stdin.resume().on("end", () => process.kill(process.pid, "SIGKILL"));
const path = process.argv[1];
require("node:fs").stat(path, (error, found) => {
  const isMissing = error?.code === "ENOENT" || error?.code === "ENOTDIR";
  const reason = isMissing ? "There is no folder " + path : error ? error.message
    : found.isDirectory() ? "" : path + " is not a folder";
  process.stdout.write(JSON.stringify({ ...found, reason }), () => process.exit());
});`;
