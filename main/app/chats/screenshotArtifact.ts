/** The session's screenshot as part of an export, read so that no link leads out of the session's folder. */
import { createHash } from "node:crypto";
import type { Stats } from "node:fs";
import { lstat, open, realpath } from "node:fs/promises";
import { pathInsideRoot } from "../../core/files/paths.ts";

/** Also for all artifacts together, as there is only this one. */
const maxScreenshotBytes = 16_777_216;

/**
 * The field included tells the two forms apart: one has the size and hash of what goes along, the
 * other the reason why nothing does.
 */
export type BundleArtifactEntry =
  | {
      reference: "session/screenshot.png";
      relativePath: "artifacts/screenshot.png";
      included: true;
      sizeBytes: number;
      sha256: string;
      inclusionReason: "explicit_user_opt_in";
    }
  | {
      reference: "session/screenshot.png";
      relativePath: null;
      included: false;
      /**
       * readScreenshotArtifact gives a size only with "size_limit".
       */
      sizeBytes: number | null;
      sha256: null;
      omissionReason: "unavailable" | "unreadable" | "size_limit";
    };

type OmissionReason = Extract<BundleArtifactEntry, { included: false }>["omissionReason"];

export function omittedScreenshot(
  omissionReason: OmissionReason,
  sizeBytes: number | null = null,
): BundleArtifactEntry {
  const reference = "session/screenshot.png";
  return { reference, relativePath: null, included: false, sizeBytes, sha256: null, omissionReason };
}

/**
 * A screenshot that is missing, unreadable or too large is left out with a reason. A link, a path
 * outside the root or something other than a regular file throws.
 */
export async function readScreenshotArtifact(
  screenshotPath: string,
  artifactRoot: string,
): Promise<{ entry: BundleArtifactEntry; bytes: Buffer | null }> {
  const omit = (reason: OmissionReason, size?: number) => ({
    entry: omittedScreenshot(reason, size),
    bytes: null,
  });
  let stats: Stats;
  try {
    // lstat looks at the link itself; stat would follow it, and the check for links below would
    // never hold.
    stats = await lstat(screenshotPath);
  } catch (error) {
    return omit((error as NodeJS.ErrnoException).code === "ENOENT" ? "unavailable" : "unreadable");
  }
  if (stats.isSymbolicLink()) throw new Error("Screenshot artifact must not be a symbolic link.");
  // Both sides are resolved before they are compared. If the root is itself reached through a
  // link, the resolved screenshot wouldn't seem to lie inside the unresolved root.
  const root = await realpath(artifactRoot);
  const real = await realpath(screenshotPath).catch(() => null);
  if (real === null) return omit("unreadable");
  if (!pathInsideRoot(root, real)) {
    throw new Error("Screenshot artifact resolves outside the session storage directory.");
  }
  if (!stats.isFile()) throw new Error("Screenshot artifact must be a regular file.");
  // Spares reading a file that is known to be too large. Exactly 16,777,216 bytes still pass.
  if (stats.size > maxScreenshotBytes) return omit("size_limit", stats.size);
  // One byte more than allowed, so a file that has grown since lstat gives itself away.
  const read = await readUpTo(real, maxScreenshotBytes + 1).catch(() => null);
  if (!read) return omit("unreadable");
  // A file that has grown to 20,000,000 bytes gives 16,777,217 read bytes, but the entry tells the
  // full 20,000,000.
  const size = Math.max(read.bytes.length, read.size);
  if (size > maxScreenshotBytes) return omit("size_limit", size);
  // Hash and size are both taken from the bytes handed back, so the entry fits them even if the
  // file changes afterwards.
  const sha256 = createHash("sha256").update(read.bytes).digest("hex");
  return {
    entry: {
      reference: "session/screenshot.png",
      relativePath: "artifacts/screenshot.png",
      included: true,
      sizeBytes: read.bytes.length,
      sha256,
      inclusionReason: "explicit_user_opt_in",
    },
    bytes: read.bytes,
  };
}

async function readUpTo(path: string, most: number): Promise<{ bytes: Buffer; size: number }> {
  const file = await open(path, "r");
  try {
    const buffer = Buffer.alloc(most);
    let length = 0;
    while (length < most) {
      // One read may give less than was asked for, so it goes on at the new position until the
      // buffer is full or 0 bytes mark the end of the file.
      const { bytesRead } = await file.read(buffer, length, most - length, length);
      if (bytesRead === 0) break;
      length += bytesRead;
    }
    // The size is asked of the open file, so it belongs to what was read even if the path has come
    // to name another file.
    return { bytes: buffer.subarray(0, length), size: (await file.stat()).size };
  } finally {
    await file.close();
  }
}
