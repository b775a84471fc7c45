/**
 * Tells commands whose key says less than they do: forms of harmless programs that write, delete or run something, and
 * lines that a shell reads differently than this program. Such a command always needs somebody's word.
 */
import { harmlessEffect, isSuspendedKey } from "./commandClassification.ts";
import { doesMoreThanItsKey } from "./commandForms.ts";
import { type CommandReading, readCommandKey } from "./commandKeys.ts";
import { isAssignment, readShellWords, type ShellWord } from "./commandText.ts";
import { holdsProgram, isSecretVariable, obeysFolderSettings, takesFilesBack } from "./folderSettings.ts";

export function isDoubtful(
  subcommand: string,
  reading: CommandReading = readCommandKey(subcommand),
  platform: NodeJS.Platform = process.platform,
  folders: readonly string[] = [],
): boolean {
  const words = readShellWords(subcommand);
  const { effect, discloses } = harmlessEffect(subcommand, reading);
  return (
    !words ||
    isSuspendedKey(reading.key) ||
    isReadDifferently(subcommand, words, reading, platform) ||
    hasTellingEnvironment(reading) ||
    (platform === "win32" && startsFromFolder(reading, folders)) ||
    redirectsElsewhere(words) ||
    doesMoreThanItsKey(words, reading) ||
    // What it prints goes to the model, and what it asks of others goes to them.
    words.some(({ variables }) => variables.some(isSecretVariable)) ||
    (discloses.includes("contents") && words.some(hidesPlace)) ||
    (reading.key === "git checkout" && folders.some((folder) => takesFilesBack(subcommand, folder))) ||
    (effect === "read" && folders.some((folder) => obeysFolderSettings(subcommand, reading, folder)))
  );
}

/** Whether a word may name any file, such as that of a credential: by a variable or as the home of somebody. */
function hidesPlace({ bare, variables }: ShellWord): boolean {
  return /^~[^/]/.test(bare) || !variables.every((name) => name === "HOME" || name === "PWD");
}

/** What cmd reads differently: other quotes, variables that can hold separators, a backslash that escapes nothing. */
const windowsMarks = /['^]|%(?:cd|cmdcmdline)%|%\w+:(?:~|[^%\s]+=)|\\(?![\w.\\])/i;

/** Whether a program of the folder's own would run in place of the one that is meant: cmd looks there first. */
function startsFromFolder({ words, program }: CommandReading, folders: readonly string[]): boolean {
  const names = words.slice(0, program + 1);
  return folders.some((folder) => names.some((name) => holdsProgram(folder, name)));
}

/** Whether cmd puts in the value of a variable, which may be a secret or another place. It leaves unknown names alone. */
function namesWindowsVariable(text: string): boolean {
  return [...text.matchAll(/%(?=([^%:]+)[%:])/g)].some(([, name = ""]) => process.env[name] !== undefined);
}

/** The last two are redirections that end the word before them or begin the next: `-delete</dev/null`, `<&--delete`. */
const misread = /^#|[()]|<<|&>|^(?!\d*[<>]).*[<>]|<&(?!(?:\d+|-)$)/s;

/** Whether braces are taken out before the name of a variable is read, as in `$TO{,}KEN`. */
function splitsVariable({ bare }: ShellWord): boolean {
  const brace = bare.search(/(?<!\$)\{/);
  return /\$\w+\{/.test(bare) || (brace >= 0 && bare.includes("$", brace));
}

/** Comments, here-documents, process substitution, functions, and names that the shell puts together first. */
function isReadDifferently(
  text: string,
  words: readonly ShellWord[],
  { words: pieces, program, operation }: CommandReading,
  platform: NodeJS.Platform,
): boolean {
  if (platform === "win32" && (windowsMarks.test(text) || namesWindowsVariable(text))) return true;
  // On Windows it prints the lines of files.
  if (platform === "win32" && pieces[program] === "find") return true;
  const lastName = operation < pieces.length ? operation : program;
  const marks = platform === "win32" ? /["$`*?[{]/ : /["'\\$`*?[{]/;
  const isPutTogether = pieces.slice(0, lastName + 1).some((word) => marks.test(word));
  return (
    isPutTogether ||
    words.some((word) => misread.test(word.bare) || word.variables.includes("") || splitsVariable(word))
  );
}

const harmlessVariables = /^(?:LANG|LC_\w+|TZ|TERM|NO_COLOR|CI)=/;

/** Variables can name programs and libraries to load; behind a wrapper other than env, they are programs themselves. */
function hasTellingEnvironment({ words, program }: CommandReading): boolean {
  const before = words.slice(0, program);
  const wrapper = before.findIndex((word) => !isAssignment(word) && word !== "env");
  return before.some(
    (word, at) => isAssignment(word) && (!harmlessVariables.test(word) || (wrapper >= 0 && at > wrapper)),
  );
}

/** Output that goes anywhere but to nothing or to another descriptor, and input that may come from the network. */
function redirectsElsewhere(words: readonly ShellWord[]): boolean {
  return words.some(({ bare, value, variables }, index) => {
    const next = words[index + 1];
    const writes = [...bare.matchAll(/>+(&?)([^<>]*)/g)].some(([, joined, rest]) => {
      const target = rest || next?.value || "";
      return target !== "/dev/null" && !(joined && /^(?:\d+|-)$/.test(target));
    });
    if (writes || !bare.includes("<")) return writes;
    const source = bare.endsWith("<") ? next : { value, variables };
    return source === undefined || source.variables.length > 0 || /\/dev\/(?:tcp|udp)\//.test(source.value);
  });
}
