/** Compares version texts such as "v1.4.0-beta.2": -1, 0 or 1. A release comes after its own pre-releases. */
export function compareVersions(a: string, b: string): number {
  const [first, second] = [parseVersion(a), parseVersion(b)];
  for (let part = 0; part < 3; part++) {
    const difference = Math.sign((first.release[part] ?? 0) - (second.release[part] ?? 0));
    if (difference !== 0) return difference;
  }
  if (!first.prerelease || !second.prerelease) return Number(!first.prerelease) - Number(!second.prerelease);
  return comparePrereleases(first.prerelease, second.prerelease);
}

function parseVersion(version: string): { release: number[]; prerelease: string[] | null } {
  const [release = "", prerelease] = version.trim().replace(/^v/i, "").split("-");
  return {
    release: release.split(".").map((part) => (/^\d+$/.test(part) ? Number(part) : 0)),
    prerelease: prerelease ? prerelease.split(".") : null,
  };
}

function comparePrereleases(a: readonly string[], b: readonly string[]): number {
  for (let at = 0; at < Math.max(a.length, b.length); at++) {
    const [left, right] = [a[at], b[at]];
    if (left === undefined || right === undefined) return left === undefined ? -1 : 1;
    if (left === right) continue;
    const areNumbers = /^\d+$/.test(left) && /^\d+$/.test(right);
    const difference = areNumbers ? Math.sign(Number(left) - Number(right)) : left < right ? -1 : 1;
    if (difference !== 0) return difference;
  }
  return 0;
}
