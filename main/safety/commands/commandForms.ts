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
    // No option of these ends as a file does.
    if (/^(?:find|jq)$/.test(key) && /^[*?[][^$]*\.\w+$/.test(bare)) return false;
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

/** Arguments without the values of their options. What looks like an option may be the value of the one before it. */
function withoutValues(args: readonly ShellWord[], valued: RegExp): ShellWord[] {
  let isValue = false;
  let isEnded = false;
  return args.filter(({ value }) => {
    const wasValue = isValue;
    isEnded ||= !wasValue && value === "--";
    isValue = !wasValue && !isEnded && valued.test(value);
    return !wasValue;
  });
}

/**
 * More operands than a number, where a pattern may stand for many. `valued` options take the next word. Some programs
 * read no options behind their first operand.
 */
const hasOperands =
  (most: number, { valued = /(?!)/, option = /^-./ } = {}): Form =>
  (args) => {
    const rest = withoutValues(args, valued);
    const first = rest.findIndex(({ value }) => value === "--" || !option.test(value));
    const operands = first < 0 ? [] : rest.slice(rest[first]?.value === "--" ? first + 1 : first);
    return operands.length > most || operands.some(({ bare }) => /[*?[{]/.test(bare));
  };

/**
 * Whether a `git branch` or `git tag` does more than list: by an option that no list has, or by an operand where none
 * asks for a list.
 */
function makesRef(letters: string): Form {
  const names = "contains|no-contains|merged|no-merged|points-at";
  const more = "all|remotes|verbose|show-current|sort|format|ignore-case|(?:no-)?(?:color|column|abbrev)";
  const known = new RegExp(`^(?:-[${letters}]+|--(?:list|${names}|${more})(?:=.*)?)$`, "s");
  const lists = has(new RegExp(`^(?:-\\w*l\\w*|--(?:list|${names})(?:=.*)?)$`, "s"));
  const valued = /^--(?:sort|format)$/;
  const hasOther: Form = (args) =>
    withoutValues(args, valued).some(({ value }) => value.startsWith("-") && !known.test(value));
  return any(hasOther, (args) => hasOperands(0, { valued })(args) && !lists(args));
}

/** By -v or by "%n" in its format, printf can assign any variable, PATH among them. */
const assignsVariable: Form = ([first, second]) => {
  const hasEnd = first?.value === "--";
  const { value, bare } = (hasEnd ? second : first) ?? { value: "", bare: "" };
  // "%%" only prints a percent sign, and a variable may be empty.
  const assigns = /%[-+ #'*.\d]*[hjlLtz]*[n$]/.test(value.replaceAll("%%", ""));
  return assigns || (!hasEnd && value.startsWith("-")) || /[*?[{]/.test(bare);
};

/**
 * A filter of jq that prints variables of the environment, secrets among them. A field's name follows a dot. A pattern
 * may become a filter, by the name of a file.
 */
const namesEnvironment: Form = (args) =>
  args.some(
    ({ value, bare }) =>
      /(?<![\w.])(?:env|ENV)\b/.test(value) || (/[*?[{]/.test(bare) && !/^\.[^{]*$|\.jsonl?$/.test(bare)),
  );

/** Options before the operation that name a program or a configuration. */
const beforeOperation = forms({
  git: has(/^(?:-c|--config-env|--exec-path|--git-dir|--work-tree)(?:=|$)/),
  docker: has(/^(?:--config|-H|--host|--context)(?:=|$)/),
});

const behindProgram = forms({
  find: has(/^-(?:delete|exec|execdir|ok|okdir|fprint\w*|fls)$/),
  fd: any(has(/^-\w*[xX]/), hasLong("--exec", "--exec-batch")),
  tree: any(has(/^-\w*[oR]/), hasLong("--output")),
  printf: assignsVariable,
  // "/o" is the option of Windows' own program.
  sort: any(has(/^(?:-\w*o|\/[oO][a-z]*$)/), hasLong("--output", "--compress-program", "--files0-from")),
  // It takes options and names of files from such a file.
  strings: has(/^@/),
  rg: has(/^--(?:pre|hostname-bin)(?:=|$)/),
  ag: hasLong("--pager"),
  // Others take files and commands, also behind a number and with any capitals.
  less: has(/^(?:\+|-(?![aceEfFgGiIJKLmMnNqQrRsSuUwWX]+$).)/),
  jq: any(has(/^-\w*[fL]|\b(?:import|include)\b/), hasLong("--from-file"), namesEnvironment),
  gh: any(
    (args) => has(/^(?:-\w*q|--jq)/)(args) && namesEnvironment(args),
    // Other hosts than the usual one, in an address or before a repository's name.
    has(
      /^(?:-R|--repo=)?(?:\w+:\/\/(?!github\.com\/)|[\w.-]+@[^/]+:|(?!github\.com\/)[\w-]+\.[^/]+\/[^/]+\/[^/]+$)/i,
    ),
  ),
  base64: any(has(/^-\w*o/), hasLong("--output")),
  awk: () => true,
  sed: (args) => !isHarmlessSed(args),
  uniq: hasOperands(1, { valued: /^-[fsw]$/ }),
  xxd: any(has(/^--?r/), hasOperands(1, { valued: /^-(?:[cglonsR]|cols|len|seek|name)$/ })),
  file: any(has(/^-\w*C/), hasLong("--compile")),
  lsof: has(/^-\w*D/),
  date: any(
    has(/^-[uRn]*s/),
    hasLong("--set"),
    hasOperands(0, { valued: /^(?:-[uRnj]*[drfv]|--(?:date|reference|file))$/, option: /^[-+]/ }),
  ),
  hostname: any(has(/^-\w*[Fb]/), hasLong("--file", "--boot"), hasOperands(0)),
  arch: (args) => args.length > 0,
  // It adds the environment of each process.
  ps: (args) =>
    withoutValues(args, /^(?:-[^-oOpCuUgGtsq]*[oOpCuUgGtsq]|[^-oOptUkq]*[oOptUkq])$/).some(
      ({ value, bare }) => /[*?[{]/.test(bare) || /^(?:\w*e\w*|-\w*E\w*)$/.test(value),
    ),
  npm: any(
    has(/^--(?:userc|globalc|reg|@|prox|https?-p)/),
    hasLong("--script-shell", "--shell", "--node-options", "--git", "--cache", "--logs-dir"),
  ),
  pnpm: has(/^--(?:config|pnpmfile|global-pnpmfile|script-shell|node-options)(?:[.=]|$)/),
  yarn: has(/^--use-yarnrc(?:=|$)/),
  kubectl: has(
    /:\/\/|^(?:--(?:kubeconfig|server|cache-dir|profile|profile-output|kustomize)(?:=|$)|-[ARLw]*[ks])/,
  ),
  cargo: has(/^--config(?:=|$)/),
  go: has(/^--?(?:exec|toolexec|vettool)(?:=|$)|-extld/),
  // What was built goes to others, or what others wrote is built.
  mvn: has(/\b(?:deploy|release)\b/),
  gradle: has(/publish|upload|^--scan$/i),
  pytest: hasLong("--pastebin"),
  // A number or a version can't be a program that a variable names.
  make: any(
    has(/^(?:-\w*[fE]|[^-=][^=]*=(?!(?:\d+(?:\.\d+)*)?$))/),
    hasLong("--file", "--makefile", "--eval"),
  ),
});

const anyGitOperation = hasLong("--output", "--upload-pack", "--receive-pack", "--exec");

/** A place of its own in place of a remote's name: whatever stands in it is sent there. */
const namesAddress: Form = (args) => {
  const [remote] = args.filter(({ value }) => !/^(?:-|show$|\d+$)/.test(value));
  return has(/:\/\/|::/)(args) || /[:\\]|^[./~]/.test(remote?.value ?? "");
};

/** Branches and tags here that are set to what others have, or deleted since they have none. */
const losesCommits = has(/^(?:\+|-\w*[fP]|--(?:prune-t|std|refm))|:refs\/(?:heads|tags)\/.*\*/);

const behindOperation = forms({
  "git remote": namesAddress,
  "git fetch": any(namesAddress, losesCommits),
  "git pull": any(namesAddress, losesCommits),
  "git checkout": any(has(/^-\w*B/), hasLong("--pathspec-from-file")),
  "git switch": any(has(/^-\w*C/), hasLong("--force-create", "--discard-changes")),
  "git worktree": has(/^-\w*B/),
  // Where no script has that name, it prints the whole environment.
  "npm run": has(/^env$/),
  "yarn run": has(/^env$/),
  // Names of packages, with a version; anything else is fetched from where it says.
  "npm view": (args) => args.some(({ value }) => !/^(?:-.*|(?:@[^/:@]+\/)?[^/:]*)$/s.test(value)),
  // Their values, which a list alone doesn't tell. Files and patterns may name them too.
  "kubectl get": (args) =>
    has(/^--raw/)(args) ||
    (args.some(
      ({ value, bare }) => /secret|^-[ARw]*f|^--filename/i.test(value) || /^[^=]*[*?[{]/.test(bare),
    ) &&
      has(/^-(?!(?:[Aln]|-all-namespaces|-namespace|-no-headers|-selector|-show-labels)(?:=|$))/)(args)),
  "git grep": any(has(/^-\w*O/), hasLong("--open-files-in-pager")),
  "git branch": makesRef("ailqrv"),
  "git tag": makesRef("iln\\d"),
  "docker build": any(
    has(/^(?:-\w*o|\w+:\/\/|git@|github\.com\/)/),
    hasLong("--output", "--iidfile", "--metadata-file", "--push", "--cache-to"),
  ),
});

/** Forms that print what stands in files, be it in the errors about it. */
const printing = forms({
  "git status": any(has(/^-\w*v/), hasLong("--verbose")),
  "git stash": (args) => {
    const shown = args.map(({ value }) => value).filter((word) => !/^--(?:format|pretty|date)=/.test(word));
    return !gitMetadataForm(logOptions, shown);
  },
  "git rev-list": hasLong("--stdin"),
  date: any(has(/^-[uRn]*f/), hasLong("--file")),
  file: any(has(/^-\w*[fm]/), hasLong("--files-from", "--magic-file")),
  find: has(/^-files0-from$/),
  wc: hasLong("--files0-from"),
  du: hasLong("--files0-from"),
  tree: hasLong("--fromfile", "--fromtabfile", "--infofile", "--gitfile"),
});
