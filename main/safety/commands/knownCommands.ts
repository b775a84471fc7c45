/** The options and operands with which known commands do just what their key says. Whatever stands in no row asks. */
import type { ShellWord } from "./commandText.ts";
import { keys, optionsOf } from "./commandVocabulary.ts";
import { logOptions } from "./gitMetadata.ts";
import {
  isHarmlessAwk,
  isHarmlessFilter,
  isHarmlessJq,
  isHarmlessPrintf,
  isHarmlessSed,
} from "./harmlessScripts.ts";
import { fits, type OperandsFit } from "./optionForms.ts";

/** Whether a command does just what its key says with these arguments. */
type Check = (args: readonly ShellWord[]) => boolean;

/**
 * Long options that only choose what is shown, whichever of the programs below they are given to. None may begin the name
 * of one that does more, since many programs take such for the whole.
 */
const showing = `${Object.keys(logOptions.valued).join(": ")}:
   ${[...logOptions.bare].filter((name) => name.startsWith("--")).join(" ")}
   --color-moved --diff-filter: --find-renames --find-copies --no-renames --no-ext-diff --no-textconv --abbrev?
   --exit-code --quiet --check --cached --staged --merge-base --ignore-submodules --follow --count --not --porcelain
   --short --long --show-stash --untracked-files --ignored --ahead-behind --no-ahead-behind --column --no-column --list
   --contains: --no-contains: --merged: --no-merged: --points-at: --sort: --ignore-case --show-current --numbered
   --email --group? --objects --bytes --chars --lines --words --max-line-length --total --apparent-size --max-depth:
   --min-depth: --exclude: --human-readable --si --summarize --one-file-system --inodes --brief --mime --mime-type
   --mime-encoding --dereference --noreport --filelimit: --du --dirsfirst --prune --gitignore --hidden --no-ignore
   --glob: --iglob: --type: --extension: --absolute-path --full-path --print0 --size: --fqdn --all-ip-addresses --utc
   --universal --rfc-email --rfc-3339: --iso-8601 --reference: --numeric-sort --unique --key: --field-separator:
   --human-numeric-sort --version-sort --stable --zero-terminated --repeated --decode --wrap: --fixed-strings
   --word-regexp --line-number --with-filename --no-filename --files-with-matches --only-matching --invert-match
   --context: --after-context: --before-context: --multiline --heading --no-heading --stats --no-messages
   --exclude-standard --show-function --limit: --state: --label: --assignee: --search: --json: --comments --interval:
   --watch --fail-fast --required --log-failed --job: --attempt: --status: --branch: --user: --event: --commit:
   --workflow: --namespace: --all-namespaces --selector: --field-selector: --no-headers --show-labels --sort-by:
   --since-time: --tail: --timestamps --all-containers --prefix --previous --container: --request-timeout:`;

function row(text: string, operandsFit?: OperandsFit): Check {
  const options = optionsOf(text);
  return (args) => fits(args, options, operandsFit);
}
/** With all that only chooses what is shown. */
const shown = (text: string, operandsFit?: OperandsFit) => row(`${showing} ${text}`, operandsFit);

const each = (form: RegExp) => (operands: readonly ShellWord[]) =>
  operands.every(({ value }) => form.test(value));
/** No operand and no value of an option. */
const neither =
  (form: RegExp): OperandsFit =>
  (operands, given) =>
    !operands.some(({ value }) => form.test(value)) && !given.some(([, value]) => form.test(value));
/** A pattern may stand for more than one, and for anything. */
const isPlain = ({ bare }: ShellWord) => !/[*?[]/.test(bare);
const none: OperandsFit = (operands) => operands.length === 0;
/** Some take an option behind it for a further file, which they write to. */
const oneAtEnd: OperandsFit = (operands, _, args) =>
  operands.length === 0 || (operands.every(isPlain) && operands.length === 1 && operands[0] === args.at(-1));

/** Without one of these options, an operand is the name of a branch or tag to make. */
const listsRefs: OperandsFit = (operands, given) =>
  operands.length === 0 ||
  given.some(([name]) => /^(?:-l|--list|--(?:no-)?(?:contains|merged)|--points-at)$/.test(name));

/** A place of its own in place of a remote's name: whatever stands in it is sent there. */
const namesNoAddress = (operands: readonly ShellWord[]) =>
  each(/^(?!.*(?::\/\/|::))/s)(operands) && !/[:\\]|^[./~]/.test(operands[0]?.value ?? "");
/** Nor branches and tags here that are set to what others have. */
const losesNothing: OperandsFit = (operands) =>
  namesNoAddress(operands) && each(/^(?!\+|.*:refs\/(?:heads|tags)\/.*\*)/s)(operands);

const repository = /^(?:(?:https:\/\/)?github\.com\/)?[\w.-]*(?:\/[\w.-]+)?$/;
/** Of GitHub itself, and with filters that read no variables. */
const ofGithub: OperandsFit = (operands, given) =>
  each(/^(?:https:\/\/github\.com\/[^@]*|[^:/][^:]*)$/)(operands) &&
  given.every(
    ([name, value]) =>
      (!/^(?:-R|--repo)$/.test(name) || repository.test(value)) &&
      (!/^(?:-q|--jq)$/.test(name) || isHarmlessFilter(value)),
  );
const githubForm = "R:q:t: --repo: --jq: --template:";

const plainOutput = /^(?:json|yaml|wide|name|(?:jsonpath(?:-as-json)?|go-template|custom-columns)=.*)$/s;
/** Neither files in place of templates, nor values of secrets, which a list alone doesn't tell. */
const tellsNoSecret: OperandsFit = (operands, given) => {
  const outputs = given.filter(([name]) => /^(?:-o|--output)$/.test(name));
  const mayBeSecret = operands.some((word) => /secret|:\/\//i.test(word.value) || !isPlain(word));
  return outputs.every(([, value]) => plainOutput.test(value)) && !(mayBeSecret && outputs.length > 0);
};
const packages = `g a l p s C: w: --json --long --all --parseable --global --silent --depth: --prod --production --dev
  --omit: --include: --link --no-color --prefix: --workspace: --workspaces`;
const changes = `pusbwRWczaM?C?B?U:S:G: --patch --unified: --word-diff --color-words --function-context --binary --ignore-all-space
   --ignore-space-change --ignore-blank-lines`;
const history = `${changes} n:L:giEFP --author: --walk-reflogs`;

/** Whatever stands among their arguments, these write, run, send and open nothing that they aren't meant for. */
const anything = keys(
  `echo, true, false, ls, pwd, stat, df, realpath, dirname, basename, readlink, whoami, id, uname, sw_vers, uptime, nproc,
   free, netstat, cksum, md5sum, sha1sum, sha256sum, shasum, cat, head, tail, grep, egrep, fgrep, od, hexdump,
   nl, diff, cut, column, tr, paste, join, tac, fold, rev, mkdir, touch, cp, ln, docker ps, docker images, docker logs,
   go version`,
);

/** For these, it doesn't matter either what the shell makes of the arguments. */
export const freeCommands = new Map<string, Check>([
  ...Array.from(anything, (name): [string, Check] => [name, () => true]),
  ["printf", isHarmlessPrintf],
  ["ps", showsNoEnvironment],
]);

const pager = row("aceEfFgGiIJKLmMnNqQrRsSuUwWX", each(/^(?!\+)/));

export const commandRows = new Map<string, Check>(
  Object.entries({
    wc: shown("cmlLw"),
    du: shown("abcDhHkLlmsSxPg0d:t:B:I:"),
    file: shown("bhiIkLNnrs0F:e:"),
    tree: shown("adflxpsuhgDFqNQACSnivrtUcJXL_P_I_"),
    find: row(
      `HLPEXsx -name: -iname: -path: -ipath: -wholename: -regex: -iregex: -regextype: -type: -size: -empty -mtime: -mmin:
       -atime: -amin: -ctime: -cmin: -newer: -newermt: -maxdepth: -mindepth: -depth -prune -print -print0 -printf: -ls
       -not -o -or -a -and -true -false -user: -group: -nouser -nogroup -perm: -links: -inum: -samefile: -readable
       -writable -executable -xdev -mount -follow -quit -daystart -lname:`,
      // It takes options behind "--", too.
      each(/^(?!-.)/),
    ),
    fd: shown("HIsigFapulL01qhVd:t:e:E:S:c:j:"),
    // To find a machine, its name is sent around.
    lsof: row("abhlnNoOPRtUVxXi?p:u:c:g?d:s?S?T?r?F?f?w", neither(/@[^\d:[]/)),
    hostname: shown("aAdfiIsvyV", none),
    arch: row("", none),
    // By others, GNU's prints lines of what it is fed.
    which: row("as --all"),
    date: shown("uRnjI?d:r:v:", each(/^(?:\+|\/t$)/i)),
    // Windows has an "/o" that writes.
    sort: shown("bcCdfghiMmnRrsuVzk:t:S:", each(/^(?!\/o[a-z]*$)/i)),
    uniq: shown("cdDiuzf:s:w:", oneAtEnd),
    xxd: row("abeEiupsCc_g_l_o_s_n_ -ps -cols_ -len_ -seek_", oneAtEnd),
    base64: shown("dDi?w:b:"),
    // It takes options and names of files from a file behind "@".
    strings: shown("an:t:e:w", neither(/^@/)),
    less: pager,
    // On macOS it is "less".
    more: pager,
    rg: shown("FHILNPSUVabchilnopqsuvwxz0.A:B:C:E:M:T:d:e:f:g:j:m:r:t: --files --smart-case --no-ignore-vcs"),
    ag: shown("acDfFhHilLnoQrRsStuUvwz0A:B:C:G:m:p: --ignore: --ignore-dir:"),
    sed: isHarmlessSed,
    awk: isHarmlessAwk,
    jq: row(
      `nrscCMaSjeh --arg --argjson --args --slurpfile --rawfile --tab --indent: --raw-output --raw-input --compact-output
       --null-input --slurp --sort-keys --exit-status --join-output`,
      isHarmlessJq,
    ),
    "git status": shown("sbzu?M? --branch"),
    "git branch": shown("ailqrv --verbose", listsRefs),
    "git tag": shown("iln?", listsRefs),
    "git rev-list": shown("n:"),
    "git shortlog": shown("snecw?"),
    "git stash": shown("n:s"),
    "git remote": shown("nv", namesNoAddress),
    // It would look into repositories that aren't there.
    "git ls-files": each(/^(?!--rec)/),
    "git merge-base": () => true,
    "git rev-parse": () => true,
    "git describe": () => true,
    "git worktree list": () => true,
    "git log": shown(history),
    "git show": shown(history),
    "git diff": shown(changes),
    "git blame": shown("wcsflentpM?C?L: --line-porcelain"),
    "git grep": shown("aIiwvhHrEGFPnlLzcopWqe:f:A:B:C:m: --and --or --untracked"),
    "git cat-file": row("ptse --batch-check --batch"),
    "git add": shown("AuNnvf --update --dry-run --intent-to-add --force"),
    "git commit": shown(
      `am:nqsvoiF:C:S? --message: --amend --no-edit --allow-empty --signoff --no-verify --fixup: --squash: --trailer: --file:
       --dry-run --reset-author --no-gpg-sign`,
    ),
    "git fetch": shown("antvqk46pj: --no-tags --depth: --unshallow --dry-run --jobs:", losesNothing),
    "git pull": shown(
      "anvqr?p --no-tags --depth: --rebase --no-rebase --ff-only --ff --no-ff --autostash --no-edit --unshallow",
      losesNothing,
    ),
    "git merge": shown(
      "m:nqvX: --message: --no-ff --ff --ff-only --squash --no-edit --no-commit --abort --continue --no-verify",
    ),
    // Behind a branch, there are only files.
    "git checkout": row(
      "b:qtdl --track --no-track --detach --quiet --orphan: --guess --progress",
      (operands) => operands.length <= 1 && operands.every(isPlain) && each(/^[^:]/)(operands),
    ),
    "git switch": row("c:dqt --create: --track --no-track --detach --quiet --orphan: --guess --progress"),
    "git worktree": row("b:dq --detach --checkout --no-checkout --track --quiet"),
    "gh pr": shown(`${githubForm} cL:s:l:a:A:S:B:H:di: --author: --base: --head: --draft`, ofGithub),
    "gh issue": shown(`${githubForm} cL:s:l:a:A:S:m: --author: --milestone:`, ofGithub),
    "gh run view": shown(`${githubForm} va:j: --log --exit-status`, ofGithub),
    "gh run list": shown(`${githubForm} L:s:b:u:e:c:w:a`, ofGithub),
    // Names of packages, with a version; anything else is fetched from where it says, and so is the folder's own.
    "npm view": row(
      packages,
      (operands) => operands.length > 0 && each(/^(?:@[^/:@]+\/)?[^/:.][^/:]*$/)(operands),
    ),
    "npm ls": row(packages),
    // Not of all packages inside: it prints what it can't read, and any of them may be a link.
    "pnpm list": row("gPDC: --json --long --parseable --global --depth: --prod --dev"),
    "kubectl get": shown("n:Al:RwL:o: --output: --context: --ignore-not-found", tellsNoSecret),
    "kubectl describe": shown("n:Al:R --context:", tellsNoSecret),
    "kubectl logs": shown("n:fpc:l: --context:"),
  }),
);

/** Settings for one call of git that only change how its answer looks. */
const lookSetting =
  /^(?:core\.pager=(?:cat)?|(?:color\.[\w.]+|core\.(?:quotepath|abbrev)|log\.(?:date|decorate)|diff\.renames)=\w*)$/i;

/** What may stand before the operation. Others name programs, configurations or machines. */
export const globalOptionRows = new Map<string, Check>(
  Object.entries({
    git: row(
      "c:C:P --paginate --no-pager --no-optional-locks --literal-pathspecs --no-replace-objects",
      (_, options) => options.every(([name, value]) => name !== "-c" || lookSetting.test(value)),
    ),
    gh: row("R: --repo:", ofGithub),
    docker: row("Dl: --debug --log-level:"),
    kubectl: row("n: --namespace: --context: --cluster: --request-timeout:"),
    npm: row(packages),
    pnpm: row("wC: --workspace-root --dir: --silent --reporter:"),
    yarn: row("--cwd: --silent --verbose"),
    cargo: row("qZ: --quiet --offline --frozen --locked --color: --manifest-path:"),
    go: row("C:"),
  }),
);

/**
 * Options of builds that lead beyond the folder that the grant is for: to other programs and settings, or to others. What
 * the project's own scripts do is the project's.
 */
export const beyondBuild = new Map<string, RegExp>(
  Object.entries({
    make: /^(?:-\w*[fE]|--(?:f|mak|ev)|[^-=][^=]*=(?!(?:\d+(?:\.\d+)*)?$))/,
    npm: /^--(?:userc|globalc|reg|@|prox|https?-p|scr|she|node-o|git$|git=|cac|logs)|^env$/,
    pnpm: /^--(?:config|pnpmfile|global-pnpmfile|script-shell|node-options|registry)(?:[.=]|$)/,
    yarn: /^--use-yarnrc(?:=|$)|^env$/,
    cargo: /^--config(?:=|$)/,
    go: /^--?(?:exec|toolexec|vettool)(?:=|$)|-extld/,
    mvn: /\b(?:deploy|release)\b/,
    gradle: /publish|upload|^--scan$/i,
    pytest: /^--pa/,
    docker: /^(?:-\w*o|\w+:\/\/|git@|github\.com\/|--(?:o|ii|me|pus|cache-t))/,
  }),
);

/**
 * By an "e", ps adds the environment of each process, also by that of "-e" when it doesn't understand the other options:
 * then it reads all of them in another way. What stands here it understands, and "o" has a value either way.
 */
const plainPs = /^-(?:[AefFlLw]+|C \S+|(?:[Ae]+|[Cp] \S+ -)o \S+)(?: --(?:sort|no-headers)(?:=\S*)?)*$/;
const asksForEnvironment = /(?:^|(?<!^-?[aAex]*o) )-?\w*e\w*(?= |$)|env/i;

function showsNoEnvironment(args: readonly ShellWord[]): boolean {
  const text = args.map(({ value }) => value).join(" ");
  return args.every(isPlain) && (plainPs.test(text) || !asksForEnvironment.test(text));
}
