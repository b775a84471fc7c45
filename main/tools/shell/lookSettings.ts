import { onlyLooks } from "../../safety/commands/commandClassification.ts";

/**
 * Variables that keep a repository's hooks from running at a mere look. Where a look has to fetch what a partial clone
 * lacks, git would also tidy up behind it, with further hooks.
 */
export function lookSettings(command: string, env: NodeJS.ProcessEnv): Record<string, string> {
  if (!onlyLooks(command)) return {};
  const known = Number(env.GIT_CONFIG_COUNT) || 0;
  return {
    GIT_CONFIG_COUNT: String(known + 2),
    [`GIT_CONFIG_KEY_${known}`]: "core.hooksPath",
    [`GIT_CONFIG_VALUE_${known}`]: "/dev/null",
    [`GIT_CONFIG_KEY_${known + 1}`]: "maintenance.auto",
    [`GIT_CONFIG_VALUE_${known + 1}`]: "false",
  };
}
