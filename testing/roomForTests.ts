/** All tests make their folders in this one, which goes at the end: what is ended by force may still write for a moment. */
import { chmodSync, mkdtempSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

export default function setup() {
  const folder = mkdtempSync(join(tmpdir(), "mivo-"));
  // Servers that run as another user have their folders here, too.
  chmodSync(folder, 0o755);
  process.env.TMPDIR = folder;
  return () => rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 });
}
