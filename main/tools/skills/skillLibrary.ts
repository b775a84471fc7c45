/** Finds the user's skills, and those of the folder that a chat works in. */
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { clipText } from "../../../common/text/text.ts";
import type { SkillLibrary, SkillRoot } from "../../../common/tools/services.ts";
import { isFolder } from "../../core/files/paths.ts";
import { readProjectFile } from "../../safety/paths/projectFile.ts";

export type SkillFiles = SkillLibrary["files"];

export interface Skill {
  /** That of its folder. */
  name: string;
  description: string;
  source: string;
  path: string;
}

export interface FoundSkills {
  skills: Skill[];
  /** Those whose name an earlier place has, too. */
  shadowed: { name: string; source: string }[];
}

const folderInside = [".claude", "skills"] as const;
const maxSkills = 200;

export function createSkillLibrary(home: string): SkillLibrary {
  return { roots: [{ dir: join(home, ...folderInside), source: "your library" }], files: diskFiles };
}

const diskFiles: SkillFiles = {
  dirs: (folder) => orNone([], () => readdirSync(folder).filter((name) => isFolder(join(folder, name)))),
  read: (path) => orNone("", () => readProjectFile(path)),
  join,
};

function orNone<Value>(none: Value, read: () => Value): Value {
  try {
    return read();
  } catch {
    return none;
  }
}

/** The places to look in, the first one counting most. */
export function skillRoots({ roots, files }: SkillLibrary, folder = ""): SkillRoot[] {
  if (!folder.trim()) return roots;
  const dir = files.join(folder.trim(), ...folderInside);
  // In the home folder they are one and the same.
  return roots.some((root) => root.dir === dir) ? roots : [{ dir, source: "this project" }, ...roots];
}

export function scanSkills(roots: readonly SkillRoot[], files: SkillFiles): FoundSkills {
  const found = new Map<string, Skill>();
  const shadowed: FoundSkills["shadowed"] = [];
  for (const { dir, source } of roots) {
    for (const name of files.dirs(dir)) {
      if (found.size >= maxSkills) break;
      if (!isSkillName(name)) continue;
      const path = files.join(dir, name, "SKILL.md");
      const { fields } = parseSkill(files.read(path));
      if (!fields || !isSkillName(fields.name)) continue;
      const label = clipText(source, 120);
      if (found.has(name)) shadowed.push({ name, source: label });
      else found.set(name, { name, description: clipText(fields.description, 400), source: label, path });
    }
  }
  return { skills: [...found.values()].sort((a, b) => a.name.localeCompare(b.name)), shadowed };
}

export function isSkillName(name: string): boolean {
  return /^[a-z0-9][a-z0-9._-]{0,63}$/i.test(name);
}

/** What stands between the two lines of dashes that it begins with, and the steps behind them. */
export function parseSkill(text: string): {
  fields: { name: string; description: string } | null;
  body: string;
} {
  const [all, head = ""] = /^---[ \t]*\r?\n(?:([\s\S]*?)\r?\n)?---/.exec(text) ?? [];
  if (all === undefined) return { fields: null, body: "" };
  // In YAML, a text may go on in indented lines below, after a mark like ">" or "|-".
  const field = (pattern: RegExp) =>
    (pattern.exec(head)?.[1] ?? "")
      .replace(/^[ \t]*[>|][-+\d]*[ \t]*(?=[\r\n])/, "")
      .replace(/\s+/g, " ")
      .trim()
      .replace(/^["']|["']$/g, "")
      .trim();
  return {
    fields: { name: field(/^name:(.*)$/m), description: field(/^description:(.*(?:\r?\n(?:[ \t].*)?)*)/m) },
    body: text.slice(all.length).trim(),
  };
}
