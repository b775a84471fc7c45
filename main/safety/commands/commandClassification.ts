/** What a command does to this machine, what it would tell the model, and which commands are known to be harmless. */
import { printsFileContents } from "./commandForms.ts";
import { type CommandReading, commandKeyText, readCommandKey } from "./commandKeys.ts";
import { commandText, maskQuotedText, splitShellWords, splitSubcommands } from "./commandText.ts";
import { globalOptions } from "./commandVocabulary.ts";
import { destructivePatterns } from "./destructivePatterns.ts";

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

const words = (text: string) => text.trim().split(/\s+/);

const contentPrinters = new Set([
  ...words("cat head tail grep egrep fgrep rg ag less more strings xxd od hexdump nl"),
  ...words("show log diff blame grep cat-file").map((operation) => `git ${operation}`),
]);
const contentReaders = new Set([
  ...contentPrinters,
  ...words("sed awk jq sort cut diff column base64 tr uniq paste join tac fold rev"),
]);
/** Readers that some option turns into writers. */
const inPlaceOptions: Record<string, RegExp> = {
  xxd: /^(?:-r|--revert)$/,
  sed: /^(?:-i|--in-place)/,
};

const buildCommands = new Set([
  ...words("make tsc pytest mvn gradle"),
  ...words("build test check clippy fmt bench").map((operation) => `cargo ${operation}`),
  ...words("build test vet").map((operation) => `go ${operation}`),
  ...["npm ci", "npm test", "bazel build", "bazel test", "docker build"],
]);
const buildPrefixes = ["npm run ", "pnpm run ", "yarn run "];
const writeCommands = new Set([
  ...words("add commit checkout switch merge fetch pull").map((operation) => `git ${operation}`),
  ...["git worktree add", "mkdir", "touch", "cp", "ln"],
]);
const networkReads = [
  ...[
    "gh pr view",
    "gh pr list",
    "gh pr checks",
    "gh pr diff",
    "gh issue view",
    "gh issue list",
    "gh run view",
  ],
  ...["gh run list", "npm view", "kubectl get", "kubectl describe", "kubectl logs"],
];
const oneWordSafe = words(
  `echo printf true false ls pwd wc file stat du df tree realpath dirname basename readlink find fd whoami id hostname
   uname date sw_vers arch uptime nproc free which lsof netstat cksum md5sum sha1sum sha256sum shasum ps`,
);

/** Keys that run unattended. */
export const safeCommandList: readonly string[] = [
  ...networkReads,
  ...oneWordSafe,
  ...[
    "git status",
    "git branch",
    "git worktree list",
    "git merge-base",
    "git rev-list",
    "git log (metadata)",
  ],
  ...["git diff (metadata)", "git remote show", "git remote get-url", "git remote -v", "git rev-parse"],
  ...[
    "git describe",
    "git shortlog",
    "git ls-files",
    "git tag",
    "git stash list",
    "node --version",
    "npm ls",
  ],
  ...["pnpm list", "python --version", "python3 --version", "go version", "cargo --version", "docker ps"],
  ...["docker images", "docker logs"],
];
const allSafeKeys = [...safeCommandList, ...oneWordSafe.map((program) => `${program} --help`)];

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
  return new Set(allSafeKeys.filter((key) => !suspendedKeys.has(key)));
}

export function isSuspendedKey(key: string): boolean {
  return suspendedKeys.has(key);
}

/** What goes on after "This command ", or null when nothing marks the line as destructive. */
export function destructiveReason(command: unknown): string | null {
  const line = commandText(command);
  const subcommands = [...new Set(splitSubcommands(line))];
  const keys = [...new Set(subcommands.map(commandKeyText))].filter(Boolean);
  const names = [maskQuotedText(line, "program-name"), ...keys, ...subcommands.flatMap(plainForm)];
  // Each part too: without its quoted name, the redirection of `a >'b' && c` looks like one to a descriptor.
  const syntax = [...new Set([line, ...subcommands])].map((text) => maskQuotedText(text, "shell-syntax"));
  const found = destructivePatterns.find((pattern) =>
    (pattern.syntax ? syntax : names).some(pattern.matches),
  );
  if (found) return found.reason;
  const texts = [line, ...keys].map((text) => text.toLowerCase());
  return dangerPhrases.find(({ phrase }) => texts.some((text) => text.includes(phrase)))?.why ?? null;
}

/**
 * `git -C /r branch -D f` as `git branch -D f`: options before the operation must not hide what follows it. And `RM f`
 * as `rm f`, since most disks of macOS and Windows don't tell capitals apart.
 */
function plainForm(subcommand: string): string[] {
  const { words, program } = readCommandKey(maskQuotedText(subcommand, "program-name"));
  const name = words[program]?.toLowerCase();
  let at = program + 1;
  while (name === "git" && words[at]?.startsWith("-")) {
    at += globalOptions.git.valued.has(words[at] as string) ? 2 : 1;
  }
  return name !== words[program] || at > program + 1 ? [[name, ...words.slice(at)].join(" ")] : [];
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

export function contentPrintingKeys(line: string): string[] {
  const printers = splitSubcommands(line).map((subcommand) => contentPrinter(commandKeyText(subcommand)));
  return [...new Set(printers)].filter(Boolean);
}

export function commandEffect(subcommand: string, key?: string): EffectRecord {
  if (destructiveReason(subcommand) !== null) return { effect: "destructive", discloses: [] };
  const reading = readCommandKey(subcommand);
  return harmlessEffect(subcommand, key === undefined ? reading : { ...reading, key });
}

/** The effect of a sub-command of which it is known that nothing marks it as destructive. */
export function harmlessEffect(subcommand: string, reading: CommandReading): EffectRecord {
  const { key } = reading;
  const [, base = key, suffix = ""] = /^(.*) \(([a-z]+)\)$/.exec(key) ?? [];
  if (buildCommands.has(base) || buildPrefixes.some((prefix) => base.startsWith(prefix) && base !== prefix)) {
    return { effect: "build", discloses: [] };
  }
  if (writeCommands.has(base)) return { effect: "write", discloses: [] };
  const discloses: Disclosure[] = networkReads.includes(base) ? ["network"] : [];
  const isReader = contentReaders.has(base);
  if (isReader) {
    const inPlace = Object.hasOwn(inPlaceOptions, base) ? inPlaceOptions[base] : undefined;
    if (inPlace && splitShellWords(subcommand).some((word) => inPlace.test(word)))
      return { effect: "", discloses: [] };
    if (suffix === "" || suffix === "worktree") discloses.push("contents");
  } else if (printsFileContents(subcommand, reading)) discloses.push("contents");
  return isReader || safeCommandKeys().has(key)
    ? { effect: "read", discloses }
    : { effect: "", discloses: [] };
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
  const kinds: Disclosure[] = [];
  if (consent?.contents === true) kinds.push("contents");
  if (consent?.network !== false) kinds.push("network");
  return kinds;
}
