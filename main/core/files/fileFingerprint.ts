import { type BigIntStats, statSync } from "node:fs";

/**
 * A text that changes whenever a file is written, replaced or given other rights; null when there is none. With
 * `lstatSync` it is that of a link itself.
 */
export function fileFingerprint(
  path: string,
  look = statSync,
): { fingerprint: string; stat: BigIntStats } | null {
  const stat = look(path, { bigint: true, throwIfNoEntry: false });
  if (!stat) return null;
  const { dev, ino, mode, size, mtimeNs, ctimeNs } = stat;
  return { fingerprint: [dev, ino, mode, size, mtimeNs, ctimeNs].join(":"), stat };
}
