/** Tells the forms of `git log` and `git diff` that print no file contents from those that do. */
import type { ShellWord } from "./commandText.ts";
import { plainValue, words } from "./commandVocabulary.ts";

/**
 * An option that stands in none of these tables makes gitMetadataForm refuse the whole command. A
 * name may be both bare and valued, as `--stat` is, and then passes with or without a value.
 */
interface MetadataOptions {
  bare: ReadonlySet<string>;
  /** Written as --name=value. */
  valued: Readonly<Record<string, RegExp>>;
  /** With the value as the next word. */
  separate: Readonly<Record<string, RegExp>>;
  /** One of these must be there. */
  required?: ReadonlySet<string>;
}

const digits = /^\d+$/;

/**
 * The formats below let a "%" through only as part of one of these, so "%h %an" passes and "%N" is
 * refused.
 */
const placeholder = String.raw`%(?:%|n|x[0-9A-Fa-f]{2}|C\([a-z ,]*\)|C(?:red|green|blue|reset)|[HhTtPpsfbBdDem]|[ac][nNeElLdDiIrts])`;
/**
 * Free text needs a "%" somewhere: git may look up a plain unknown word as the name of a format in
 * its configuration, which could hold anything.
 */
const prettyFormat = new RegExp(
  `^(?:(?:oneline|short|medium|full|fuller|reference)|t?format:(?:[^%]|${placeholder})*|(?=[^]*%)(?:[^%]|${placeholder})*)$`,
);
/**
 * Accepts "format:%Y-%m-%d", but no backtick or "$", nor a "%" without a letter behind it.
 */
const dateFormat =
  /^(?:relative|local|iso|iso-strict|iso8601|iso8601-strict|rfc|rfc2822|short|human|unix|default|format:(?:[^%`$]|%[-_0]?[A-Za-z])*)$/;

const formOf = (form: RegExp, names: string) =>
  Object.fromEntries(Array.from(words(names), (name) => [name, form]));

/**
 * `git diff` below builds on this list, and knownCommands.ts adds its long names to the rows of
 * many other programs. An option added here is therefore accepted there too.
 */
export const logOptions: MetadataOptions = {
  bare: words(
    `--oneline --stat --shortstat --numstat --name-only --name-status --summary --compact-summary --graph --decorate
       --no-decorate --abbrev-commit --no-abbrev-commit --no-color --color --no-merges --merges --first-parent --reverse
       --all --branches --tags --remotes --topo-order --date-order --author-date-order --no-patch -s --left-right
       --boundary --parents --children --full-history --simplify-merges --no-walk --do-walk -i --regexp-ignore-case`,
  ),
  valued: {
    ...formOf(prettyFormat, "--pretty --format"),
    "--date": dateFormat,
    "--decorate": /^(?:short|full|auto|no)$/,
    "--color": /^(?:always|auto|never)$/,
    "--stat": /^[\d,]+$/,
    ...formOf(digits, "--abbrev --max-count --skip --min-parents --max-parents"),
    ...formOf(
      plainValue,
      "--since --after --until --before --author --committer --grep --branches --tags --remotes",
    ),
  },
  separate: { "-n": digits },
};

/**
 * `git diff` prints a patch unless told otherwise, so one of the required options must replace it;
 * `git diff HEAD` alone is no metadata.
 */
export const gitMetadataOptions: Record<string, MetadataOptions> = {
  "git log": logOptions,
  "git diff": {
    bare: new Set([...logOptions.bare, ...words("--dirstat --cached --staged --no-renames --find-renames")]),
    valued: { ...logOptions.valued, "--dirstat": plainValue },
    separate: {},
    required: words(
      "--stat --shortstat --numstat --name-only --name-status --summary --compact-summary --dirstat",
    ),
  },
};

/**
 * Has no colon, so a file inside a revision, as in `HEAD:notes.txt`, is refused.
 */
const revisionOrPath = /^[A-Za-z0-9@._^~*?/=+[\]{}-]*$/;

type KeySuffix = "metadata" | "worktree" | "";

/** What a `git log` or `git diff` is known to print. */
export function suffixOf(words: readonly ShellWord[], key: string): KeySuffix {
  const options = Object.hasOwn(gitMetadataOptions, key) ? gitMetadataOptions[key] : undefined;
  if (!options) return "";
  const read = words.map(({ value }) => value);
  // For `git -C sub log --stat`, `before` ends with "-C" and "sub", and `args` holds just
  // "--stat".
  const operation = read.indexOf(key.slice("git ".length));
  const [before, args] = [read.slice(0, operation), read.slice(operation + 1)];
  // The order matters: `git diff --cached --stat` is metadata, while `git diff --cached` lacks a
  // required option and only then is tried as worktree.
  return gitMetadataForm(options, args) || (key === "git diff" ? worktreeForm(before, args) : "");
}

/** "metadata" when every argument keeps file contents out. */
export function gitMetadataForm(options: MetadataOptions, args: readonly string[]): "metadata" | "" {
  // Behind "--", a word that starts with "-" is a path and no longer looked up as an option.
  let onlyPaths = false;
  let hasRequired = !options.required;
  for (let at = 0; at < args.length; at++) {
    const word = args[at] as string;
    if (!onlyPaths && word === "--") onlyPaths = true;
    else if (!onlyPaths && word.startsWith("-") && word !== "-") {
      const [name = "", ...rest] = word.split("=");
      // Keeps further equals signs in the value, and tells `--stat=`, with an empty value that its
      // form refuses, from a bare `--stat`.
      const value = word.includes("=") ? rest.join("=") : null;
      hasRequired ||= options.required?.has(name) === true;
      if (value !== null) {
        if (!allows(options.valued, name, value)) return "";
      } else if (Object.hasOwn(options.separate, word)) {
        // Steps over the value so that it isn't read as an argument of its own; when it is
        // missing, the empty string fails the form.
        if (!allows(options.separate, word, args[++at] ?? "")) return "";
      } else if (!options.bare.has(word) && !/^-n?\d+$/.test(word)) return "";
    } else if (!revisionOrPath.test(word)) return "";
  }
  return hasRequired ? "metadata" : "";
}

function allows(values: Readonly<Record<string, RegExp>>, name: string, value: string): boolean {
  return Object.hasOwn(values, name) && values[name]?.test(value) === true;
}

/** "worktree" for the uncommitted changes of this very repository. */
function worktreeForm(before: readonly string[], args: readonly string[]): "worktree" | "" {
  const isHere = !before.some((word) => /^(?:-C|--git-dir|--work-tree|--exec-path)(?:=|$)/.test(word));
  // No arguments at all also count, so plain `git diff` is "worktree", but any revision or path
  // makes it "".
  return isHere && args.every((word) => word === "--cached" || word === "--staged") ? "worktree" : "";
}
