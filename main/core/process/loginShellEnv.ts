/**
 * Takes over what the user's login shell adds to the environment. A program started from a dock or menu doesn't get
 * it, and wouldn't find what the user installed.
 */
import { type ChildProcess, spawn as spawnChild } from "node:child_process";
import { randomUUID } from "node:crypto";

export interface LoginShellEnv {
  source: "shell" | "none";
  shell: string | null;
  /** Without anything that may be secret. */
  env: Readonly<Record<string, string>>;
  importedAt: string | null;
}

export interface LoginShellOptions {
  platform?: NodeJS.Platform;
  env?: NodeJS.ProcessEnv;
  spawn?: typeof spawnChild;
  timeoutMs?: number;
  nonce?: string;
  onLog?: (line: string) => void;
}

/**
 * Stands for every failed import. Its source "none" is what makes ensureLoginShellEnv try again.
 */
const notImported: LoginShellEnv = Object.freeze({
  source: "none",
  shell: null,
  env: Object.freeze({}),
  importedAt: null,
});
const defaultTimeoutMs = 5000;
/**
 * Output beyond this many characters ends the shell, so that a start-up file that prints endlessly
 * can't fill the memory.
 */
const maxOutput = 1_000_000;
const maxVariables = 64;
const maxCharacters = 4096;

let current = notImported;
/**
 * Shared by callers that come while an import runs, so that only one shell is started. The options
 * of the later callers have no effect.
 */
let underWay: Promise<LoginShellEnv> | null = null;

/** What was imported; empty until an import succeeds. */
export function loginEnv(): Readonly<Record<string, string>> {
  return current.env;
}

/** Imports once. A failed import is tried again at the next call. */
export function ensureLoginShellEnv(options: LoginShellOptions = {}): Promise<LoginShellEnv> {
  if (current.source === "shell") return Promise.resolve(current);
  underWay ??= importLoginShellEnv(options).then((imported) => {
    // Cleared after a failure too, or each later call would get the same failed result.
    underWay = null;
    current = imported;
    if (imported.source === "shell") options.onLog?.(loginEnvSummary(imported));
    return imported;
  });
  return underWay;
}

export function loginEnvSummary({ source, shell, env }: LoginShellEnv): string {
  if (source === "none") return "login shell environment: not imported";
  const path = Object.hasOwn(env, "PATH") ? ", PATH included" : "";
  return `login shell environment: ${Object.keys(env).length} variable(s) from ${shell ?? "the login shell"}${path}`;
}

/** Never fails: without an answer there is just nothing to add. */
export function importLoginShellEnv({
  platform = process.platform,
  env = process.env,
  spawn = spawnChild,
  timeoutMs = defaultTimeoutMs,
  nonce = randomUUID(),
  onLog = () => {},
}: LoginShellOptions = {}): Promise<LoginShellEnv> {
  const shell = loginShellCommand(platform, env);
  if (!shell) return Promise.resolve(notImported);
  // Separates the environment from what start-up files print before it. The random part keeps
  // their output from holding the same text by chance.
  const marker = `__mivo_env_${nonce}__`;
  // Records end in NUL because values may contain line breaks. The awk command stands in where env
  // doesn't know "-0".
  const list = `env -0 2>/dev/null || awk 'BEGIN{for(k in ENVIRON) printf "%s=%s%c", k, ENVIRON[k], 0}'`;
  return new Promise((resolve) => {
    let child: ChildProcess;
    try {
      // Runs as an interactive login shell, so that its start-up files are read. Being detached
      // gives it a process group of its own, which killGroup relies on.
      child = spawn(shell, ["-ilc", `printf '%s' ${marker}; ${list}`], {
        detached: true,
        stdio: ["ignore", "pipe", "ignore"],
        env: { ...env, TERM: "dumb", MIVO_SHELL_ENV_IMPORT: "1" },
      });
    } catch {
      resolve(notImported);
      return;
    }
    let output = "";
    let finished = false;
    // May run more than once, as when output still arrives after giving up; the promise keeps its
    // first result.
    const finish = (result: LoginShellEnv) => {
      finished = true;
      clearTimeout(timer);
      child.stdout?.destroy();
      resolve(result);
    };
    const giveUp = () => {
      killGroup(child);
      finish(notImported);
    };
    const timer = setTimeout(() => {
      onLog(`login shell environment: ${shell} did not answer within ${timeoutMs}ms`);
      giveUp();
    }, timeoutMs);
    child.stdout?.setEncoding("utf8").on("data", (chunk: string) => {
      output += chunk;
      if (output.length > maxOutput) giveUp();
    });
    // A shell that can't be started is reported here and not by the catch above, which sees only
    // errors thrown at once.
    child.on("error", () => finish(notImported));
    child.on("close", (code) => {
      // A killed shell still closes later. Without this check it would be logged a second time, as
      // one that exited without a status.
      if (finished) return;
      const start = output.indexOf(marker);
      if (code !== 0 || start < 0) {
        onLog(
          `login shell environment: ${shell} exited ${code ?? "without a status"} without an environment`,
        );
        finish(notImported);
        return;
      }
      const kept = filterLoginEnv(parseEnvBlock(output.slice(start + marker.length)));
      // An environment of which nothing may be kept counts as a failure, so the next call asks
      // again.
      if (Object.keys(kept).length === 0) finish(notImported);
      else finish({ source: "shell", shell, env: kept, importedAt: new Date().toISOString() });
    });
  });
}

function loginShellCommand(platform: NodeJS.Platform, env: NodeJS.ProcessEnv): string | null {
  const shell = platform === "win32" ? "" : (env.SHELL?.trim() ?? "");
  // Takes only an absolute path without spaces, and skips the shells that exist to refuse a login.
  return shell.startsWith("/") && !/\s/.test(shell) && !/\/(?:false|nologin)$/.test(shell) ? shell : null;
}

/** NAME=value records, each ended by a NUL; whatever start-up files printed before is not among them. */
function parseEnvBlock(text: string): Map<string, string> {
  // Splits at the first "=", so "A=b=c" gives A the value "b=c". The empty text after the last NUL
  // has none and is dropped.
  const records = text.split("\0").map((record) => [record, record.indexOf("=")] as const);
  return new Map(
    records.filter(([, at]) => at > 0).map(([record, at]) => [record.slice(0, at), record.slice(at + 1)]),
  );
}

/**
 * Matches anywhere in a name and so drops too much rather than too little: MONKEY_HOME goes
 * because it contains "KEY_".
 */
const maybeSecret =
  /TOKEN|SECRET|PASSWORD|PASSWD|CREDENTIAL|COOKIE|SESSION|SIGNATURE|PRIVATE|AUTH|_KEY|KEYS?_|^LD_|^DYLD_/;

/**
 * Keeps PATH, under that spelling whatever the shell used, and names with endings such as _HOME or
 * _ROOT that don't look secret.
 */
export function filterLoginEnv(variables: ReadonlyMap<string, string>): Record<string, string> {
  const kept = new Map<string, string>();
  // Counted only once a name has passed the other checks, so refused names use up no place. PATH
  // isn't counted either.
  let others = 0;
  for (const [name, value] of variables) {
    const upper = name.toUpperCase();
    if (!/^[A-Za-z_]\w*$/.test(name) || value.trim() === "" || value.length > maxCharacters) continue;
    if (upper === "PATH") kept.set("PATH", value);
    else if (
      /^[A-Z][A-Z0-9_]*_(?:ROOT|HOME|DIR|PREFIX|INSTALL)$/.test(upper) &&
      !maybeSecret.test(upper) &&
      others++ < maxVariables
    ) {
      kept.set(name, value);
    }
  }
  return Object.fromEntries(kept);
}

function killGroup(child: ChildProcess): void {
  try {
    // A negative id means the whole group, which also ends programs that the start-up files began.
    process.kill(-(child.pid as number), "SIGKILL");
  } catch {
    // Reached when the group can't be signalled, for instance because the child never got an id.
    child.kill("SIGKILL");
  }
}
