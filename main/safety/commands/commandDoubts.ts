/**
 * Tells commands whose key says less than they do, and why: forms of harmless programs that write, delete or run
 * something, lines that a shell may read differently, and folders that change what a command does.
 */
import { quoteText } from "../../../common/text/text.ts";
import { holdsProgram } from "../../core/process/searchPath.ts";
import type { EffectRecord } from "./commandClassification.ts";
import { hasOddBraces, isKnownForm, isOrdinaryBuild } from "./commandFit.ts";
import type { Command } from "./commandKeys.ts";
import type { PlacedCommand } from "./commandPlaces.ts";
import { isAssignment, type ShellWord } from "./commandText.ts";
import { harmlessVariables } from "./commandVocabulary.ts";
import { folderConcern, type Repositories, takesFilesBack } from "./folderSettings.ts";

export interface Doubt {
  /** Full sentences; empty when nothing but the arguments raises it. */
  reason: string;
  /** Whether a rule for exactly this line may settle it. */
  isRulable: boolean;
}

export function doubtOf(
  command: PlacedCommand,
  record: EffectRecord,
  /** Of a folder that isn't among the `repositories`, nothing is known. */
  { repositories, platform }: { repositories: Repositories; platform: NodeJS.Platform },
): Doubt | null {
  const { words, pieces, program, folders, key } = command;
  const { effect, discloses } = record;
  const isBuild = effect === "build";
  const names = platform === "win32" ? pieces.slice(0, program + 1) : [];
  if (folders.some((folder) => names.some((name) => holdsProgram(folder, name)))) {
    return unrulable("This folder holds a program of the same name, which Windows would run instead.");
  }
  const unread = readingDoubt(command, platform, isBuild ? noPlace : harmlessSetting);
  if (unread) return unread;
  const concern = effect === "read" ? folderConcern(command, record, repositories) : "";
  if (concern) {
    return unrulable(
      `This only looks, but the folder that it looks at may make it do more: ${concern}. No rule can settle that, since the folder decides it.`,
    );
  }
  const secret = words.flatMap(({ variables }) => variables).find((name) => !harmlessVariables.test(name));
  if (secret !== undefined) {
    return rulable(
      `${quoteText(`$${secret}`)} may hold a secret, and whatever it holds would leave this machine or go to the model.`,
    );
  }
  if (discloses.includes("contents") && words.some(hidesPlace)) {
    return rulable(
      "This prints the contents of files, and a variable or somebody's home folder hides which ones.",
    );
  }
  if (!(isBuild ? isOrdinaryBuild(command) : isKnownForm(command))) return rulable("");
  return key === "git checkout" && takesFilesBack(command, repositories)
    ? rulable("This checkout names files, whose changes would be lost.")
    : null;
}

const rulable = (reason: string): Doubt => ({ reason, isRulable: true });
const unrulable = (reason: string): Doubt => ({ reason, isRulable: false });

/** Whether a shell may run something else than what this program reads. */
export function readingDoubt(
  command: Command,
  platform: NodeJS.Platform = process.platform,
  harmless = harmlessSetting,
): Doubt | null {
  const misread = platform === "win32" ? windowsMisreads(command) : misreadWord(command);
  if (misread) {
    return rulable(
      `Mivo can't tell for certain how a shell reads ${quoteText(misread)} here, so it can't say what this command does.`,
    );
  }
  const setting = tellingAssignment(command, harmless);
  if (setting) {
    return rulable(
      `${quoteText(setting)} is set for this command only, and such a variable may name something to load or to run.`,
    );
  }
  return redirectsElsewhere(command.words)
    ? rulable("This command reads or writes through a redirection that Mivo can't follow.")
    : null;
}

/** The variables of which it is known where they lead. */
const isFolder = (variable: string) => variable === "HOME" || variable === "PWD";

/** Whether a word may name any file, such as that of a credential: by a variable or as the home of somebody. */
function hidesPlace({ bare, variables }: ShellWord): boolean {
  return /^~[^/]/.test(bare) || !variables.every(isFolder);
}

/**
 * Comments, here-documents, process substitution, functions, and redirections that end the word before them or begin the
 * next: `-delete</dev/null`, `<&--delete`.
 */
const misread = /^[#{}]$|^#|[()]|<<|&>|^(?!\d*[<>]).*[<>]|<&(?!(?:\d+|-)$)/s;

/** A word that shells don't all read as this program does, or that they put together first. */
function misreadWord({ words, pieces, program, operation, read }: Command): string | undefined {
  /** The words of the key must be what they seem, and stand where they seem to. */
  const isOther = ({ text, value, bare, variables }: ShellWord, at: number) =>
    text !== pieces[at] ||
    /[*?[{]/.test(bare) ||
    (at <= program || at >= operation ? value !== text : !variables.every(isFolder));
  return words.find(
    (word, at) =>
      (at < read && isOther(word, at)) ||
      misread.test(word.bare) ||
      word.variables.includes("") ||
      hasOddBraces(word),
  )?.text;
}

/** What cmd reads differently: other quotes, variables that can hold separators, a backslash that escapes nothing. */
const windowsMarks = /['^]|%(?:cd|cmdcmdline)%|%\w+:(?:~|[^%\s]+=)|\\(?![\w.\\])/i;
/** Windows signs the user in there at the first look. */
const networkPlace = /(?:^|[^:\\/])[\\/]{2}[^\\/]/;

function windowsMisreads(command: Command): string | undefined {
  const { text, pieces, program } = command;
  const [marked] = windowsMarks.exec(text) ?? networkPlace.exec(text) ?? [];
  // Nothing may stand before a program, and "find" prints the lines of files.
  const odd = program > 0 ? pieces[0] : pieces[program] === "find" ? "find" : undefined;
  return (
    marked ??
    odd ??
    windowsVariable(text) ??
    misreadWord({ ...command, words: command.words.map(asOnWindows) })
  );
}

/** Backslashes are plain letters there. */
function asOnWindows(word: ShellWord): ShellWord {
  return word.text.includes("\\") ? { ...word, value: word.text, bare: word.text } : word;
}

/** Cmd puts in the value of a variable, which may be a secret or another place. It leaves unknown names alone. */
function windowsVariable(text: string): string | undefined {
  return [...text.matchAll(/%(?=([^%:]+)[%:])/g)]
    .map(([, name = ""]) => name)
    .find((name) => process.env[name] !== undefined);
}

/** With a slash, a language is a folder whose texts and tables are loaded. */
const harmlessSetting =
  /^(?:TZ=|(?:GIT_)?PAGER=(?:cat)?$|(?:LANG|LC_\w+|TERM|NO_COLOR|CI|NODE_ENV|FORCE_COLOR|COLUMNS)=[^/]*$)/;
/** What a build finds by a mere name is the project's or the user's own. */
const noPlace = /^\w+=[\w.,:@%+=-]*$/;

/** Variables can name programs and libraries to load; behind a wrapper other than env, they are programs themselves. */
function tellingAssignment({ pieces, program }: Command, harmless: RegExp): string | undefined {
  const before = pieces.slice(0, program);
  const wrapper = before.findIndex((word) => !isAssignment(word) && word !== "env");
  return before.find(
    (word, at) => isAssignment(word) && (!harmless.test(word) || (wrapper >= 0 && at > wrapper)),
  );
}

/**
 * Output that goes anywhere but to nothing or to what is printed, and input that may come from the network. By a further
 * descriptor, input could stand in for a file that is a link to `/dev/fd/3`, such as a repository's settings.
 */
function redirectsElsewhere(words: readonly ShellWord[]): boolean {
  return words.some(({ bare, value, variables }, index) => {
    const next = words[index + 1];
    const writes = [...bare.matchAll(/>+(&?)([^<>]*)/g)].some(([, joined, rest]) => {
      const target = rest || next?.value || "";
      return target !== "/dev/null" && !(joined && /^[12-]$/.test(target));
    });
    if (writes || /[1-9]\d*</.test(bare)) return true;
    if (!bare.includes("<")) return false;
    const source = bare.endsWith("<") ? next : { value, variables };
    return source === undefined || source.variables.length > 0 || /\/dev\/(?:tcp|udp)\//.test(source.value);
  });
}
