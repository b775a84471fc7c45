import type { ShellRunRequest } from "../../../common/tools/shellRun.ts";
import { onlyLooks } from "../../safety/commands/commandClassification.ts";

const settings = Object.entries({
  "core.hooksPath": "/dev/null",
  // Where a look has to fetch what a partial clone lacks, git would also tidy up behind it, with further hooks.
  "maintenance.auto": "false",
  // A repository can name a program so that git takes it for another one that is spelled alike.
  "help.autocorrect": "0",
  // These look into repositories inside of which nobody was asked, since they aren't part of this one any more.
  "diff.submodule": "short",
  "status.submoduleSummary": "false",
  "submodule.recurse": "false",
});

/** Variables that keep a repository from running hooks and other programs of its choice at a mere look. */
export function lookSettings(
  { command, isLook = onlyLooks(command) }: Pick<ShellRunRequest, "command" | "isLook">,
  env: NodeJS.ProcessEnv,
): Record<string, string> {
  if (!isLook) return {};
  const known = Number(env.GIT_CONFIG_COUNT) || 0;
  const added = settings.flatMap(([key, value], at) => [
    [`GIT_CONFIG_KEY_${known + at}`, key],
    [`GIT_CONFIG_VALUE_${known + at}`, value],
  ]);
  return {
    // For an address like "x::y", git would start a program by the name of "x".
    GIT_ALLOW_PROTOCOL: env.GIT_ALLOW_PROTOCOL ?? "file:git:http:https:ssh",
    GIT_CONFIG_COUNT: String(known + settings.length),
    ...Object.fromEntries(added),
  };
}
