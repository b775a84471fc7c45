/** Failing checks that a program of the project can mend by itself. */
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { isRecord, textOf, type UnknownRecord } from "../../../common/records.ts";
import { cleanText, indentText } from "../../../common/text/text.ts";
import type { ToolContext } from "../../../common/tools/toolDefinition.ts";
import { readJsonFile } from "../../core/files/jsonFile.ts";
import { clipToolText, runToolCommandOk } from "../shell/toolCommand.ts";
import { type ChangeWatch, commitFiles, watchChanges } from "./ownChanges.ts";

/** Runs the project's own programs for the checks that they can mend, and commits what they did; false for nothing. */
export async function mendChecks(
  failing: readonly UnknownRecord[],
  context: ToolContext,
  root: string,
  steps: string[],
): Promise<boolean> {
  // Duplicates are kept: `lint` and `prettier-check` both give "format", so the formatter runs
  // twice and reports twice.
  const kinds = failing
    .map(({ name }) => classifyCheckName(textOf(name)))
    .filter((kind) => kind !== "judgement");
  if (kinds.length === 0) return false;
  // Must come before the first repair, because it is what later separates the user's earlier
  // changes from those of the programs.
  const changes = await watchChanges(context, root);
  for (const kind of kinds) {
    const repair = kind === "format" ? runFormatterFix : runAuditFix;
    const { note, isCutShort } = await repair(context, root, changes);
    steps.push(note);
    // Leaves at once, skipping the remaining repairs. The files stay as they are, and the false
    // keeps the caller from pushing on their account.
    if (isCutShort) {
      steps.push("committed nothing, since what was ended may have left files half done");
      return false;
    }
  }
  // Files that were already changed can't be committed without taking the user's work along, so
  // they are only named.
  const mixed = changes.mixed().map((file) => cleanText(file));
  if (mixed.length > 0) {
    steps.push(`not committed, since they held changes before: ${mixed.join(", ")}`);
  }
  const own = changes.own();
  // Checked again for a stop, since a repair may have been interrupted without timing out.
  if (own.length === 0 || context.signal?.aborted) return false;
  const { ok, out } = await commitFiles(context, root, own, "Apply formatter / dependency fixes");
  steps.push(
    ok
      ? "committed mechanical fixes"
      : `committing the mechanical fixes failed:\n${indentText(clipToolText(out, 400))}`,
  );
  // A failed commit counts as nothing changed, so it leads to no push.
  return ok;
}

type CheckKind = "format" | "audit" | "judgement";

/** By its name alone. */
export function classifyCheckName(name: string): CheckKind {
  // Matches any part of the name in any case, and formatting wins over auditing: `Style-Audit`
  // gives "format", `npm-audit` gives "audit" and `unit` gives "judgement".
  if (/format|prettier|gofmt|rustfmt|lint|ruff|style/i.test(name)) return "format";
  return /audit|vuln|security|dependabot|snyk|cve/i.test(name) ? "audit" : "judgement";
}

/**
 * Gathered once per repair, so that the fixers can choose without touching the disk themselves.
 */
interface RepoFacts {
  files: readonly string[];
  hasBin(program: string): boolean;
  /** Of its package.json. */
  scripts: UnknownRecord;
}

export async function repoFacts({ hasBin }: ToolContext, root: string): Promise<RepoFacts> {
  const manifest = readJsonFile(join(root, "package.json"));
  return {
    files: await readdir(root),
    // If the context can't tell, the program is assumed to be there. A wrong guess then shows up
    // as a command that failed.
    hasBin: (program) => hasBin?.(program) ?? true,
    scripts: isRecord(manifest) && isRecord(manifest.scripts) ? manifest.scripts : {},
  };
}

/** Its commands in a repository, or nothing where it doesn't apply. */
type Fixer = (repository: RepoFacts) => string[] | false;

/**
 * `isCutShort` is missing when no command was run at all, which the caller treats like false.
 */
type Repair = (
  context: ToolContext,
  root: string,
  changes: ChangeWatch,
) => Promise<{ note: string; isCutShort?: boolean }>;

/**
 * The order is the preference: the project's own scripts come before the tools of its language.
 * Prettier is last because it asks for no project file and would otherwise win over the rest.
 */
export const runFormatterFix = repairBy("formatter", "no formatter detected to fix formatting checks", [
  ({ scripts, hasBin }) => "format" in scripts && hasBin("npm") && ["npm run format"],
  ({ scripts, hasBin }) => "lint:fix" in scripts && hasBin("npm") && ["npm run lint:fix"],
  ({ files, hasBin }) =>
    files.includes("go.mod") &&
    hasBin("gofmt") && ["gofmt -w .", ...(hasBin("goimports") ? ["goimports -w ."] : [])],
  ({ files, hasBin }) => files.includes("Cargo.toml") && hasBin("cargo") && ["cargo fmt"],
  ({ hasBin }) => hasBin("prettier") && ["prettier --write ."],
]);

/**
 * The lock file shows which package manager the project uses. For yarn, `||` tries the upgrade
 * when the audit command fails, and the step counts as failed only if both do.
 */
export const runAuditFix = repairBy("audit fix", "no package manager detected to fix the audit failure", [
  ({ files, hasBin }) => files.includes("pnpm-lock.yaml") && hasBin("pnpm") && ["pnpm audit --fix"],
  ({ files, hasBin }) =>
    files.includes("yarn.lock") && hasBin("yarn") && ["yarn npm audit --fix || yarn upgrade"],
  ({ files, hasBin }) => files.includes("package-lock.json") && hasBin("npm") && ["npm audit fix"],
  ({ files, hasBin }) => files.includes("go.mod") && hasBin("go") && ["go get -u ./... && go mod tidy"],
]);

/** Runs the first that applies, and tells what came of it. */
function repairBy(name: string, missing: string, fixers: readonly Fixer[]): Repair {
  return async (context, root, changes) => {
    const facts = await repoFacts(context, root);
    // Each fixer gives false or its commands, and the first list in order wins.
    const commands = fixers.map((fixer) => fixer(facts)).find(Boolean);
    if (!commands) return { note: missing };
    let failure = "";
    let isCutShort = false;
    // A failed command doesn't keep the next from running, and a later success doesn't clear the
    // failure. If `gofmt` fails and `goimports` works, the note still ends in "(non-zero exit)".
    for (const command of commands) {
      const { ok, result } = await runToolCommandOk(context, command, root);
      isCutShort ||= result.timedOut;
      if (!ok) failure = isCutShort ? " (timed out)" : " (non-zero exit)";
    }
    // Looked at even after a failure, since a program may change files and still exit with an
    // error. Null means that git gave no answer, which is not the same as no changes.
    const changed = await changes.look();
    const outcome =
      changed === null ? "git could not tell what changed" : changed ? "changes applied" : "no changes";
    return { note: `ran ${name} (\`${commands.join("; ")}\`) — ${outcome}${failure}`, isCutShort };
  };
}
