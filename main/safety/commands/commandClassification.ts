/** What a command does to this machine, what it would tell the model, and which commands are known to be harmless. */
import { type Command, readCommand, readCommands } from "./commandKeys.ts";
import { commandText } from "./commandText.ts";
import { globalOptions, keys, words } from "./commandVocabulary.ts";
import { destructivePatterns } from "./destructivePatterns.ts";
import { maskQuotedText } from "./maskedText.ts";

/** Lowest first. A command of unknown effect has the empty one. */
export const commandEffectLadder = ["read", "build", "write", "destructive"] as const;
export type KnownEffect = (typeof commandEffectLadder)[number];
export type CommandEffect = KnownEffect | "";

/** What a command would hand to the model: contents of files here, or answers from elsewhere. */
export type Disclosure = "contents" | "network";

export interface EffectRecord {
  effect: CommandEffect;
  discloses: Disclosure[];
}

export interface ReadConsent {
  contents: boolean;
  network: boolean;
}

export interface DangerPhrase {
  phrase: string;
  /** Goes on after "This command ". */
  why: string;
}

const contentPrinters = keys(
  `cat, head, tail, grep, egrep, fgrep, rg, ag, less, more, strings, xxd, od, hexdump, nl, git show, git log, git diff,
   git blame, git grep, git cat-file`,
);
const contentReaders = new Set([
  ...contentPrinters,
  ...words("sed awk jq sort cut diff column base64 tr uniq paste join tac fold rev"),
]);
/** Readers that some option turns into writers. */
const inPlaceOptions: Partial<Record<string, RegExp>> = {
  xxd: /^(?:-r|--revert)$/,
  sed: /^(?:-i|--in-place)/,
};

const buildCommands = keys(
  `make, cargo build, cargo test, cargo check, cargo clippy, cargo fmt, cargo bench, go build, go test, go vet, npm ci,
   npm test, tsc, pytest, mvn, gradle, bazel build, bazel test, docker build`,
);
const buildPrefix = /^(?:npm|pnpm|yarn) run ./;
const writeCommands = keys(
  `git add, git commit, git checkout, git switch, git merge, git fetch, git pull, git worktree add, mkdir, touch, cp, ln`,
);
const networkReads = keys(
  `gh pr view, gh pr list, gh pr checks, gh pr diff, gh issue view, gh issue list, gh run view, gh run list, npm view,
   kubectl get, kubectl describe, kubectl logs`,
);
const oneWordSafe = words(
  `echo printf true false ls pwd wc file stat du df tree realpath dirname basename readlink find fd whoami id hostname
   uname date sw_vers arch uptime nproc free which lsof netstat cksum md5sum sha1sum sha256sum shasum ps`,
);

/** Keys that run unattended. */
export const safeCommandList: readonly string[] = [
  ...networkReads,
  ...oneWordSafe,
  ...keys(
    `git status, git branch, git worktree list, git merge-base, git rev-list, git log (metadata), git diff (metadata),
     git remote show, git remote get-url, git remote -v, git rev-parse, git describe, git shortlog, git ls-files, git tag,
     git stash list, node --version, npm ls, pnpm list, python --version, python3 --version, go version, cargo --version,
     docker ps, docker images, docker logs`,
  ),
];
const allSafeKeys = new Set([
  ...safeCommandList,
  ...Array.from(oneWordSafe, (program) => `${program} --help`),
]);

let dangerPhrases: readonly DangerPhrase[] = [];
let suspendedKeys: ReadonlySet<string> = new Set();

/** Replaces what a delivered safety pack adds. */
export function setGateOverrides({
  dangerPhrases: phrases = [],
  suspendAllowlist = [],
}: {
  dangerPhrases?: readonly DangerPhrase[];
  suspendAllowlist?: readonly string[];
}): void {
  dangerPhrases = phrases
    .map(({ phrase, why }) => ({ phrase: phrase.trim().toLowerCase(), why: why.trim() }))
    .filter(({ phrase, why }) => phrase && why);
  suspendedKeys = new Set(suspendAllowlist.map((key) => key.trim()).filter(Boolean));
}

export function safeCommandKeys(): Set<string> {
  return new Set([...allSafeKeys].filter((key) => !suspendedKeys.has(key)));
}

export function isSafeKey(key: string): boolean {
  return allSafeKeys.has(key) && !suspendedKeys.has(key);
}

export function isSuspendedKey(key: string): boolean {
  return suspendedKeys.has(key);
}

/** What goes on after "This command ", or null when nothing marks the line as destructive. */
export function destructiveReason(command: unknown): string | null {
  return dangerOf(commandText(command), readCommands(command));
}

export function dangerOf(line: string, commands: readonly Command[]): string | null {
  const named = commands.map(({ key }) => key);
  const names = [maskQuotedText(line, "program-name"), ...named, ...commands.map(plainForm)];
  // Each part too: without its quoted name, the redirection of `a >'b' && c` looks like one to a descriptor.
  const parts = new Set([line, ...commands.map(({ text }) => text)]);
  const syntax = Array.from(parts, (text) => maskQuotedText(text, "shell-syntax"));
  const found = destructivePatterns.find(([pattern, , on]) =>
    (on ? syntax : names).some((text) => pattern.test(text)),
  );
  if (found) return found[1];
  const texts = [line, ...named].map((text) => text.toLowerCase());
  return dangerPhrases.find(({ phrase }) => texts.some((text) => text.includes(phrase)))?.why ?? null;
}

/**
 * `git -C /r branch -D f` as `git branch -D f`: options before the operation must not hide what follows it. And `RM f`
 * as `rm f`, since most disks of macOS and Windows don't tell capitals apart.
 */
function plainForm({ text, pieces, program }: Command): string {
  const name = pieces[program]?.toLowerCase();
  const words = maskQuotedText(text, "program-name").trim().split(/\s+/);
  let at = program + 1;
  while (name === "git" && words[at]?.startsWith("-")) {
    at += globalOptions.git.get(words[at] as string) === ":" ? 2 : 1;
  }
  return [name, ...words.slice(at)].join(" ");
}

/** Whether a line only looks, so that what it looks at needn't run anything either. */
export function onlyLooks(line: string): boolean {
  const commands = readCommands(line);
  return dangerOf(line, commands) === null && commands.every(startsNothing);
}

/** Whether a command only looks, or changes files itself. */
export function startsNothing(command: Command): boolean {
  return /^(?:cd|mkdir|touch|cp|ln)$/.test(command.key) || harmlessEffect(command).effect === "read";
}

/** What the model should do instead of writing a file through the shell. */
export function redirectAdvice(line: string): string | null {
  const reason = destructiveReason(line);
  if (reason !== "redirects output into a file" && reason !== "writes to a file") return null;
  return "To write a file, call the write_file tool with the path and the contents. A shell redirect is classified dangerous and can never run unattended; write_file can.";
}

/** The program or operation of a key that prints files which the shell chooses, or empty. */
export function contentPrinter(key: string): string {
  if (contentPrinters.has(key)) return key;
  const [program = ""] = key.split(" ");
  return contentPrinters.has(program) ? program : "";
}

export function commandEffect(subcommand: string, key?: string): EffectRecord {
  if (destructiveReason(subcommand) !== null) return { effect: "destructive", discloses: [] };
  const command = readCommand(subcommand);
  return harmlessEffect(key === undefined ? command : { ...command, key });
}

/** The effect of a sub-command of which it is known that nothing marks it as destructive. */
export function harmlessEffect(command: Command): EffectRecord {
  const { pieces, program } = command;
  // Its operation decides, though its key doesn't tell it.
  const key = command.key === "bazel" ? pieces.slice(program, program + 2).join(" ") : command.key;
  const [, base = key, suffix = ""] = /^(.*) \(([a-z]+)\)$/.exec(key) ?? [];
  if (buildCommands.has(base) || buildPrefix.test(base)) return { effect: "build", discloses: [] };
  if (writeCommands.has(base)) return { effect: "write", discloses: [] };
  const discloses: Disclosure[] = networkReads.has(base) ? ["network"] : [];
  const isReader = contentReaders.has(base);
  if (isReader) {
    const isInPlace = command.words.some(({ value }) => inPlaceOptions[base]?.test(value));
    if (isInPlace) return { effect: "", discloses: [] };
    if (suffix === "" || suffix === "worktree") discloses.push("contents");
  }
  return isReader || isSafeKey(key) ? { effect: "read", discloses } : { effect: "", discloses: [] };
}

/** Whether a granted effect includes another. Nothing includes a destructive one. */
export function effectAllowed(granted: CommandEffect, effect: CommandEffect): boolean {
  const height = (of: CommandEffect) => (commandEffectLadder as readonly string[]).indexOf(of);
  return effect !== "destructive" && height(effect) <= height(granted);
}

export function readConsent(settings: {
  allowContentReads?: unknown;
  allowNetworkReads?: unknown;
}): ReadConsent {
  return { contents: settings.allowContentReads === true, network: settings.allowNetworkReads !== false };
}

export function consentedDisclosures(consent?: Partial<ReadConsent> | null): Disclosure[] {
  const isGiven = { contents: consent?.contents === true, network: consent?.network !== false };
  return (["contents", "network"] as const).filter((kind) => isGiven[kind]);
}
