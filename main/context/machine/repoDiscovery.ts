/** Finds the repositories in the folders where people keep their projects, so that an ask can name them at once. */
import { homedir } from "node:os";
import { join } from "node:path";
import { newWalkLimit, type ReadDirectory, walkDirectories } from "../../tools/files/fileWalk.ts";
import type { CrossSessionMemory } from "../memory/crossSessionMemory.ts";
import { locatorBaseName, toHomeLocator } from "../memory/places/locators.ts";

export interface DiscoveredRepo {
  /** From the home folder on. */
  locator: string;
  kind: "repo";
  labels: string[];
}

/**
 * Searched in this order with one shared budget, so a large early folder can use up what the later
 * ones would need.
 */
export const repoSearchRoots = ["dev", "src", "code", "Documents", "projects", "work"];

export interface DiscoveryOptions {
  home?: string;
  roots?: readonly string[];
  readdir?: ReadDirectory;
  maxDepth?: number;
  /** Folders looked into, over all roots. */
  maxDirs?: number;
  maxRepos?: number;
  signal?: AbortSignal;
}

export interface Discovery {
  repos: DiscoveredRepo[];
  /** The search stopped before its end. */
  partial: boolean;
}

/** Doesn't look into repositories. */
export async function discoverRepos({
  home = homedir(),
  roots = repoSearchRoots,
  readdir,
  maxDepth = 3,
  maxDirs = 600,
  maxRepos = 100,
  signal,
}: DiscoveryOptions = {}): Promise<Discovery> {
  const repos: DiscoveredRepo[] = [];
  // Counts down over all roots; each walk gets only what the earlier ones left over. With 600
  // folders allowed and 450 seen in "dev", "src" starts with 150.
  let remaining = maxDirs;
  for (const root of roots) {
    // Asked before each root: a root that can't be looked into any more makes the result partial.
    if (remaining <= 0 || repos.length >= maxRepos || signal?.aborted) return { repos, partial: true };
    const limit = newWalkLimit(remaining);
    const directories = walkDirectories(join(home, root), {
      limit,
      readdir,
      maxDepth,
      skipHidden: true,
      signal,
      // A folder that holds .git is still yielded, and so recorded, but nothing below it is
      // visited. Vendored repositories and submodules therefore don't show up on their own.
      descend: ({ entries }) => !entries.some(({ name }) => name === ".git"),
    });
    for await (const { abs, entries } of directories) {
      remaining--;
      const git = entries.find(({ name }) => name === ".git");
      if (!git) continue;
      const locator = toHomeLocator(abs, home);
      // In a linked worktree .git is a file that points to the main repository.
      const labels = [locatorBaseName(locator), ...(git.isDirectory() ? [] : ["worktree"])];
      repos.push({ locator, kind: "repo", labels });
      // Counts as partial even if this was the last repository there was, since the rest hasn't
      // been looked at.
      if (repos.length >= maxRepos) return { repos, partial: true };
    }
    if (limit.capped || signal?.aborted) return { repos, partial: true };
  }
  return { repos, partial: false };
}

/** Remembers the repositories that memory doesn't know yet, and the folders that hold several. */
export async function seedRepoDestinations({
  memory,
  ...options
}: DiscoveryOptions & {
  memory: Pick<CrossSessionMemory, "destinations" | "noteDestinations" | "promoteDestinationRoots"> | null;
}): Promise<{ repos: number; roots: number; incomplete: boolean }> {
  // Without memory there is nothing to fill, so the disk isn't searched at all.
  if (!memory) return { repos: 0, roots: 0, incomplete: false };
  const { repos, partial } = await discoverRepos(options);
  const known = new Set(memory.destinations().map(({ locator }) => locator));
  // Known places are left untouched, which makes it harmless to run this again: a second run over
  // the same folders reports 0 repositories and 0 roots.
  const added = repos.filter(({ locator }) => !known.has(locator));
  if (added.length === 0) return { repos: 0, roots: 0, incomplete: partial };
  memory.noteDestinations(added);
  // Comes after noting, so that the new repositories are already in memory when their common
  // folders are looked for.
  const roots = memory.promoteDestinationRoots({ onlyMissing: true });
  return { repos: added.length, roots: roots.length, incomplete: partial };
}
