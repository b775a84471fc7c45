/** Files that other programs put beside the user's own, and take away again. */
import { basename, extname } from "node:path";

/** Whether a file only says that another one is open, or holds what has come of a download so far. */
export function isPassing(path: string): boolean {
  return /^~\$|^\.~lock\..*#$|\.(?:part|crdownload)$/i.test(basename(path));
}

/** Whether an empty file only keeps the name for a download, whose beginning lies beside it. */
export function keepsName(path: string, siblings: readonly string[]): boolean {
  const name = basename(path);
  const [stem] = name.split(".");
  const end = `${extname(name)}.part`;
  return siblings.some((sibling) => sibling.startsWith(`${stem}.`) && sibling.endsWith(end));
}
