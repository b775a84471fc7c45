/** Forms of well-known commands that write, run or print more than their key says. */
import type { CommandReading } from "./commandKeys.ts";
import { readShellWords, type ShellWord } from "./commandText.ts";
import { gitMetadataForm, logOptions } from "./gitMetadata.ts";
import { isHarmlessSed } from "./sedScripts.ts";

type Form = (args: readonly ShellWord[]) => boolean;
const forms = (table: Record<string, Form>): ReadonlyMap<string, Form> => new Map(Object.entries(table));

/** Whether the arguments make a command write, delete or run what nothing in its key tells of. */
export function doesMoreThanItsKey(words: readonly ShellWord[], reading: CommandReading): boolean {
  const { program, key, before, behind } = argumentsOf(words, reading);
  const widens = [
    beforeOperation.get(program)?.(before),
    behindProgram.get(program)?.([...before, ...behind]),
    behindOperation.get(key)?.(behind),
    program === "git" && anyGitOperation(behind),
  ];
  const isLookedAt = program === "git" || behindProgram.has(program) || behindOperation.has(key);
  return widens.some(Boolean) || (isLookedAt && mayHideOption(key, behind));
}

/** Whether a command that is known to tell little would print what stands in files. */
export function printsFileContents(subcommand: string, reading: CommandReading): boolean {
  const form = printing.get(nameOf(reading));
  return form?.(argumentsOf(readShellWords(subcommand) ?? [], reading).behind) === true;
}

/** The program with its first operation word. */
function nameOf({ words, program, operation }: CommandReading): string {
  return [words[program], words[operation]].filter(Boolean).join(" ");
}

/** A command's arguments before and behind its operation, without redirections. All stand behind when there is none. */
function argumentsOf(words: readonly ShellWord[], { words: pieces, program, operation }: CommandReading) {
  const name = pieces[program] ?? "";
  const operationWord = pieces[operation];
  const first = words.findIndex(({ value }) => value === name) + 1;
  const behind = operationWord
    ? words.findIndex(({ value }, at) => at >= first && value === operationWord) + 1
    : first;
  const isArgument = ({ bare }: ShellWord, at: number, all: readonly ShellWord[]) =>
    !/^\d*[<>]/.test(bare) && !/^\d*[<>]+[&|]?$/.test(all[at - 1]?.bare ?? "");
  return {
    program: name,
    key: operationWord ? `${name} ${operationWord}` : name,
    before: operationWord ? words.slice(first, behind - 1) : [],
    behind: words.slice(behind).filter(isArgument),
  };
}

/** No option turns these into more than they are. */
const plainOperations = new Set(["git add", "git ls-files"]);

/** Whether the shell may put an option where none can be read: by a variable, a pattern or braces. */
function mayHideOption(key: string, args: readonly ShellWord[]): boolean {
  if (plainOperations.has(key)) return false;
  let end = key.startsWith("git ") ? args.findIndex(({ value }) => value === "--") : -1;
  // Behind its format, printf takes no options.
  if (key === "printf") end = args[0]?.value === "--" ? 2 : 1;
  return args.slice(0, end < 0 ? undefined : end).some(({ value, bare, variables }) => {
    // None of find's options ends as a file does.
    if (key === "find" && /^[*?[][^$]*\.\w+$/.test(bare)) return false;
    if (/^[*?[{]/.test(bare) || (value.startsWith("-") && /^[^=]*[*?[{]/.test(bare))) return true;
    // Outside quotes a variable may become several words, inside them it is but a part of this one.
    const isSplit = bare.includes("$");
    const isPlace = (name: string) => name === "HOME" || (name === "PWD" && !isSplit);
    return !variables.every(isPlace) && (isSplit || /^(?:\$|-[^=]*\$)/.test(value));
  });
}

const has =
  (option: RegExp): Form =>
  (args) =>
    args.some(({ value }) => option.test(value));

/** Long options may be shortened, as `--o=f` for `--output=f`. */
const hasLong =
  (...names: string[]): Form =>
  (args) =>
    args.some(({ value }) => {
      const [given = ""] = value.split("=", 1);
      return given.length > 2 && names.some((name) => name.startsWith(given));
    });

const any =
  (...tests: Form[]): Form =>
  (args) =>
    tests.some((test) => test(args));

/**
 * More operands than a number, where a pattern may stand for many. `valued` options take the next word. Some programs
 * read no options behind their first operand.
 */
const hasOperands =
  (most: number, { valued = /(?!)/, option = /^-./ } = {}): Form =>
  (args) => {
    const first = args.findIndex(
      ({ value }, at) => value === "--" || !(option.test(value) || valued.test(args[at - 1]?.value ?? "")),
    );
    const operands = first < 0 ? [] : args.slice(args[first]?.value === "--" ? first + 1 : first);
    return operands.length > most || operands.some(({ bare }) => /[*?[{]/.test(bare));
  };

/** What an operand makes, unless an option asks for a list and none takes that back. */
const makesRef: Form = (args) => {
  const lists = has(/^(?:-l|--(?:list|contains|no-contains|merged|no-merged|points-at)(?:=.*)?)$/s);
  const takesBack = has(/^--no-(?!(?:merged|contains|color|column)(?:=|$))/);
  return hasOperands(0, { valued: /^--(?:sort|format)$/ })(args) && (!lists(args) || takesBack(args));
};

/** By -v or by "%n" in its format, printf can assign any variable, PATH among them. */
const assignsVariable: Form = ([first, second]) => {
  const hasEnd = first?.value === "--";
  const { value, bare } = (hasEnd ? second : first) ?? { value: "", bare: "" };
  // "%%" only prints a percent sign, and a variable may be empty.
  const assigns = /%[-+ #'*.\d]*[hjlLtz]*[n$]/.test(value.replaceAll("%%", ""));
  return assigns || (!hasEnd && value.startsWith("-")) || /[*?[{]/.test(bare);
};

/** Options before the operation that name a program or a configuration. */
const beforeOperation = forms({
  git: has(/^(?:-c|--config-env|--exec-path|--git-dir)(?:=|$)/),
  docker: has(/^(?:--config|-H|--host|--context)(?:=|$)/),
});

const behindProgram = forms({
  find: has(/^-(?:delete|exec|execdir|ok|okdir|fprint\w*|fls)$/),
  fd: any(has(/^-[A-Za-z]*[xX]/), hasLong("--exec", "--exec-batch")),
  tree: any(has(/^-[A-Za-z]*[oR]/), hasLong("--output")),
  printf: assignsVariable,
  // "/o" is the option of Windows' own program.
  sort: any(has(/^(?:-[A-Za-z]*o|\/[oO][a-z]*$)/), hasLong("--output", "--compress-program")),
  rg: has(/^--(?:pre|hostname-bin)(?:=|$)/),
  ag: hasLong("--pager"),
  less: any(
    has(/^(?:\+|-[A-Za-z]*[oOk])/),
    hasLong("--log-file", "--LOG-FILE", "--lesskey-src", "--lesskey-file", "--lesskey-content", "--cmd"),
  ),
  base64: any(has(/^-[A-Za-z]*o/), hasLong("--output")),
  awk: () => true,
  sed: (args) => !isHarmlessSed(args),
  uniq: hasOperands(1, { valued: /^-[fsw]$/ }),
  xxd: any(has(/^--?r/), hasOperands(1, { valued: /^-(?:[cglonsR]|cols|len|seek|name)$/ })),
  file: any(has(/^-[A-Za-z]*C/), hasLong("--compile")),
  lsof: has(/^-[A-Za-z]*D/),
  date: any(
    has(/^-[uRn]*s/),
    hasLong("--set"),
    hasOperands(0, { valued: /^(?:-[uRnj]*[drfv]|--(?:date|reference|file))$/, option: /^[-+]/ }),
  ),
  hostname: any(has(/^-[A-Za-z]*[Fb]/), hasLong("--file", "--boot"), hasOperands(0)),
  arch: (args) => args.length > 0,
  // It adds the environment of each process.
  ps: (args) =>
    args.some(
      ({ value }, at) =>
        /^(?:[A-Za-z]*e[A-Za-z]*|-[A-Za-z]*E[A-Za-z]*)$/.test(value) &&
        !/^(?:-?[A-Za-z]*[oOpCuUgGtskN]|--[a-z-]+)$/.test(args[at - 1]?.value ?? ""),
    ),
  npm: any(
    has(/^--(?:userc|globalc|reg|@)/),
    hasLong("--script-shell", "--shell", "--node-options", "--git", "--cache", "--logs-dir"),
  ),
  pnpm: has(/^--(?:config|pnpmfile|global-pnpmfile|script-shell|node-options)(?:[.=]|$)/),
  yarn: has(/^--use-yarnrc(?:=|$)/),
  kubectl: has(/:\/\/|^(?:--(?:kubeconfig|server|cache-dir|profile|profile-output)(?:=|$)|-[ARLw]*s)/),
  cargo: has(/^--config(?:=|$)/),
  go: has(/^--?(?:exec|toolexec|vettool)(?:=|$)|-extld/),
  // A number or a version can't be a program that a variable names.
  make: any(
    has(/^(?:-[A-Za-z]*[fE]|[^-=][^=]*=(?!(?:\d+(?:\.\d+)*)?$))/),
    hasLong("--file", "--makefile", "--eval"),
  ),
});

const anyGitOperation = hasLong("--output", "--upload-pack", "--receive-pack", "--exec");

/** A place of its own in place of a remote's name: whatever stands in it is sent there. */
const namesAddress: Form = (args) => {
  const [remote] = args.filter(({ value }) => !/^(?:-|show$|\d+$)/.test(value));
  return has(/:\/\/|::/)(args) || /[:\\]|^[./~]/.test(remote?.value ?? "");
};

const behindOperation = forms({
  "git remote": namesAddress,
  "git fetch": namesAddress,
  "git pull": namesAddress,
  // Names of packages, with a version; anything else is fetched from where it says.
  "npm view": (args) => args.some(({ value }) => !/^(?:-.*|(?:@[^/:@]+\/)?[^/:]*)$/s.test(value)),
  // Their values, which a list alone doesn't tell.
  "kubectl get": (args) => has(/secret/i)(args) && has(/^(?:-o|--(?:output|template))/)(args),
  "git grep": any(has(/^-[A-Za-z]*O/), hasLong("--open-files-in-pager")),
  "git branch": any(
    has(/^-[A-Za-z]*[dDmMcCfut]/),
    hasLong("--delete", "--move", "--copy", "--force", "--edit-description"),
    hasLong("--set-upstream-to", "--unset-upstream"),
    makesRef,
  ),
  "git tag": any(
    has(/^-[A-Za-z]*[dasumFfev]/),
    hasLong("--delete", "--annotate", "--sign", "--local-user", "--message", "--file", "--force", "--edit"),
    makesRef,
  ),
  "docker build": any(has(/^-o/), hasLong("--output", "--iidfile", "--metadata-file")),
});

/** Forms that print what stands in files, be it in the errors about it. */
const printing = forms({
  "git status": any(has(/^-[A-Za-z]*v/), hasLong("--verbose")),
  "git stash": (args) => {
    const shown = args.map(({ value }) => value).filter((word) => !/^--(?:format|pretty|date)=/.test(word));
    return !gitMetadataForm(logOptions, shown);
  },
  "git rev-list": hasLong("--stdin"),
  date: any(has(/^-[uRn]*f/), hasLong("--file")),
  file: any(has(/^-[A-Za-z]*[fm]/), hasLong("--files-from", "--magic-file")),
  find: has(/^-files0-from$/),
  wc: hasLong("--files0-from"),
  du: hasLong("--files0-from"),
  tree: hasLong("--fromfile", "--fromtabfile", "--infofile", "--gitfile"),
});
