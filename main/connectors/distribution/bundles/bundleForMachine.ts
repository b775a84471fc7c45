/** Chooses among the bundles of a release, of which there is often one for each system, told apart by its file name. */
import type { PackageDescriptor } from "../../../../common/connectors/distribution.ts";

/** The words that stand for each, as programs are told what they run on. */
type Names = Readonly<Record<string, readonly string[]>>;

const systems: Names = {
  darwin: ["darwin", "macos", "mac", "osx"],
  linux: ["linux"],
  win32: ["win32", "win64", "windows", "win"],
};
const processors: Names = {
  x64: ["x64", "amd64", "win64"],
  arm64: ["arm64", "aarch64"],
  ia32: ["ia32", "x86", "i386", "i686"],
  arm: ["arm", "armv7", "armv7l"],
};

export function bundleForMachine<Descriptor extends PackageDescriptor>(
  bundles: readonly Descriptor[],
  { platform, arch }: { platform: string; arch: string },
): Descriptor | undefined {
  return withoutOthers(withoutOthers(bundles, systems, platform), processors, arch)[0];
}

/** Leaves out bundles whose names speak only of other machines, unless there are no others. */
function withoutOthers<Descriptor extends PackageDescriptor>(
  bundles: readonly Descriptor[],
  names: Names,
  own: string,
): readonly Descriptor[] {
  const fitting = bundles.filter(({ identifier }) => {
    const words = wordsOf(identifier);
    const named = Object.keys(names).filter((name) => names[name]?.some((word) => words.includes(word)));
    return named.length === 0 || named.includes(own);
  });
  return fitting.length > 0 ? fitting : bundles;
}

function wordsOf(url: string): string[] {
  const file = url.slice(url.lastIndexOf("/") + 1).toLowerCase();
  return file.replace(/x86[-_]64/g, "x64").split(/[^a-z0-9]+/);
}
