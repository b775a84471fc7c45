/** Words of a command that name no file, whatever they look like: messages of commits and what is searched for. */
import type { Command } from "./commandKeys.ts";

const searches = new Set(["grep", "egrep", "fgrep", "rg", "ag", "git grep"]);
/** With these, the first operand is a file as well, or an option's value is one. */
const patternOption = /^(?:-[^-]*[ef]|--(?:reg|file|ignore-file))/;
const countOption = /^-[inlw]*[ABCm]$/;

const messageOption = /^(?:-[aqsv]*m|--message)$/;
const attachedMessage = /^(?:-[aqsv]*m.|--message=)/s;

/** Where they stand among the words that the shell reads. */
export function plainWords({ words, key, pieces, program, operation }: Command): ReadonlySet<number> {
  const start = (operation < pieces.length ? operation : program) + 1;
  const values = words.map(({ value }) => value);
  const found = key === "git commit" || key === "git merge" ? messages(values) : [];
  if (searches.has(key)) found.push(pattern(values, start));
  // The shell may make several words of one, and takes redirections out.
  return new Set(found.filter((at) => at >= start && !/[*?[{$`<>]/.test(words[at]?.bare ?? "")));
}

function messages(words: readonly string[]): number[] {
  // What looks like a further option may be one, when the one before it is itself a value.
  const isMessage = (word: string, at: number) =>
    attachedMessage.test(word) || (messageOption.test(words[at - 1] ?? "") && !word.startsWith("-"));
  return words.flatMap((word, at) => (isMessage(word, at) ? [at] : []));
}

/** The first word that can be one, or -1. Whatever is a file stands behind it. */
function pattern(words: readonly string[], start: number): number {
  if (words.some((word) => patternOption.test(word))) return -1;
  const first =
    countOption.test(words[start] ?? "") && /^\d+$/.test(words[start + 1] ?? "") ? start + 2 : start;
  return words.findIndex((word, at) => at >= first && (words[at - 1] === "--" || !word.startsWith("-")));
}
