/*
 * Runs the skill tool against real folders in a temporary directory: one stands for the user's
 * home, the other for a project, both with skills under .claude/skills. The fixtures are written
 * once before the tests and only read afterwards, so the tests don't depend on each other's order.
 * Calls go mostly through `run`, which makes a new tool and a new library on the home folder and
 * works in the project unless told otherwise.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { createSkillLibrary } from "./skillLibrary.ts";
import { createUseSkillTool } from "./useSkill.ts";

const folder = mkdtempSync(join(tmpdir(), "skills-"));
const [home, project] = [join(folder, "home"), join(folder, "project")];
afterAll(() => rmSync(folder, { recursive: true }));

function addSkill(place: string, name: string, text: string): void {
  const skill = join(place, ".claude", "skills", name);
  mkdirSync(skill, { recursive: true });
  writeFileSync(join(skill, "SKILL.md"), text);
}

beforeAll(() => {
  // This name lies in both folders, so the listing has to use the project's and tell this one as
  // shadowed.
  addSkill(home, "deploy", "---\nname: deploy\ndescription: Ours.\n---\nOld.");
  // The folder's name wins over the header's: this skill is listed as review-branch, not as other.
  // It also has CRLF line ends and a body that is too long to come through whole.
  addSkill(home, "review-branch", `---\r\nname: 'other'\r\n---\r\n${"x".repeat(30_000)}`);
  // A folded YAML description with a blank line in it has to come out as the single line "Reviews
  // code."
  addSkill(home, "code-review", "---\ndescription: >-\n  Reviews\n\n  code.\nname: code-review\n---\n");
  // Neither this one, with a space in its name, nor the next, without a fenced header, is among
  // the three listed.
  addSkill(home, "nameless", "---\nname: no name!\n---\nText");
  addSkill(home, "plain", "name: plain");
  mkdirSync(join(home, ".ssh"));
  writeFileSync(join(home, ".ssh/id_rsa"), "---\nname: key\n---\nSecret");
  mkdirSync(join(project, ".claude/skills/key"), { recursive: true });
  // The link leads out of the skills folder to a file with a valid header, and the listing has to
  // leave it out.
  symlinkSync(join(home, ".ssh/id_rsa"), join(project, ".claude/skills/key/SKILL.md"));
  addSkill(
    project,
    "deploy",
    '---\ndescription: "How to: deploy."\nname: deploy\n---\n\n1. Build\n2. Ship\n',
  );
});

const run = async (name?: string, defaultCwd = project) =>
  createUseSkillTool().run({ name }, { skills: createSkillLibrary(home), defaultCwd });

test("skills are listed, those of the project first of a name", async () => {
  expect((await run()).output).toBe(`3 skill(s) available:

- code-review (your library) — Reviews code.
- deploy (this project) — How to: deploy.
- review-branch (your library) — no description

Shadowed by a same-named skill in an earlier location (not used):
- deploy (your library)`);
  // With home as the working folder, both places are one and the same, and a skill there must not
  // be told as shadowing itself.
  expect(await run("", home)).toMatchObject({ shadowed: [] });
  expect((await createUseSkillTool().run({}, {})).output).toMatch(/^error: no skill library/);
});

test("a skill's steps come as guidance, and cut when they are long", async () => {
  const { output, skill } = await run(" deploy ");
  expect(skill).toEqual({ name: "deploy", source: "this project", clipped: false });
  expect(output).toMatch(
    /^Skill "deploy" \(from this project\):\nThe steps below .*\n\n {4}1\. Build\n {4}2\. Ship$/,
  );
  const long = (await run("review-branch")).output;
  expect(long).toMatch(/^Skill "review-branch" \(from your library\), clipped to fit:\n/);
  // Of 30000 characters 24000 remain, and the mark of the cut gets an indented line of its own.
  expect(long).toMatch(/\n {4}x{24000}\n {4}…$/);
  expect((await run("code-review")).output).toMatch(/\n {4}\(this skill has no steps\)$/);
});

test.each([
  ["review", 'no skill called "review". Did you mean: code-review, review-branch?'],
  ["sing", 'no skill called "sing". List the library to see what is available.'],
  ["../deploy", '"../deploy" is not a skill name (letters, digits, dot, hyphen, underscore)'],
])("no skill for %s", async (name, error) => {
  expect(await run(name)).toMatchObject({ exitCode: 1, output: `error: ${error}` });
});
