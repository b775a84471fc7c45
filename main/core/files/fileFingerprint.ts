import { type BigIntStats, statSync } from "node:fs";

/** A text that changes whenever a file is written, replaced or given other rights; null when there is none. */
export function fileFingerprint(path: string): { fingerprint: string; stat: BigIntStats } | null {
  const stat = statSync(path, { bigint: true, throwIfNoEntry: false });
  if (!stat) return null;
  const { dev, ino, mode, size, mtimeNs, ctimeNs } = stat;
  return { fingerprint: [dev, ino, mode, size, mtimeNs, ctimeNs].join(":"), stat };
}
