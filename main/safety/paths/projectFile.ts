import { closeSync, openSync, readSync, realpathSync, statSync } from "node:fs";
import { isSensitivePath } from "./sensitivePaths.ts";

/**
 * The start of a text that a project brings along for the model. Whoever made the project may have put anything there:
 * folders, pipes and links that lead to somebody's keys count as no file. Throws when there is nothing to read.
 */
export function readProjectFile(path: string, maxBytes = 256 * 1024): string {
  const isHidden = isSensitivePath(realpathSync(path)) && !isSensitivePath(path);
  if (isHidden || !statSync(path).isFile()) throw new Error("not a file to read");
  const file = openSync(path, "r");
  try {
    const bytes = Buffer.alloc(maxBytes);
    return bytes.toString("utf8", 0, readSync(file, bytes));
  } finally {
    closeSync(file);
  }
}
