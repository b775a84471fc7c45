/** Tells the files that programs change from those that the user had changed before, so that only the former are committed. */
import { join } from "node:path";
import type { ToolContext } from "../../../common/tools/toolDefinition.ts";
import { fileFingerprint } from "../../core/files/fileFingerprint.ts";
import {
  type CommandOutcome,
  runToolCommand,
  runToolCommandOk,
  shellQuoteLine,
  withTempTextFile,
} from "../shell/toolCommand.ts";

export interface ChangeWatch {
  /** Whether anything changed since the last look. */
  look(): Promise<boolean>;
  /** Changed by programs alone. */
  own(): string[];
  /** Changed by programs and, before them, by the user. */
  mixed(): string[];
}

export async function watchChanges(context: ToolContext, root: string): Promise<ChangeWatch> {
  const before = await changedFiles(context, root);
  const touched = new Set<string>();
  let last = before;
  return {
    async look() {
      const now = await changedFiles(context, root);
      const paths = [...new Set([...last.keys(), ...now.keys()])];
      const changed = paths.filter((path) => now.get(path) !== last.get(path));
      for (const path of changed) touched.add(path);
      last = now;
      return changed.length > 0;
    },
    own: () => [...touched].filter((path) => last.has(path) && !before.has(path)),
    mixed: () => [...touched].filter((path) => before.has(path)),
  };
}

/** All that isn't committed, each with a mark that changes with the file. */
async function changedFiles(context: ToolContext, root: string): Promise<Map<string, string>> {
  const command = "git status --porcelain -z --no-renames --untracked-files=all";
  const { stdout = "" } = await runToolCommand(context, command, root);
  const paths = stdout
    .split("\0")
    .filter(Boolean)
    .map((entry) => entry.slice(3));
  return new Map(paths.map((path) => [path, fileFingerprint(join(root, path))?.fingerprint ?? "gone"]));
}

/** Commits these files and nothing else, whatever is staged. */
export function commitFiles(
  context: ToolContext,
  root: string,
  files: readonly string[],
  message: string,
): Promise<CommandOutcome> {
  return withTempTextFile(files.join("\0"), async (list) => {
    const paths = `--pathspec-from-file=${shellQuoteLine(list)} --pathspec-file-nul`;
    const git = (command: string) =>
      runToolCommandOk(context, `git --literal-pathspecs ${command} ${paths}`, root);
    // A commit of certain files takes only those that git knows.
    const added = await git("add -A");
    return added.ok ? git(`commit -m ${shellQuoteLine(message)}`) : added;
  });
}
