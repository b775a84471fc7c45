/** Rules about paths that everything concerned with safety shares. */
import { realpathSync } from "node:fs";
import path from "node:path";

/** Whether a path is a folder or lies below it; both are made absolute, and neither touches the disk. */
export function pathInsideRoot(root: string, inner: string): boolean {
  const relative = path.relative(path.resolve(root), path.resolve(inner));
  return !path.isAbsolute(relative) && relative.split(path.sep)[0] !== "..";
}

/** The path with every link followed, or null when it doesn't exist. */
export function realPathOf(value: string): string | null {
  try {
    return realpathSync.native(value);
  } catch {
    return null;
  }
}

/** The real form of a path that may not exist yet: its nearest existing ancestor, with the rest appended. */
export function realPathOfNearest(
  value: string,
  realpath: (path: string) => string | null = realPathOf,
): string | null {
  const missing: string[] = [];
  for (let at = path.resolve(value); ; at = path.dirname(at)) {
    const real = realpath(at);
    if (real !== null) return path.join(real, ...missing);
    if (path.dirname(at) === at) return null;
    missing.unshift(path.basename(at));
  }
}
