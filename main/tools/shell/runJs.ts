/** Lets the agent try a claim about code before it makes it. */
import { randomBytes } from "node:crypto";
import { mkdir, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { ShellRunner } from "../../../common/tools/shellRun.ts";
import type { ToolArguments, ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import { noWorkingFolderText } from "../../core/files/workingFolder.ts";
import { callFolder } from "../files/callFolder.ts";
import { cancelledResult, failedResult, renderCommandResult } from "../files/toolResults.ts";
import { commandOptions, commandUse } from "./commandContext.ts";
import { shellQuote } from "./shellQuote.ts";
import { execCommand } from "./shellRunner.ts";

const name = "run_js";
const timeLimitSeconds = 30;

export function createRunJsTool({ exec = execCommand }: { exec?: ShellRunner } = {}): ToolDefinition {
  return {
    name,
    effect: "danger",
    description:
      "Run a short JavaScript (ECMAScript module) snippet with node in the working directory and return its combined stdout/stderr and exit code. Use it to CHECK a claim before you make it: import the code under test, feed it the exact input you believe misbehaves, print what actually happened, and report that. Never state that a specific input causes a specific result without running it here first; if the snippet does not reproduce what you expected, say so. Top-level await works, and a relative import resolves from the working directory. It takes only JavaScript and is not a general script runner: a Python snippet is rejected before it runs, and python3 is available through run_command. Asks for approval every time.",
    parameters: {
      type: "object",
      properties: {
        code: {
          type: "string",
          description: "The module source to run. Print results with console.log.",
        },
      },
      required: ["code"],
    },
    tier: "prompt",
    stop: "interrupt",
    surface: "desktop",
    effects: ["filesystem", "network", "processes"],
    cost: "moderate",
    category: "Shell",
    requires: { bins: ["node"], network: true },
    capabilityOperations: ["process.execute"],
    capabilityUse: (args, context) => commandUse(callFolder(args, context)),
    summarize: (args) => summary(codeOf(args).trim()),
    async run(args, context) {
      const code = codeOf(args);
      const { capabilityContract, workspaceDir = "" } = context;
      // Most code needs no folder of the user's. A contract names those in which it may run.
      const ownFolder = capabilityContract ? "" : workspaceDir;
      const cwd = callFolder(args, context) || ownFolder;
      const refuse = (message: string) => failedResult(name, message, { command: name, cwd, aborted: false });
      if (!cwd) return refuse(noWorkingFolderText(""));
      if (!code.trim()) return refuse("run_js needs a non-empty `code` argument.");
      const [, python] = pythonMarkers.find(([marker]) => marker.test(code)) ?? [];
      if (python) {
        return refuse(
          `this code is not JavaScript: found ${python}. run_js runs only JavaScript; python3 is available through run_command.`,
        );
      }
      const cancelled = cancelledResult(name, context);
      if (cancelled) return { ...cancelled, command: name, cwd };

      // In the folder itself, since relative imports resolve from where the file is.
      const file = join(cwd, `.mivo-run-js-${randomBytes(6).toString("hex")}.mjs`);
      try {
        if (cwd === ownFolder) await mkdir(cwd, { recursive: true }).catch(() => {});
        const problem = await writeFile(file, code).catch((error: Error) => error);
        if (problem) return refuse(`could not prepare the snippet in ${cwd}: ${problem.message}`);
        const result = await exec(
          { command: `node ${shellQuote(file)}`, cwd },
          { ...commandOptions(context), timeoutMs: timeLimitSeconds * 1000 },
        );
        return { tool: name, ...result, command: name };
      } finally {
        await rm(file, { force: true }).catch(() => {});
      }
    },
    render: (result) => renderCommandResult({ ...result, command: name }, timeLimitSeconds),
  };
}

const pythonMarkers: readonly [RegExp, string][] = [
  [/^[ \t]*from\s+[\w.]+\s+import\b/m, "a `from … import …` statement"],
  [
    // A JavaScript import may go on behind the line with its "from".
    /^[ \t]*import[ \t]+[A-Za-z_][\w.]*(?:(?:[ \t]*,|[ \t]+as\b)[ \t]*[A-Za-z_][\w.]*)*[ \t]*$(?!\s*from\b)/m,
    "a bare `import <name>` with no module string",
  ],
  [/'''|"""/, "a triple-quoted string"],
  [/^[ \t]*def[ \t]+\w+[ \t]*\([^)\r\n]*\)[ \t]*:[ \t]*$/m, "a `def name():` function definition"],
  [/^[ \t]*except\b[^:\r\n]*:[ \t]*$/m, "an `except:` clause"],
  [/^[ \t]*(?:if|elif|for|while|with|class)\b.*:[ \t]*$/m, "a colon-terminated block header"],
];

function codeOf({ code }: ToolArguments): string {
  return typeof code === "string" ? code : "";
}

function summary(code: string): string {
  const lines = code.split("\n");
  return lines.length > 1 ? `${lines[0]?.trimEnd()} … (${lines.length} lines)` : code || "(no code)";
}
