/** Words of a command that name no file, whatever they look like: messages of commits and what is searched for. */
import { readCommandKey } from "./commandKeys.ts";
import { readShellWords, splitShellWords } from "./commandText.ts";

const searches = new Set(["grep", "egrep", "fgrep", "rg", "ag", "git grep"]);
/** The pattern is given by an option, so that all operands are files. */
const patternOption = /^(?:-[A-Za-z]*[ef]|--(?:reg|file))/;
const countOption = /^-[inlw]*[ABCm]$/;

const messageOption = /^(?:-[aqsv]*m|--message)$/;
const attachedMessage = /^(?:-[aqsv]*m.|--message=)/s;

/** The words of a sub-command as the shell reads them, without those that name no file. */
export function wordsButPlainText(subcommand: string): string[] {
  const words = splitShellWords(subcommand);
  const { key, words: pieces, program, operation } = readCommandKey(subcommand);
  if (key === "git commit" || key === "git merge") {
    return words.filter(
      (word, at) => !attachedMessage.test(word) && !messageOption.test(words[at - 1] ?? ""),
    );
  }
  const start = words.indexOf(pieces[operation] ?? pieces[program] ?? "") + 1;
  if (start === 0 || !searches.has(key) || words.some((word) => patternOption.test(word))) return words;
  const pattern = words.findIndex((word, at) => {
    const before = words[at - 1] ?? "";
    const isCount = countOption.test(before) && /^\d+$/.test(word);
    return at >= start && (before === "--" || !(word.startsWith("-") || isCount));
  });
  // The shell may make several words of one, and takes redirections out.
  const isOne = !/[*?[{$`<>]/.test(readShellWords(subcommand)?.[pattern]?.bare ?? "*");
  return isOne ? words.filter((_, at) => at !== pattern) : words;
}
