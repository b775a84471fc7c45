/**
 * The program's entry among the desktop's applications. By it the desktop has a name and a picture for the windows, and
 * knows whose shortcuts it is asked for.
 */
import { mkdir, rm, writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import { join, resolve } from "node:path";

export interface AppEntry {
  id: string;
  name: string;
  /** The file of the picture. */
  icon: string;
}

/** Answers how to take the entry away. */
export async function writeAppEntry(env: NodeJS.ProcessEnv, { id, name, icon }: AppEntry) {
  const data = env.XDG_DATA_HOME || join(env.HOME || homedir(), ".local/share");
  const file = join(data, "applications", `${id}.desktop`);
  const lines = [
    "[Desktop Entry]",
    "Type=Application",
    `Name=${name}`,
    `Icon=${icon}`,
    `Exec=${startCommand(env).map(quoted).join(" ")}`,
    // The class of the browser's windows.
    `StartupWMClass=${name}`,
  ];
  await mkdir(join(data, "applications"), { recursive: true });
  await writeFile(file, `${lines.join("\n")}\n`);
  return () => rm(file, { force: true });
}

/** What brings this copy of the program back, or starts it again. */
function startCommand({ MORVANE_MIVO_USER_DATA = "" }: NodeJS.ProcessEnv): string[] {
  const folder = MORVANE_MIVO_USER_DATA.trim();
  const inFolder = folder ? ["env", `MORVANE_MIVO_USER_DATA=${resolve(folder)}`] : [];
  return [...inFolder, ...process.argv.slice(0, 2)];
}

/** Such a file reads backslashes twice: in every text, and in the words of a command. */
function quoted(word: string): string {
  return `"${word
    .replaceAll(/[\\"`$]/g, "\\$&")
    .replaceAll("\\", "\\\\")
    .replaceAll("%", "%%")}"`;
}
