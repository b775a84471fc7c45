/** The sandbox around shell commands: what they may write, which ones go without it, and how its refusals show. */
import type { ConfinementPolicy } from "../../../common/tools/confinement.ts";
import { pathInsideRoot, realPathOf } from "../../core/files/paths.ts";
import { readingDoubt } from "../commands/commandDoubts.ts";
import { type Command, readCommands } from "../commands/commandKeys.ts";
import { isAssignment } from "../commands/commandText.ts";

/** `folders` are the chat's own and what else the user named, wherever the command starts. */
export function commandSandboxPolicy({
  folders,
  tmpdir,
}: {
  folders: readonly string[];
  tmpdir: string;
}): ConfinementPolicy {
  const places = [...folders, tmpdir].map((place) => place.trim()).filter(Boolean);
  const realPlaces = new Map(places.map((place) => [place, realPathOf(place) ?? place]));
  // Where commands write, one of them may have put a link to anywhere in the place of what the user named.
  const isLedAway = (place: string, real: string) =>
    place !== tmpdir &&
    place !== real &&
    [...realPlaces].some(
      ([outer, realOuter]) =>
        (pathInsideRoot(outer, place) || pathInsideRoot(realOuter, place)) &&
        !pathInsideRoot(realOuter, real),
    );
  const kept = [...realPlaces].filter(([place, real]) => !isLedAway(place, real));
  return {
    filesystem: { readAll: true, writableRoots: kept.map(([place]) => place) },
    network: true,
  };
}

/** Whether all that a line runs was excluded. One part that can't be read for certain keeps the sandbox. */
export function sandboxExcluded(line: string, excluded: readonly string[]): boolean {
  const entries = excluded
    .map((entry) => entry.trim().match(/^([^:]+)(?::(.*))?$/s))
    .filter((match) => match !== null)
    .map(([, program = "", operation = ""]) => ({ program, operation }));
  const commands = readCommands(line);
  return commands.length > 0 && commands.every((command) => isExcluded(command, entries));
}

function isExcluded(command: Command, entries: readonly { program: string; operation: string }[]): boolean {
  const { pieces } = command;
  const [program, next = ""] = pieces.slice(pieces.findIndex((word) => !isAssignment(word)));
  const operation = next.startsWith("-") ? "" : next;
  const isNamed = entries.some(
    (entry) => entry.program === program && ["", "*", operation].includes(entry.operation),
  );
  return isNamed && !readingDoubt(command);
}

/** What in a command's output says that the sandbox refused something. */
export function sandboxViolation(output: string, platform: string = process.platform): string | null {
  const signs =
    platform === "darwin" ? [/Sandbox: .*deny/i, /deny\(\d+\)\s+file-write/i] : [/Read-only file system/i];
  for (const sign of signs) {
    const match = sign.exec(output);
    if (match) return match[0];
  }
  return null;
}

export function sandboxViolationText(matched: string): string {
  return `The sandbox blocked part of this command (“${matched}”) from writing outside its working directory or temp folder. If it needs broader filesystem access, add it to the sandbox's excluded-commands list in Settings, or turn the sandbox off.`;
}
