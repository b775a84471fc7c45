/** Where a path really leads, and whether it stays inside a folder. */
import { lstatSync, readlinkSync, realpathSync, statSync } from "node:fs";
import { homedir } from "node:os";
import path from "node:path";

/** Whether a path is a folder or lies below it; both are made absolute, and neither touches the disk. */
export function pathInsideRoot(root: string, inner: string): boolean {
  const relative = path.relative(path.resolve(root), path.resolve(inner));
  return !path.isAbsolute(relative) && relative.split(path.sep)[0] !== "..";
}

/**
 * A path from the home folder on, as shells write it, in full; any other text as it is. Not joined: a ".." after a link
 * leads elsewhere than it seems to.
 */
export function fromHome(value: string, home = homedir()): string {
  return home && /^~(?:[\\/]|$)/.test(value) ? home + value.slice(1) : value;
}

/** Whether a path lies in what the home folder hides. There programs keep their keys and what they begin with. */
export function isHiddenInHome(value: string, home = homedir()): boolean {
  return (
    pathInsideRoot(home, value) &&
    /^(?:\.|(?:Library|AppData)(?:[\\/]|$))/i.test(path.relative(path.resolve(home), path.resolve(value)))
  );
}

/**
 * Whether a path leads to another machine, as in `\\server\share`. Windows signs the user in there at the first look,
 * so nothing may look before the user has allowed it.
 */
export function isNetworkPath(value: string): boolean {
  return process.platform === "win32" && /^[\\/]{2}/.test(value);
}

/** The path with every link followed, or null when it doesn't exist or lies on another machine. */
export function realPathOf(value: string): string | null {
  if (isNetworkPath(value)) return null;
  try {
    return realpathSync.native(value);
  } catch {
    return null;
  }
}

const maxLinks = 40;

/**
 * The real form of a path that may not exist yet: its nearest existing ancestor, with the rest appended. Like the system,
 * it follows links before "..", and also those that lead to nothing yet, since writing there would make a file.
 */
export function realPathOfNearest(
  value: string,
  realpath: (path: string) => string | null = realPathOf,
): string | null {
  const missing: string[] = [];
  let at = path.isAbsolute(value) ? value : path.resolve(value);
  for (let links = 0; links <= maxLinks; ) {
    const real = realpath(at);
    if (real !== null) return path.join(real, ...missing);
    const folder = path.dirname(at);
    const target = linkTarget(at);
    if (target !== null) {
      links++;
      at = path.isAbsolute(target) ? target : folder + path.sep + target;
    } else if (folder === at) return null;
    else {
      missing.unshift(path.basename(at));
      at = folder;
    }
  }
  return null;
}

/** Whether an absolute path leads by way of a process in /proc. Another program finds something else there. */
export function leadsThroughProc(value: string): boolean {
  if (process.platform !== "linux") return false;
  const left = value.split("/");
  let at = "";
  for (let links = 0; left.length > 0 && links <= maxLinks; ) {
    const part = left.shift() ?? "";
    if (part === "" || part === ".") continue;
    if (part === "..") {
      at = path.dirname(at).replace(/^\/$/, "");
      continue;
    }
    const target = linkTarget(`${at}/${part}`);
    if (target === null) at += `/${part}`;
    else {
      links++;
      left.unshift(...target.split("/"));
      if (path.isAbsolute(target)) at = "";
    }
    if (/^\/proc\/\d+$/.test(at)) return true;
  }
  return left.length > 0;
}

function linkTarget(value: string): string | null {
  if (isNetworkPath(value)) return null;
  try {
    return lstatSync(value, { throwIfNoEntry: false })?.isSymbolicLink() ? readlinkSync(value) : null;
  } catch {
    return null;
  }
}

/** Also for a link to one. False also for what may not be looked at. */
export function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory();
  } catch {
    return false;
  }
}
