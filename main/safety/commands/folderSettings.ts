/**
 * Commands that only read still obey the settings of the folder that they run in, and those may name programs to run or
 * secrets to send along. A folder comes from anybody, also with a repository inside a repository.
 */
import { existsSync } from "node:fs";
import path from "node:path";
import type { RepositoryReport } from "../../../common/tools/toolAssessment.ts";
import { isFile } from "../../core/process/searchPath.ts";
import type { EffectRecord } from "./commandClassification.ts";
import { type PlacedCommand, startFolder, unknownPlace } from "./commandPlaces.ts";
import { filesDecide, textOfFile } from "./projectFiles.ts";

/** What was asked about the folders of a line, by folder. */
export type Repositories = ReadonlyMap<string, RepositoryReport>;

/** The folders that git would work in for a line. */
export function repositoryFolders(commands: readonly PlacedCommand[]): string[] {
  return commands.filter(isGit).flatMap(runFolders);
}

export const isGit = ({ pieces, program }: PlacedCommand) => pieces[program] === "git";

/** Where a command may run, with and without its own options, which may mean something else behind an operation. */
function runFolders(command: PlacedCommand): string[] {
  // Without a folder, nothing runs.
  const folders = command.folders.filter((folder) => path.isAbsolute(folder) || folder === unknownPlace);
  return [...new Set(folders.flatMap((folder) => [folder, startFolder(command, folder)]))];
}

/** How the folder's settings make a command that is known to be harmless do more; empty when they don't. */
export function folderConcern(
  command: PlacedCommand,
  record: EffectRecord,
  repositories: Repositories,
): string {
  const folders = runFolders(command);
  if (isGit(command)) {
    const concerns = folders.map((folder) => repositoryConcern(command, record, repositories.get(folder)));
    return concerns.find(Boolean) ?? "";
  }
  return folders.some((folder) => filesDecide(command.pieces[command.program] ?? "", folder))
    ? "a file of its own names programs to run, or secrets to send along"
    : "";
}

function repositoryConcern(
  { key, behindLinks }: PlacedCommand,
  { discloses }: EffectRecord,
  report: RepositoryReport | undefined,
): string {
  if (!report) return "Mivo can't find out beforehand which repository it is";
  if (behindLinks && !report.isTop) return "what stands before it may have put another one in its place";
  const shown = discloses.includes("contents") ? report.contentsConcern : "";
  return report.concern || (key.startsWith("git remote") ? report.remoteConcern : shown);
}

/** Whether a `git checkout` takes back the changes of a file, as it does when its one operand is no branch. */
export function takesFilesBack(command: PlacedCommand, repositories: Repositories): boolean {
  const words = command.words.map(({ value }) => value);
  if (words.includes("-b") || words.includes("--orphan")) return false;
  const name = words.findLast((word) => !word.startsWith("-")) ?? "";
  return runFolders(command).some(
    (folder) =>
      existsSync(path.resolve(folder, name)) && !isBranch(repositories.get(folder)?.gitFolder ?? "", name),
  );
}

function isBranch(gitFolder: string, name: string): boolean {
  if (gitFolder === "") return false;
  const ref = `refs/heads/${name}`;
  try {
    const packed = textOfFile(path.join(gitFolder, "packed-refs"));
    return isFile(path.join(gitFolder, ref)) || packed.includes(` ${ref}\n`);
  } catch {
    return false;
  }
}
