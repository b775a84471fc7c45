/** The agent's shell. */
import { existsSync } from "node:fs";
import { tmpdir } from "node:os";
import { resolve } from "node:path";
import type { ShellInvocation, ShellRunner } from "../../../common/tools/shellRun.ts";
import type { AssessmentContext, ClassifyResult } from "../../../common/tools/toolAssessment.ts";
import type { ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import { noWorkingFolderText } from "../../core/files/workingFolder.ts";
import { commandPathVerdict } from "../../safety/commands/argumentPaths.ts";
import { gateCommand, gatedRepositories } from "../../safety/commands/commandGate.ts";
import { commandText, unbalancedQuotes } from "../../safety/commands/commandText.ts";
import {
  commandSandboxPolicy,
  sandboxExcluded,
  sandboxViolation,
  sandboxViolationText,
} from "../../safety/confinement/commandSandbox.ts";
import { confineLaunch } from "../../safety/confinement/confineLaunch.ts";
import { probeConfinementNow } from "../../safety/confinement/confinementProbes.ts";
import { provisionFromEnforcement } from "../../safety/contracts/provisions.ts";
import { pathCheckOptions } from "../../safety/paths/sensitivePaths.ts";
import { callFolder } from "../files/callFolder.ts";
import { failedResult, renderCommandResult } from "../files/toolResults.ts";
import { commandOptions, commandUse, contractDestination } from "./commandContext.ts";
import { execCommand } from "./shellRunner.ts";

const name = "run_command";

/** Nobody sees the editor in which git would wait for the user: it takes the message that it has. */
const env = { GIT_EDITOR: "true" };

export interface RunCommandOptions {
  exec?: ShellRunner;
  confinement?: typeof confineLaunch;
  probes?: typeof probeConfinementNow;
}

/** What a command that should have been confined really got. */
export type SandboxState =
  { confined: true; backend: string; violation?: string } | { confined: false; reason: string };

export function createRunCommandTool({
  exec = execCommand,
  confinement = confineLaunch,
  probes = probeConfinementNow,
}: RunCommandOptions = {}): ToolDefinition {
  return {
    name,
    effect: "danger",
    description:
      "Run a shell command on the user's machine and return its combined stdout/stderr and exit code. Use non-interactive flags; there is no TTY. Prefer read-only inspection first, then act.",
    parameters: {
      type: "object",
      properties: {
        command: {
          type: "string",
          description: "The shell command to run with the platform command interpreter.",
        },
        cwd: { type: "string", description: "Absolute working directory." },
      },
      required: ["command"],
    },
    tier: "safe",
    stop: "interrupt",
    surface: "desktop",
    effects: ["filesystem", "network", "processes"],
    cost: "moderate",
    category: "Shell",
    shell: true,
    capabilityOperations: ["process.execute"],
    capabilityUse: (args, context) => commandUse(callFolder(args, context), args.cwd),
    repositories: ({ command }, { cwd }) => gatedRepositories(command, cwd),
    classify: ({ command }, context) => judgeCommand(command, context),
    summarize: ({ command }) => commandText(command) || "(no command)",
    async run(args, context) {
      const command = commandText(args.command);
      const refuse = (message: string) => failedResult(name, message, { command, cwd: "", aborted: false });
      if (!command.trim()) return refuse("run_command needs a non-empty `command` argument.");
      if (unbalancedQuotes(command)) {
        return refuse(
          "this command's quoting never closes, so no shell can run it. Nothing was executed. Rewrite it with balanced quotes.",
        );
      }
      const cwd = contractDestination(context) || callFolder(args, context);
      if (!cwd) return refuse(noWorkingFolderText(args.cwd));

      const { commandSandboxEnabled, commandSandboxExcludedCommands = [], stdin } = context;
      const options = { ...commandOptions(context), stdin };
      if (!commandSandboxEnabled || sandboxExcluded(command, commandSandboxExcludedCommands)) {
        return { tool: name, ...(await exec({ command, cwd, env }, options)) };
      }
      const platform = context.platform as NodeJS.Platform | undefined;
      await probes({ platform });
      const { capabilityContract, place, defaultCwd = "", named = [] } = context;
      const folders = capabilityContract?.destinations ?? [place?.root ?? defaultCwd, ...named];
      const { wrapInvocation, stateAfter } = createSandbox({
        cwd,
        folders: folders.filter(existsSync),
        platform,
        confinement,
      });
      const result = await exec({ command, cwd, env }, { ...options, wrapInvocation });
      const sandbox = stateAfter(result.output);
      const notice = [sandbox && sandboxNotice(sandbox), result.notice].filter(Boolean).join(" ");
      return { tool: name, ...result, ...(sandbox && { sandbox }), ...(notice && { notice }) };
    },
    render: (result) => renderCommandResult(result),
  };
}

function sandboxNotice(state: SandboxState): string {
  if (state.confined) return state.violation ?? "";
  const reason = state.reason.replace(/\.$/, "");
  return `The sandbox is switched on but can't be used here, so this command ran without it${reason && `: ${reason}`}.`;
}

/** The gate's word on what the command does, and whether it prints something that the model shouldn't see. */
function judgeCommand(command: unknown, context: AssessmentContext): ClassifyResult {
  const { decision, danger, uncuratable, reason } = gateCommand(command, context);
  if (danger) return { tier: "danger", danger, reason };
  const place = commandPathVerdict(command, pathCheckOptions(context));
  if (place && (place.tier === "danger" || !uncuratable)) {
    return {
      tier: place.tier,
      danger: place.tier === "danger",
      reason: `${place.reason} Its contents would go to the model.`,
    };
  }
  return { tier: decision === "auto" ? "safe" : "prompt", danger, reason };
}

function createSandbox({
  cwd,
  folders,
  platform,
  confinement,
}: {
  cwd: string;
  /** Where the command may write. */
  folders: readonly string[];
  platform?: NodeJS.Platform;
  confinement: typeof confineLaunch;
}) {
  let state: SandboxState | undefined;
  const temporary = [resolve(tmpdir()), "/tmp"].find(existsSync) ?? "";

  /** Where the sandbox isn't to be had, the command runs without it and the result tells so. */
  function wrapInvocation(invocation: ShellInvocation): ShellInvocation {
    const { file, args, env } = invocation;
    const { launch, enforcement } = confinement({
      launch: { command: file, args, cwd, env },
      policy: commandSandboxPolicy({ folders, tmpdir: temporary }),
      platform,
    });
    const { filesystem, backend, reason } = provisionFromEnforcement(enforcement);
    const isConfined = filesystem === "write-roots";
    state = isConfined ? { confined: true, backend } : { confined: false, reason };
    return isConfined ? { file: launch.command, args: launch.args, env: launch.env } : invocation;
  }

  /** Undefined when nothing was started. */
  function stateAfter(output: string): SandboxState | undefined {
    const refusal = state?.confined ? sandboxViolation(output, platform) : null;
    return state?.confined && refusal ? { ...state, violation: sandboxViolationText(refusal) } : state;
  }

  return { wrapInvocation, stateAfter };
}
