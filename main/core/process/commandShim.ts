import { existsSync, readFileSync } from "node:fs";
import { win32 } from "node:path";
import { findOnPath } from "./searchPath.ts";

export interface ShimOptions {
  platform?: NodeJS.Platform;
  read?: (path: string) => string;
  exists?: (path: string) => boolean;
  findNode?: () => string | null;
}

/**
 * How to start a program with arguments of others. On Windows, package managers install programs as batch files, and a
 * batch file would read parts of its arguments as commands: what it starts is started in its place.
 */
export function directStart(
  program: string,
  {
    platform = process.platform,
    read = (path) => readFileSync(path, "utf8"),
    exists = existsSync,
    findNode = () => findOnPath("node"),
  }: ShimOptions = {},
): { file: string; args: string[] } {
  if (platform !== "win32" || !/\.(?:cmd|bat)$/i.test(program)) return { file: program, args: [] };
  const folder = win32.dirname(program);
  const [, started] = /"%(?:~dp0|dp0%)\\?([^"%]+)"\s+%\*/i.exec(read(program)) ?? [];
  const target = started && win32.join(folder, started);
  if (target && /\.exe$/i.test(target)) return { file: target, args: [] };
  const ownNode = win32.join(folder, "node.exe");
  const node = exists(ownNode) ? ownNode : findNode();
  if (!target || !/\.[cm]?js$/i.test(target) || !node) {
    throw new Error(`${program} is a batch file, and what it starts can't be told`);
  }
  return { file: node, args: [target] };
}
