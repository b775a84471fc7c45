/**
 * Tells commands whose key says less than they do: forms of harmless programs that write, delete or run something, and
 * lines that a shell reads differently than this program. Such a command always needs somebody's word.
 */
import { isSuspendedKey } from "./commandClassification.ts";
import { type CommandReading, readCommandKey } from "./commandKeys.ts";
import { isAssignment, readShellWords, type ShellWord } from "./commandText.ts";

export function isDoubtful(
  subcommand: string,
  reading: CommandReading = readCommandKey(subcommand),
  platform: NodeJS.Platform = process.platform,
): boolean {
  const words = readShellWords(subcommand);
  return (
    !words ||
    isSuspendedKey(reading.key) ||
    isReadDifferently(subcommand, words, reading, platform) ||
    hasTellingEnvironment(reading) ||
    writesToFile(words) ||
    namesProgramOrConfiguration(reading) ||
    doesMoreThanItsKey(words, reading)
  );
}

/** Comments, here-documents, process substitution, functions and quotes in the place of the operation. */
function isReadDifferently(
  text: string,
  words: readonly ShellWord[],
  { words: pieces, program, operation }: CommandReading,
  platform: NodeJS.Platform,
): boolean {
  if (platform === "win32" && /['^]/.test(text)) return true;
  const lastName = operation < pieces.length ? operation : program;
  const isQuotedName = pieces.slice(0, lastName + 1).some((word) => /["'\\]/.test(word));
  return isQuotedName || words.some(({ bare }) => /^#|[()]|<<|\$['"]|&>/.test(bare));
}

const harmlessVariables = /^(?:LANG|LC_\w+|TZ|TERM|NO_COLOR|CI)=/;

/** Variables can name programs and libraries to load. */
function hasTellingEnvironment({ words, program }: CommandReading): boolean {
  return words.slice(0, program).some((word) => isAssignment(word) && !harmlessVariables.test(word));
}

/** Output that goes anywhere but to nothing or to another descriptor. */
function writesToFile(words: readonly ShellWord[]): boolean {
  return words.some(({ bare }, index) =>
    [...bare.matchAll(/>+(&?)([^<>]*)/g)].some(([, joined, rest]) => {
      const target = rest || words[index + 1]?.value || "";
      return target !== "/dev/null" && !(joined && /^(?:\d+|-)$/.test(target));
    }),
  );
}

/** Options before the operation, or anywhere where a program takes them so. */
const configurationOptions: Record<string, { anywhere?: boolean; options: RegExp }> = {
  git: { options: /^(?:-c|--config-env|--exec-path|--git-dir)(?:=|$)/ },
  docker: { options: /^(?:--config|-H|--host|--context)(?:=|$)/ },
  kubectl: { anywhere: true, options: /^(?:--kubeconfig|--server|-s)(?:=|$)/ },
  npm: { anywhere: true, options: /^--(?:userconfig|globalconfig|script-shell)(?:=|$)/ },
  pnpm: { anywhere: true, options: /^--(?:config|script-shell)(?:[.=]|$)/ },
  yarn: { anywhere: true, options: /^--use-yarnrc(?:=|$)/ },
  cargo: { anywhere: true, options: /^--config(?:=|$)/ },
};

function namesProgramOrConfiguration({ words, program, operation }: CommandReading): boolean {
  const name = words[program] ?? "";
  const known = Object.hasOwn(configurationOptions, name) ? configurationOptions[name] : undefined;
  if (!known) return false;
  const looked = words.slice(program + 1, known.anywhere ? undefined : operation);
  return looked.some((word) => known.options.test(word));
}

type FormTest = (args: readonly string[]) => boolean;

const has =
  (option: RegExp): FormTest =>
  (args) =>
    args.some((word) => option.test(word));

/** Long options may be shortened, as `--outp=f` for `--output=f`. */
const hasLong =
  (...names: string[]): FormTest =>
  (args) =>
    args.some((word) => {
      const [given = ""] = word.split("=", 1);
      return given.length > 3 && names.some((name) => name.startsWith(given));
    });

const any =
  (...tests: FormTest[]): FormTest =>
  (args) =>
    tests.some((test) => test(args));

/** More words than a number that are neither options nor the values of some. */
const hasMoreOperands =
  (most: number, valuedOptions = /^$/): FormTest =>
  (args) => {
    const operands = args.filter((word, at) => !/^-./.test(word) && !valuedOptions.test(args[at - 1] ?? ""));
    return operands.length > most;
  };

/** Scripts that only choose, print or replace lines. */
const harmlessSed =
  /^(?:\s*(?:\d+|\$|\/[^/]*\/)?(?:,(?:\d+|\$|\/[^/]*\/|[+~]\d+))?\s*!?\s*(?:[pdqDP=]|s([/|,#:])(?:(?!\1)[^\\]|\\.)*\1(?:(?!\1)[^\\]|\\.)*\1[gIip\d]*)\s*(?:;|\n|$))+$/;

const sedDoesMore: FormTest = (args) => {
  if (has(/^(?:-[a-zA-Z]*[fi]|--file|--in-place)/)(args)) return true;
  const given = args.flatMap((word, at) => {
    if (/^(?:-[a-zA-Z]*e|--expression)$/.test(word)) return [args[at + 1] ?? ""];
    return word.startsWith("--expression=") ? [word.slice(13)] : [];
  });
  const scripts = given.length > 0 ? given : args.filter((word) => !word.startsWith("-")).slice(0, 1);
  return !scripts.every((script) => harmlessSed.test(script));
};

const lists = has(/^(?:-l|--list|--contains|--no-contains|--merged|--no-merged|--points-at)(?:=|$)/);
const listsOrNothing =
  (writes: RegExp): FormTest =>
  (args) =>
    has(writes)(args) || (!lists(args) && hasMoreOperands(0, /^--(?:sort|format|color|column)$/)(args));

const gitOutput = hasLong("--output");
const gitPrograms = has(/^--(?:upload-pack|receive-pack|exec)(?:=|$)/);

/** By program, or by program and operation. */
const widerForms: Record<string, FormTest> = {
  find: has(/^-(?:delete|exec|execdir|ok|okdir|fprint\w*|fls)$/),
  fd: any(has(/^-[A-Za-z]*[xX]/), hasLong("--exec", "--exec-batch")),
  tree: any(has(/^-[A-Za-z]*[oR]/), hasLong("--output")),
  sort: any(has(/^-[A-Za-z]*o/), hasLong("--output", "--compress-program")),
  rg: has(/^--(?:pre|hostname-bin)(?:=|$)/),
  ag: has(/^--pager(?:=|$)/),
  less: any(has(/^(?:\+|-[A-Za-z]*[oOk])/), hasLong("--log-file", "--LOG-FILE")),
  base64: any(has(/^-[A-Za-z]*o/), hasLong("--output")),
  awk: () => true,
  sed: sedDoesMore,
  uniq: hasMoreOperands(1, /^-[fsw]$/),
  xxd: any(has(/^-r/), hasMoreOperands(1, /^-(?:[cglonsR]|cols|len|seek|name)$/)),
  file: has(/^-[A-Za-z]*C|^--compile$/),
  date: any(has(/^-[uR]*s/), hasLong("--set"), (args) =>
    args.some(
      (word, at) =>
        !/^[-+]/.test(word) && !/^-[A-Za-z]*[drfIjv]$|^--(?:date|reference|file)$/.test(args[at - 1] ?? ""),
    ),
  ),
  hostname: any(has(/^(?:-[A-Za-z]*[Fb]|--file|--boot)/), hasMoreOperands(0)),
  arch: (args) => args.length > 0,
  "git grep": any(has(/^-[A-Za-z]*O/), hasLong("--open-files-in-pager")),
  "git branch": listsOrNothing(
    /^(?:-[A-Za-z]*[dDmMcCfu]|--(?:delete|move|copy|force|edit-description|set-upstream\S*|unset-upstream|track|create-reflog)(?:=|$))/,
  ),
  "git tag": listsOrNothing(
    /^(?:-[A-Za-z]*[dasumFfe]|--(?:delete|annotate|sign|local-user|message|file|force|edit)(?:=|$))/,
  ),
};

function doesMoreThanItsKey(
  words: readonly ShellWord[],
  { words: pieces, program, operation }: CommandReading,
): boolean {
  const name = pieces[program] ?? "";
  const operationWord = pieces[operation];
  const key = operationWord && name === "git" ? `git ${operationWord}` : name;
  const start = words.findIndex(({ value }) => value === (operationWord ?? name)) + 1;
  const args = words.slice(start);
  const values = args.map(({ value }) => value);
  if (name === "git" && (gitOutput(values) || gitPrograms(values))) return true;
  const test = Object.hasOwn(widerForms, key) ? widerForms[key] : undefined;
  // What the shell puts in place of such a word may be the very option that is looked for.
  return test !== undefined && (test(values) || args.some(({ bare }) => /^[$*?[{]|\{[^}]*,-/.test(bare)));
}
