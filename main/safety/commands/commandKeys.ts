/** Names a sub-command by the program and the operation that it runs, as in `git status` or `npm run build`. */
import { trimmed } from "../../../common/records.ts";
import { isWrapperWord } from "./commandText.ts";
import {
  globalOptions,
  groupOptions,
  isKeyProgram,
  type KeyProgram,
  opaqueGroups,
  takesSubOperation,
  versionFlags,
} from "./commandVocabulary.ts";
import { keySuffix } from "./gitMetadata.ts";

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

/** A key with the words that it was read from. */
export interface CommandReading extends CommandKey {
  /** The sub-command cut at white space. */
  words: string[];
  /** Where the program stands among them. */
  program: number;
  /** Where the first operation word stands; the number of words when there is none. */
  operation: number;
  /** How many words were read to form the key. */
  read: number;
}

export function deriveCommandKey(subcommand: unknown): CommandKey {
  const { key, covers, blocker } = readCommandKey(subcommand);
  return blocker ? { key, covers, blocker } : { key, covers };
}

export function commandKeyText(subcommand: unknown): string {
  return readCommandKey(subcommand).key;
}

export function keyCoversCommand(subcommand: unknown): boolean {
  const { key, covers } = readCommandKey(subcommand);
  return key !== "" && covers;
}

export function readCommandKey(subcommand: unknown): CommandReading {
  const text = trimmed(subcommand);
  const words = text.split(/\s+/).filter(Boolean);
  const program = words.findIndex((word) => !isWrapperWord(word));
  const name = words[program];
  const nothing = { words, program, operation: words.length, read: words.length };
  if (name === undefined) {
    return { ...nothing, key: "", covers: false, blocker: { kind: "no_program", token: "" } };
  }
  const only = words.length === program + 2 ? (words[program + 1] as string) : "";
  if (only === "--help" || (Object.hasOwn(versionFlags, name) && versionFlags[name]?.includes(only))) {
    return { ...nothing, key: `${name} ${only === "--help" ? only : "--version"}`, covers: true };
  }
  if (!isKeyProgram(name)) {
    return { ...nothing, key: name, covers: words.length === program + 1, read: program + 1 };
  }
  const found = readOperations(words, program + 1, name);
  if (found.blocker) return { words, program, ...found, key: "", covers: false };
  const key = [name, ...found.operations].join(" ");
  const suffix = keySuffix(text, key);
  return {
    words,
    program,
    operation: found.operation,
    read: found.read,
    key: suffix ? `${key} (${suffix})` : key,
    covers: suffix !== "" || (found.read === words.length && found.valueFits),
  };
}

interface Operations {
  operations: string[];
  operation: number;
  read: number;
  valueFits: boolean;
  blocker?: KeyBlocker;
}

function readOperations(words: readonly string[], start: number, program: KeyProgram): Operations {
  const { valued, bare } = globalOptions[program];
  const operations: string[] = [];
  let operation = words.length;
  let acting: { option: string; fits: boolean } | null = null;
  let at = start;
  const blocked = (kind: KeyBlocker["kind"], token: string): Operations => ({
    operations,
    operation,
    read: at + 1,
    valueFits: false,
    blocker: { kind, token },
  });

  for (; at < words.length; at++) {
    const word = words[at] as string;
    const [group] = operations;
    if (word.startsWith("-")) {
      if (group === undefined) {
        const name = word.split("=", 1)[0] as string;
        if (valued.has(word)) at++;
        else if (!bare.has(word) && !(word.includes("=") && (valued.has(name) || bare.has(name)))) {
          return blocked("option", word);
        }
        continue;
      }
      const key = `${program} ${group}`;
      const options = Object.hasOwn(groupOptions, key) ? groupOptions[key] : undefined;
      if (options?.skipped.has(word)) continue;
      if (options?.acting.has(word)) acting ??= { option: word, fits: true };
      else if (options && Object.hasOwn(options.valued, word)) {
        const value = words[++at] ?? "";
        acting ??= { option: word, fits: value !== "" && options.valued[word]?.test(value) === true };
      } else return blocked("option", word);
      continue;
    }
    if (!/^[A-Za-z][\w:-]*$/.test(word)) return blocked("value", word);
    if (group !== undefined && opaqueGroups.has(`${program} ${group}`)) {
      return blocked("opaque_group", `${program} ${group}`);
    }
    if (group === undefined) operation = at;
    operations.push(word);
    if (operations.length === 2 || !takesSubOperation(program, word)) {
      at++;
      break;
    }
  }
  const [group, further] = operations;
  if (acting && group !== undefined && further === undefined && takesSubOperation(program, group)) {
    operations.push(acting.option);
  }
  return { operations, operation, read: Math.min(at, words.length), valueFits: acting?.fits !== false };
}
