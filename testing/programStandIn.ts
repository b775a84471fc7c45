/** A program on PATH that prints what a test lets it print, and a repository for tools that call it. */
import { execFileSync } from "node:child_process";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import type { ShellRunner } from "../common/tools/shellRun.ts";
import { execCommand } from "../main/tools/shell/shellRunner.ts";
import { temporaryFolder } from "./temporaryFolder.ts";

/** The first row whose beginning fits the arguments answers: [arguments, output, exit code, error output]. */
export type ProgramAnswer = readonly [args: string, out: string, code?: number, err?: string];

/** The answers lie beside the script, and so does what it was called with. */
const script = `#!${process.execPath}
const fs = require("node:fs");
const args = process.argv.slice(2);
const file = args[args.findIndex((arg) => arg === "--body-file" || arg === "--input") + 1];
const sent = args.includes("--body-file") || args.includes("--input") ? fs.readFileSync(file, "utf8") : "";
const line = args.join(" ");
fs.appendFileSync(__filename + ".calls", JSON.stringify({ line, sent }) + "\\n");
const answers = JSON.parse(fs.readFileSync(__filename + ".answers", "utf8"));
const [, out, code = 0, err = ""] = answers.find(([start]) => line.startsWith(start)) ?? ["", "", 1, "no answer: " + line];
process.stdout.write(out);
process.stderr.write(err);
process.exitCode = code;
`;

export function programStandIn(name: string) {
  const folder = temporaryFolder();
  const path = join(folder, name);
  writeFileSync(path, script, { mode: 0o755 });
  const answer = (...answers: ProgramAnswer[]) => {
    writeFileSync(`${path}.answers`, JSON.stringify(answers));
    writeFileSync(`${path}.calls`, "");
  };
  answer();
  const exec: ShellRunner = (request, options) =>
    execCommand(
      { ...request, env: { ...request.env, PATH: `${folder}${delimiter}${process.env.PATH}` } },
      options,
    );
  return {
    answer,
    exec,
    /** For a search path. */
    folder,
    /** Since the last answers were set. */
    calls: (): { line: string; sent: string }[] =>
      readFileSync(`${path}.calls`, "utf8")
        .split("\n")
        .filter(Boolean)
        .map((line) => JSON.parse(line)),
  };
}

/** A repository with one commit on `main`, pushed to its `origin`. */
export function testRepository() {
  const folder = temporaryFolder();
  const root = join(folder, "work");
  const remote = join(folder, "remote.git");
  mkdirSync(root);
  const git = (...args: string[]) =>
    execFileSync("git", args, { cwd: root, stdio: "pipe" }).toString().trim();
  execFileSync("git", ["init", "-q", "--bare", remote]);
  git("init", "-q", "-b", "main");
  git("config", "user.name", "Test");
  git("config", "user.email", "test@example.org");
  git("commit", "-q", "--allow-empty", "-m", "First");
  git("remote", "add", "origin", remote);
  git("push", "-q", "-u", "origin", "main");
  return { root, git, write: (file: string, text: string) => writeFileSync(join(root, file), text) };
}
