/** Unpacks a bundle, once all its names and sizes were found harmless. */
import { createWriteStream } from "node:fs";
import { mkdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { type Entry, fromBuffer, type ZipFile } from "yauzl";
import { codeOf, DistributionError } from "../keys/distributionError.ts";
import { archiveName, isStrictlyInside, runtimeName, safeBundlePath } from "./bundleFiles.ts";

const maxEntries = 20_000;
const maxUnpackedBytes = 200 * 1024 ** 2;

/** Returns the paths of the files, in the order of the archive. */
export async function extractBundle(archive: Buffer, folder: string): Promise<string[]> {
  try {
    const zip = await open(withoutSignature(archive));
    const files = await safeFiles(zip, folder);
    for (const [path, entry] of files) {
      const target = join(folder, path);
      await mkdir(dirname(target), { recursive: true, mode: 0o700 });
      await pipeline(await contentOf(zip, entry), createWriteStream(target, { mode: 0o600 }));
    }
    return [...files.keys()];
  } catch (error) {
    // A full disk says nothing of the archive.
    const isDiskFull = ["ENOSPC", "EDQUOT"].includes(codeOf(error, ""));
    if (isDiskFull || error instanceof DistributionError) throw error;
    throw unsafe("The MCPB archive could not be safely extracted");
  }
}

/** The format's own tool signs by a block behind the archive, where readers of archives expect nothing. */
function withoutSignature(file: Buffer): Buffer {
  const [start, end] = ["MCPB_SIG_V1", "MCPB_SIG_END"] as const;
  const at = file.subarray(-end.length).equals(Buffer.from(end)) ? file.lastIndexOf(start) : -1;
  return at < 0 ? file : file.subarray(0, at);
}

function open(archive: Buffer): Promise<ZipFile> {
  return new Promise((resolve, reject) => {
    // Names are judged here: the reader itself refuses harmless ones and lets others pass.
    const options = { lazyEntries: true, decodeStrings: false };
    fromBuffer(archive, options, (error, zip) => (error ? reject(error) : resolve(zip)));
  });
}

/** Judges every entry before any is unpacked. */
async function safeFiles(zip: ZipFile, folder: string): Promise<Map<string, Entry>> {
  const files = new Map<string, Entry>();
  let [count, size] = [0, 0];
  await new Promise<void>((resolve, reject) => {
    zip.on("error", reject);
    zip.on("end", resolve);
    zip.on("entry", (entry: Entry) => {
      // Bytes, whatever its type says.
      const path = safeBundlePath(String(entry.fileName));
      count++;
      size += entry.uncompressedSize;
      if (path === null) return reject(unsafe("The MCPB archive contains an unsafe path"));
      if (count > maxEntries || size > maxUnpackedBytes) {
        return reject(unsafe("The MCPB archive exceeds safe extraction limits"));
      }
      if (!path.endsWith("/")) {
        if (!isStrictlyInside(folder, join(folder, path))) {
          return reject(unsafe("The MCPB archive contains an unsafe path"));
        }
        files.set(path, entry);
      }
      zip.readEntry();
    });
    zip.readEntry();
  });
  if ([...files.keys()].some(isReserved)) throw unsafe("The MCPB archive uses a reserved file name");
  if (!files.has("manifest.json")) {
    throw new DistributionError("invalid-manifest", "The MCPB bundle has no root manifest.json");
  }
  return files;
}

function isReserved(path: string): boolean {
  const name = path.toLowerCase();
  return name === archiveName || name === runtimeName || name.startsWith(`${runtimeName}/`);
}

/** Its stream fails when the entry is longer or shorter than the archive says. */
function contentOf(zip: ZipFile, entry: Entry): Promise<Readable> {
  return new Promise((resolve, reject) => {
    zip.openReadStream(entry, (error, stream) => (error ? reject(error) : resolve(stream)));
  });
}

const unsafe = (message: string) => new DistributionError("unsafe-archive", message);
