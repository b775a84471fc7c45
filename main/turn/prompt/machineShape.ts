/** What a machine is mostly used for, told by the programs on it. */
import { existsSync } from "node:fs";
import type { MachineShape } from "../../../common/settings/machineShape.ts";
import { isOnPath as isProgramOnPath } from "../../core/process/searchPath.ts";

/**
 * The order here is also the order in the result and in the summary.
 */
const probedTools = ["git", "gh", "docker", "node", "python3", "kubectl", "claude", "codex"];
const codingAgents = ["claude", "codex"];
/**
 * `git` is left out because `shapeOf` asks for it separately.
 */
const developmentTools = ["node", "docker", "gh", "kubectl", "python3"];
const probedApps = ["Visual Studio Code", "Xcode", "Slack", "Figma", "Notion", "Microsoft Excel"];
/**
 * A program without an entry is shown under its command name.
 */
const displayNames: Record<string, string> = {
  claude: "Claude Code",
  codex: "Codex CLI",
  gh: "GitHub CLI",
};

/**
 * Whichever probe is left out falls back to the real machine.
 */
export interface MachineProbes {
  isOnPath?: (program: string) => boolean;
  /** Asked with the path of an application's bundle. */
  appExists?: (path: string) => boolean;
}

/**
 * Apps are looked for only directly in `/Applications`, so one installed elsewhere isn't found.
 */
export function scanMachineShape({
  isOnPath = (program) => isProgramOnPath(program),
  appExists = existsSync,
}: MachineProbes = {}): MachineShape {
  const tools = probedTools.filter((program) => isOnPath(program));
  const apps = probedApps.filter((name) => appExists(`/Applications/${name}.app`));
  const frontier = tools.filter((program) => codingAgents.includes(program));
  return { tools, apps, frontier, shape: shapeOf(tools, apps) };
}

/**
 * The order of the checks decides: `git` with `node` and Figma is "developer", but `node` and
 * Figma without `git` is "creative". Excel counts as creative only without a development tool, so
 * `python3` with Excel is "general".
 */
function shapeOf(tools: readonly string[], apps: readonly string[]): MachineShape["shape"] {
  const develops = tools.some((program) => developmentTools.includes(program));
  const hasEditor = apps.includes("Visual Studio Code") || apps.includes("Xcode");
  if (tools.includes("git") && (develops || hasEditor)) return "developer";
  if (apps.includes("Figma") || (apps.includes("Microsoft Excel") && !develops)) return "creative";
  return "general";
}

const shapeTexts: Record<MachineShape["shape"], string> = {
  developer: "set up for development.",
  creative: "set up for creative work.",
  general: "ready to go.",
};

/** What a new user reads of the scan. */
export function machineShapeSummary({ tools, apps, shape }: MachineShape): string {
  const names = [...tools.map((program) => displayNames[program] ?? program), ...apps];
  // Returns early, since an empty list would leave a gap in the sentence below.
  if (names.length === 0) return "No familiar tools detected yet — you're all set to start.";
  // British English puts no comma before the "and": "git, GitHub CLI and Claude Code".
  const list = new Intl.ListFormat("en-GB", { type: "conjunction" }).format(names);
  return `Found ${list} — ${shapeTexts[shape]}`;
}
