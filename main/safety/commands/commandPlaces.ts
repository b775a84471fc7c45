/** The places that a command names by its options and operands. */
import { homedir, tmpdir } from "node:os";
import { isOutsideRoot } from "../sensitivePaths.ts";
import type { CommandReading } from "./commandKeys.ts";
import { readShellWords } from "./commandText.ts";

const folderOption = /^(?:-C|--(?:git-dir|work-tree))$/;

/** Whether one of them lies outside some folders, or may: a variable can stand for any place. */
export function namesPlaceOutside(
  subcommand: string,
  { words: pieces, program, key }: Pick<CommandReading, "words" | "program" | "key">,
  { cwd, folders }: { cwd: string; folders: readonly string[] },
): boolean {
  const words = readShellWords(subcommand) ?? [];
  // Most operands of git are names and messages.
  const takesPlaces = pieces[program] !== "git" || key === "git worktree add";
  const [root, ...named] = [...folders, tmpdir(), "/dev/null"];
  return words.some(({ value, variables }, at) => {
    if (
      !takesPlaces &&
      !folderOption.test(words[at - 1]?.value ?? "") &&
      !/^--(?:git-dir|work-tree)=/.test(value)
    ) {
      return false;
    }
    if (variables.length > 0) return true;
    // An option's value may stand right behind it.
    const place = value.replace(/^(?:--?[\w-]*=|-[A-Za-z](?=[/~.]))/, "");
    return isOutsideRoot(place, { root, named, cwd, home: homedir() });
  });
}
