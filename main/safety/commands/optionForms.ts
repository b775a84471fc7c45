/** Reads the options and operands of a command by what is known of its program. */
import type { ShellWord } from "./commandText.ts";

/** Whether the operands only choose what is shown, with the options `given` and their values. */
export type OperandsFit = (
  operands: readonly ShellWord[],
  given: readonly (readonly [name: string, value: string])[],
  args: readonly ShellWord[],
) => boolean;

/** Whether all arguments are known. */
export function fits(
  args: readonly ShellWord[],
  options: ReadonlyMap<string, string>,
  operandsFit: OperandsFit = () => true,
): boolean {
  const operands: ShellWord[] = [];
  const given: [name: string, value: string][] = [];
  for (let at = 0; at < args.length; at++) {
    const word = args[at] as ShellWord;
    const { value } = word;
    if (value === "--") {
      operands.push(...args.slice(at + 1));
      break;
    }
    if (!value.startsWith("-") || value === "-") {
      operands.push(word);
      continue;
    }
    const found = readOption(options, value);
    if (!found) return false;
    const next = found.takesNext ? (args[++at]?.value ?? "") : "";
    // What looks like an option is one for some, whatever stands before it.
    if (/^-\D/.test(next)) return false;
    given.push(...found.names.map((name): [string, string] => [name, found.value ?? next]));
  }
  return operandsFit(operands, given, args);
}

/** The options in a word, with the value of the last one when it stands there, too; null when any isn't known. */
function readOption(options: ReadonlyMap<string, string>, word: string) {
  const name = word.split("=", 1)[0] as string;
  const whole = options.get(name);
  if (whole !== undefined && name === word) return { names: [name], takesNext: /[:_]/.test(whole) };
  if (whole !== undefined && name.length > 2) {
    return { names: [name], value: word.slice(name.length + 1), takesNext: false };
  }
  if (word.startsWith("--")) return null;
  if (/^-\d+$/.test(word)) return { names: [], takesNext: false };
  const names: string[] = [];
  for (let at = 1; at < word.length; at++) {
    const letter = `-${word[at]}`;
    const kind = options.get(letter);
    if (kind === undefined) return null;
    names.push(letter);
    const value = word.slice(at + 1);
    if (value === "") return { names, takesNext: /[:_]/.test(kind) };
    if (kind === "_") return /^\d+$/.test(value) ? { names, value, takesNext: false } : null;
    if (kind) return { names, value: value.replace(/^=/, ""), takesNext: false };
  }
  return { names, takesNext: false };
}
