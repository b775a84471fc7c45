/*
 * Upgrades the dependencies of a git repository by running the package managers that its top
 * folder calls for. A table pairs manifest patterns with functions that turn the files present,
 * the programs available and the `major` flag into one shell command, or null. The run finds the
 * repository's root, lists it once, and goes through the matching kinds one after another, so a
 * failure in one doesn't keep the next from being tried. The outcomes are then gathered into a
 * single report and exit code.
 */
import { readdir } from "node:fs/promises";
import { indentText } from "../../../common/text/text.ts";
import type { ToolArguments, ToolContext, ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import { cancelledResult, failedResult } from "../files/toolResults.ts";
import { gitRoot } from "../git/gitHelpers.ts";
import { repositoryArgument } from "../git/gitParameters.ts";
import { clipToolText, runToolCommandOk } from "../shell/toolCommand.ts";

const name = "upgrade_packages";

/** Upgrades a repository's dependencies, each kind with its own package manager. */
export function createUpgradePackagesTool(): ToolDefinition {
  return {
    name,
    effect: "danger",
    description:
      "Detect the dependency manifests in a repository (Node, Go, Python, Rust) and upgrade packages to the latest compatible versions. By default it stays within each manifest's declared ranges (no major version bumps); set `major` to allow them. Mutates lockfiles.",
    parameters: {
      type: "object",
      properties: {
        cwd: repositoryArgument,
        major: {
          type: "boolean",
          description: "Allow major-version upgrades (default false — compatible upgrades only).",
        },
      },
      required: [],
    },
    tier: "prompt",
    stop: "interrupt",
    requires: { bins: ["git"], credentials: ["package-registry"], network: true },
    contractible: false,
    surface: "desktop",
    effects: ["packages", "worktree"],
    cost: "moderate",
    category: "Packages",
    summarize: ({ major }) => `upgrade packages (${major === true ? "incl. major" : "compatible only"})`,
    run: upgradePackages,
    render: ({ output }) => output,
  };
}

interface Repository {
  /**
   * Bare names from the root folder, without paths, which is what the manifest patterns and
   * lockfile checks compare.
   */
  files: readonly string[];
  hasBin(program: string): boolean;
  major: boolean;
}

interface Ecosystem {
  name: string;
  /** What is named as missing. */
  manager: string;
  /**
   * Has no `g` flag in the table, so testing many names with the same pattern keeps no state
   * between them.
   */
  manifest: RegExp;
  /** The command, or null without its program. */
  plan(repository: Repository): string | null;
}

const ecosystems: readonly Ecosystem[] = [
  {
    name: "node",
    manager: "the package manager",
    manifest: /^package\.json$/,
    plan({ files, hasBin, major }) {
      const latest = major ? " --latest" : "";
      // The lockfile picks the manager, and pnpm's is looked for first. If its program is missing
      // the answer is null rather than npm, which wouldn't bring that lockfile up to date.
      if (files.includes("pnpm-lock.yaml")) return hasBin("pnpm") ? `pnpm update${latest}` : null;
      if (files.includes("yarn.lock")) return hasBin("yarn") ? `yarn upgrade${latest}` : null;
      if (!hasBin("npm")) return null;
      // `npm update` stays within the declared ranges, so for major versions the ranges in
      // package.json are rewritten first and then installed.
      return `${major ? "npx --yes npm-check-updates -u" : "npm update"} && npm install`;
    },
  },
  {
    name: "go",
    manager: "go",
    manifest: /^go\.mod$/,
    // Without `major` this asks for `-u=patch`, which takes patch releases alone. `go mod tidy`
    // then brings go.mod and go.sum in line with what is imported.
    plan: ({ hasBin, major }) =>
      hasBin("go") ? `go get -u${major ? "" : "=patch"} ./... && go mod tidy` : null,
  },
  {
    name: "python",
    manager: "uv or poetry",
    manifest: /^pyproject\.toml$|^requirements.*\.txt$/i,
    plan({ files, hasBin, major }) {
      // uv gets the same command with or without `major`. If uv's lockfile is there but its
      // program isn't, poetry still gets a chance, provided that its own lockfile exists.
      if (files.includes("uv.lock") && hasBin("uv")) return "uv lock --upgrade";
      if (!files.includes("poetry.lock") || !hasBin("poetry")) return null;
      return major ? "poetry up --latest" : "poetry update";
    },
  },
  {
    name: "rust",
    manager: "cargo",
    manifest: /^Cargo\.toml$/,
    plan({ hasBin, major }) {
      if (!hasBin("cargo")) return null;
      // `cargo upgrade` comes from a separate program. Without it a major upgrade falls back to
      // `cargo update`, which leaves the requirements in Cargo.toml alone.
      return major && hasBin("cargo-upgrade")
        ? "cargo upgrade --incompatible && cargo update"
        : "cargo update";
    },
  },
];

/** Those whose manifest lies in the repository's top folder. */
export function detectEcosystems(files: readonly string[]): Ecosystem[] {
  // The result follows the order of the table, not of the files, so reports list the kinds in a
  // steady order. Several matching files, such as two requirements lists, still give one entry.
  return ecosystems.filter(({ manifest }) => files.some((file) => manifest.test(file)));
}

/**
 * `skipped` tells the two forms apart: a skipped kind has a reason and no command, one that ran
 * has a command, its success and its output.
 */
type Upgrade =
  | { ecosystem: string; skipped: true; reason: string }
  | { ecosystem: string; skipped?: false; command: string; ok: boolean; output: string };

async function upgradePackages(args: ToolArguments, context: ToolContext) {
  const stopped = cancelledResult(name, context);
  if (stopped) return stopped;
  const { root, reason } = await gitRoot(context, args);
  // A cancellation during the search can also leave no root, so it is checked again before the
  // reason is reported as a failure.
  if (!root) return cancelledResult(name, context) ?? failedResult(name, reason);
  const major = args.major === true;
  const files = await readdir(root);
  // Where the context can't tell which programs exist, they are assumed to be there, and a missing
  // one shows up as a failed command instead of a skip.
  const repository = { files, major, hasBin: (program: string) => context.hasBin?.(program) ?? true };
  const results: Upgrade[] = [];
  // `plan` is taken off its entry and called alone, so a plan must not use `this`.
  for (const { name: ecosystem, manager, plan } of detectEcosystems(files)) {
    const command = plan(repository);
    if (!command) {
      results.push({ ecosystem, skipped: true, reason: `${manager} not installed` });
      continue;
    }
    // Awaited inside the loop on purpose to keep: the commands change files in the same folder and
    // so don't run at once.
    const { ok, out } = await runToolCommandOk(context, command, root);
    // Clipped before it is stored, so both the report and `results` hold the short form.
    results.push({ ecosystem, command, ok, output: clipToolText(out, 2500) });
  }
  // Skipped kinds don't count as failures: one skip and one success give 0, and so does an empty
  // list. One failed command is enough for 1.
  const exitCode = results.every((result) => result.skipped || result.ok) ? 0 : 1;
  return { tool: name, exitCode, major, results, output: upgradeReport(results, major) };
}

function upgradeReport(results: readonly Upgrade[], major: boolean): string {
  if (results.length === 0) {
    return "No dependency manifests found (package.json, go.mod, pyproject.toml, requirements*.txt, Cargo.toml).";
  }
  const lines = results.map((result) => {
    if (result.skipped) return `• ${result.ecosystem}: skipped — ${result.reason}`;
    if (result.ok) return `• ${result.ecosystem}: upgraded via \`${result.command}\``;
    // Output is shown for failures alone, indented under their line; that of successful commands
    // stays in `results`.
    return `• ${result.ecosystem}: FAILED via \`${result.command}\`\n${indentText(result.output)}`;
  });
  const scope = major ? "including major versions" : "compatible versions only";
  return [`Package upgrade (${scope}):`, ...lines].join("\n");
}
