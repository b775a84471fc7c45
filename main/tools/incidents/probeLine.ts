/** Puts the command line of a probe into words that mean the same to every shell, and judges just those. */
import { existsSync, readdirSync } from "node:fs";
import path from "node:path";
import { fromHome, isNetworkPath } from "../../core/files/paths.ts";
import { commandPathVerdict } from "../../safety/commands/argumentPaths.ts";
import { gateCommand, gatedRepositories } from "../../safety/commands/commandGate.ts";
import { readShellWords, type ShellWord } from "../../safety/commands/commandText.ts";
import { followsLinks } from "../../safety/commands/shownFiles.ts";
import { isOutsideRoot } from "../../safety/paths/sensitivePaths.ts";
import { askRepositories } from "../../safety/repositories/repositoryReports.ts";
import { globToRegExp } from "../search/glob.ts";
import { shellQuote } from "../shell/shellQuote.ts";
import { repoProbeAllowed } from "./readTests.ts";

/** Each may be a file, and is looked at before the command runs. */
const maxWords = 1024;

/** The line to run for a probe in a folder, in which nothing is left for a shell to expand; null unless it only reads there. */
export async function readingLine(given: string, cwd: string): Promise<string | null> {
  if (!repoProbeAllowed(given)) return null;
  const words = readShellWords(given).flatMap((word) => expandedWord(word, cwd));
  if (words.length > maxWords) return null;
  const line = words.map(plainWord).join(" ");
  const judged = judgedLine(words);
  // Other tools ask before they read elsewhere. An option may hold its file behind a "=".
  const places = words.flatMap((word) => [word, word.slice(word.indexOf("=") + 1)]);
  const leaves = places.some(
    (place) =>
      isNetworkPath(place) ||
      (existsSync(path.resolve(cwd, place)) && isOutsideRoot(place, { root: cwd, cwd })),
  );
  if (leaves || followsLinks(words) || commandPathVerdict(line, { cwd, root: cwd })) return null;
  const repositories = await askRepositories(gatedRepositories(judged, cwd));
  const consent = { contents: true, network: true };
  return gateCommand(judged, { cwd, repositories, consent }).decision === "auto" ? line : null;
}

/** The gate doesn't know all that probes may ask. The rest takes the options of a command that it knows. */
function judgedLine([program = "", operation = "", ...args]: readonly string[]): string {
  const command = `${program} ${operation}`;
  const own = command === "kubectl top" ? args.filter((arg) => !/^--(?:containers|sum)$/.test(arg)) : args;
  const known = { "gh release": "run", "kubectl top": "get" }[command] ?? operation;
  return [program, known, ...own].filter(Boolean).map(plainWord).join(" ");
}

function plainWord(word: string): string {
  return /^[\w@+=:,./-]+$/.test(word) ? word : shellQuote(word);
}

/** A home folder and a pattern as the files that they stand for; a pattern without any stands for itself. */
function expandedWord({ value, bare }: ShellWord, cwd: string): string[] {
  const written = /^~(?:\/|$)/.test(bare) ? fromHome(value) : value;
  // Windows' shell leaves patterns to the programs.
  if (process.platform === "win32" || !/[*?]/.test(bare)) return [written];
  let found = [""];
  for (const [at, part] of written.split("/").entries()) {
    const isPattern = /[*?]/.test(part);
    found = found.flatMap((place) => {
      const from = at > 0 ? `${place}/` : "";
      return (isPattern ? entriesLike(part, path.resolve(cwd, from)) : [part]).map((name) => from + name);
    });
    if (found.length > maxWords) return found;
  }
  found = found.filter((file) => existsSync(path.resolve(cwd, file)));
  return found.length > 0 ? found : [written];
}

function entriesLike(pattern: string, folder: string): string[] {
  const form = globToRegExp(pattern);
  try {
    return readdirSync(folder)
      .filter((name) => (pattern.startsWith(".") || !name.startsWith(".")) && form.test(name))
      .sort();
  } catch {
    return [];
  }
}
