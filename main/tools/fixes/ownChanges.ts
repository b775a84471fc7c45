/** Tells the files that programs change from those that the user had changed before, so that only the former are committed. */
import { lstatSync } from "node:fs";
import { join } from "node:path";
import type { ToolContext } from "../../../common/tools/toolDefinition.ts";
import { fileFingerprint } from "../../core/files/fileFingerprint.ts";
import { Refusal } from "../pulls/pullCalls.ts";
import {
  type CommandOutcome,
  clipToolText,
  runToolCommandOk,
  shellQuoteLine,
  withTempTextFile,
} from "../shell/toolCommand.ts";

export interface ChangeWatch {
  /** Whether anything changed since the last look; null when git doesn't tell. */
  look(): Promise<boolean | null>;
  /** Changed by programs alone. */
  own(): string[];
  /** Changed by programs and, before them, by the user. */
  mixed(): string[];
}

export async function watchChanges(context: ToolContext, root: string): Promise<ChangeWatch> {
  const before = await changedFiles(context, root);
  // Taken for no changes, it would have the user's own committed.
  if (typeof before === "string") throw new Refusal(`git could not tell what is changed here: ${before}`);
  const touched = new Set<string>();
  let last = before;
  return {
    async look() {
      const now = await changedFiles(context, root);
      if (typeof now === "string") return null;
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

/** All that isn't committed, each with a mark that changes with the file; or why git doesn't tell. */
async function changedFiles(context: ToolContext, root: string): Promise<Map<string, string> | string> {
  const command = "git status --porcelain -z --no-renames --untracked-files=all";
  const { ok, out, result } = await runToolCommandOk(context, command, root);
  if (!ok) return clipToolText(out, 400);
  const paths = (result.stdout ?? "")
    .split("\0")
    .filter(Boolean)
    .map((entry) => entry.slice(3));
  return new Map(
    paths.map((path) => [path, fileFingerprint(join(root, path), lstatSync)?.fingerprint ?? "gone"]),
  );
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
