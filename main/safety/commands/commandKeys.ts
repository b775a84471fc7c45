/** Names a sub-command by the program and the operation that it runs, as in `git status` or `npm run build`. */
import { isWrapperWord, readLine, type Subcommand } from "./commandText.ts";
import {
  globalOptions,
  isKeyProgram,
  type KeyProgram,
  opaqueGroups,
  operationOptions,
  takesSubOperation,
  versionFlags,
} from "./commandVocabulary.ts";
import { suffixOf } from "./gitMetadata.ts";

/** Why no key could be formed, and the word that stopped the reading. */
export interface KeyBlocker {
  kind: "option" | "value" | "opaque_group" | "no_program";
  token: string;
}

export interface CommandKey {
  /** Empty when none could be formed. */
  key: string;
  /** The key says all that the sub-command does. */
  covers: boolean;
  blocker?: KeyBlocker;
}

/** A sub-command with all that its key was read from. */
export interface Command extends Subcommand, CommandKey {
  /** The text cut at white space; the key knows no quotes. */
  pieces: readonly string[];
  /** Where the program stands among them. */
  program: number;
  /** Where the first operation word stands; the number of pieces when there is none. */
  operation: number;
  /** How many pieces were read to form the key. */
  read: number;
}

export function deriveCommandKey(subcommand: unknown): CommandKey {
  const { key, covers, blocker } = readCommand(subcommand);
  return { key, covers, blocker };
}

export function readCommands(line: unknown): Command[] {
  return readLine(line).map(commandOf);
}

/** Takes the whole text for one command. */
export function readCommand(subcommand: unknown): Command {
  return commandOf(readLine(subcommand, false)[0] ?? { text: "", separator: "", words: [] });
}

function commandOf({ text, separator, words }: Subcommand): Command {
  const pieces = text.split(/\s+/).filter(Boolean);
  const program = pieces.findIndex((piece) => !isWrapperWord(piece));
  const name = pieces[program];
  const made = (key: string, covers: boolean, found: Partial<Operations> = {}): Command => {
    const { operation = pieces.length, read = pieces.length, blocker } = found;
    return { text, separator, words, pieces, program, operation, read, key, covers, blocker };
  };
  if (name === undefined) return made("", false, { blocker: { kind: "no_program", token: "" } });
  const only = pieces.length === program + 2 ? (pieces[program + 1] as string) : "";
  if (only === "--help" || (Object.hasOwn(versionFlags, name) && versionFlags[name]?.includes(only))) {
    return made(`${name} ${only === "--help" ? only : "--version"}`, true);
  }
  if (!isKeyProgram(name)) return made(name, pieces.length === program + 1, { read: program + 1 });
  const found = readOperations(pieces, program + 1, name);
  if (found.blocker) return made("", false, found);
  const key = `${name} ${found.operations.join(" ")}`.trim();
  const suffix = suffixOf(words, key);
  const covers = suffix !== "" || (found.read === pieces.length && found.valueFits);
  return made(suffix ? `${key} (${suffix})` : key, covers, found);
}

type Operations = ReturnType<typeof readOperations>;

function readOperations(words: readonly string[], start: number, program: KeyProgram) {
  const known = globalOptions[program];
  const operations: string[] = [];
  let operation = words.length;
  let acting: { option: string; fits: boolean } | undefined;
  let at = start;
  const found = (blocker?: KeyBlocker) => {
    const read = Math.min(at, words.length);
    return { operations, operation, read, valueFits: acting?.fits !== false, blocker };
  };
  while (at < words.length) {
    const word = words[at++] as string;
    const [group] = operations;
    const named = `${program} ${group}`;
    if (word.startsWith("-") && group === undefined) {
      if (known.get(word) === ":") at++;
      else if (!known.has(word.split("=", 1)[0] as string)) return found({ kind: "option", token: word });
    } else if (word.startsWith("-")) {
      const options = operationOptions[named];
      const value = options?.valued?.[word];
      if (options?.acting?.has(word)) acting ??= { option: word, fits: true };
      else if (value) acting ??= { option: word, fits: value.test(words[at++] ?? "") };
      else if (!options?.skipped.has(word)) return found({ kind: "option", token: word });
    } else if (!/^[A-Za-z][\w:-]*$/.test(word)) return found({ kind: "value", token: word });
    else if (opaqueGroups.has(named)) return found({ kind: "opaque_group", token: named });
    else {
      if (group === undefined) operation = at - 1;
      operations.push(word);
      if (operations.length === 2 || !takesSubOperation(program, word)) break;
    }
  }
  if (acting && operations.length === 1) operations.push(acting.option);
  return found();
}
