/** Makes tools of the shell commands that the user has set up for the agent. */
import { errorText, textOf } from "../../../common/records.ts";
import { fenceThirdPartyText } from "../../../common/text/fences.ts";
import type { UserToolDefinition } from "../../../common/tools/services.ts";
import type { ShellRunner } from "../../../common/tools/shellRun.ts";
import type { ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import { callFolder } from "../files/callFolder.ts";
import { renderCommandResult } from "../files/toolResults.ts";
import { commandOptions } from "./commandContext.ts";
import { execCommand } from "./shellRunner.ts";
import { userToolCommandLine } from "./userToolCommand.ts";

/**
 * The platform decides only how the input is quoted; it isn't handed to exec, so a value other
 * than the host's needs an exec that fits it.
 */
export interface UserShellToolOptions {
  exec?: ShellRunner;
  platform?: NodeJS.Platform;
}

/**
 * Keeps the order and also the definitions that are switched off, which carry enabled as false.
 */
export function createUserShellTools(
  definitions: readonly UserToolDefinition[],
  options: UserShellToolOptions = {},
): ToolDefinition[] {
  return definitions.map((definition) => createUserShellTool(definition, options));
}

/**
 * The template is fixed here, while the input is put in anew for each call. Making a tool
 * therefore never fails on a bad template; that shows when a call is summarized or run.
 */
export function createUserShellTool(
  definition: UserToolDefinition,
  { exec = execCommand, platform = process.platform }: UserShellToolOptions = {},
): ToolDefinition {
  const { name, command: template, tier, manifest, enabled } = definition;
  // Shared by summarize and run, so that the line shown for a call is the one that is executed. It
  // throws when the input or the template can't be quoted.
  const commandLine = (input: unknown) => userToolCommandLine(template, textOf(input), platform);
  return {
    name,
    effect: "danger",
    description: descriptionOf(definition),
    parameters: {
      type: "object",
      properties: {
        input: {
          type: "string",
          description: "Argument substituted into the tool's command template ({{input}}).",
        },
      },
      required: [],
    },
    tier,
    stop: "interrupt",
    effects: ["filesystem"],
    enabled: enabled !== false,
    trust: "unverified",
    manifest,
    contractible: false,
    shell: true,
    summarize({ input }) {
      try {
        return commandLine(input);
      } catch (error) {
        // A summary must still appear for a call that will be refused, so the reason stands before
        // the raw template, without the input.
        return `[blocked: ${errorText(error)}] ${template}`;
      }
    },
    async run(args, context) {
      // A refused input rejects here, before exec is called, so nothing has run by then.
      const request = { command: commandLine(args.input), cwd: callFolder(args, context) };
      // The name comes last so that it wins over a field of the same name in the result.
      return { ...(await exec(request, commandOptions(context))), tool: name };
    },
    render: (result) => renderCommandResult(result),
  };
}

/** The program's own words come first, then those of the tool's author, marked as such. */
function descriptionOf({ name, description, command, manifest }: UserToolDefinition): string {
  // Only an empty description is replaced by the command; one of blanks is passed on as it is.
  return fenceThirdPartyText(`${userToolAccessSentence(manifest)} Runs a user-defined shell command.`, {
    author: name,
    fallbackAuthor: "the tool's author",
    text: description || `Runs \`${command}\``,
  });
}

/**
 * With filesystem and network set and the domains a.example and b.example, this gives "Declares
 * access to: filesystem, network(a.example, b.example)." Domains are left out when network is
 * false, and an empty list leaves the bare word.
 */
export function userToolAccessSentence({
  filesystem,
  network,
  domains,
}: UserToolDefinition["manifest"]): string {
  const networkText = domains.length > 0 ? `network(${domains.join(", ")})` : "network";
  const items = [...(filesystem ? ["filesystem"] : []), ...(network ? [networkText] : [])];
  return items.length > 0
    ? `Declares access to: ${items.join(", ")}.`
    : "Declares no filesystem or network access.";
}
