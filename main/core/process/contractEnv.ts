/** The environment of contracted work: what programs need to run, and only the secrets that the contract names. */
import type { EffectiveCapabilityContract } from "../../../common/tools/capability.ts";

/**
 * Names stand in capitals because contractEnv compares them that way, which also lets the "Path"
 * of Windows through.
 */
const harmless = new Set(
  `PATH HOME USER LOGNAME SHELL PWD TMPDIR TMP TEMP LANG LANGUAGE TERM COLORTERM TZ NO_COLOR FORCE_COLOR CI SYSTEMROOT
   WINDIR COMSPEC PATHEXT USERPROFILE APPDATA LOCALAPPDATA PROGRAMDATA PROGRAMFILES PROGRAMFILES(X86)
   COMMONPROGRAMFILES`.split(/\s+/),
);

/**
 * Each pattern is anchored at both ends and expects a name in capitals. "NPM_TOKEN" fits the
 * package registry, "MY_NPM_TOKEN" doesn't.
 */
const scopes: Record<string, RegExp> = {
  github: /^(?:GH_TOKEN|GITHUB_TOKEN|GH_HOST)$/,
  "package-registry":
    /^(?:NODE_AUTH_TOKEN|(?:NPM|PNPM|YARN|CARGO|PIP|POETRY|UV|BUN)_(?:.*(?:TOKEN|AUTH)|REGISTRY))$/,
  "frontier:codex": /^(?:OPENAI_API_KEY|OPENAI_BASE_URL|CODEX_HOME|CHATGPT_ACCOUNT_ID)$/,
  "frontier:claude": /^(?:ANTHROPIC_API_KEY|ANTHROPIC_AUTH_TOKEN|ANTHROPIC_BASE_URL|CLAUDE_CONFIG_DIR)$/,
  ssh: /^SSH_AUTH_SOCK$/,
};

/**
 * A credential is either "env:" with one exact variable name, in any capitalisation, or a key of
 * the scopes above. An unknown scope allows nothing.
 */
export function credentialEnvAllowed(credentials: readonly string[], variable: string): boolean {
  const name = variable.toUpperCase();
  return credentials.some((scope) => {
    if (scope.startsWith("env:")) return scope.slice(4).toUpperCase() === name;
    // The own-key check keeps a scope such as "constructor" from finding what objects inherit.
    return Object.hasOwn(scopes, scope) && scopes[scope]?.test(name) === true;
  });
}

export function contractEnv(
  { credentials }: Pick<EffectiveCapabilityContract, "credentials">,
  env: Record<string, string | undefined>,
): Record<string, string | undefined> {
  // Filters by the name in capitals but keeps the original spelling in the result.
  return Object.fromEntries(
    Object.entries(env).filter(([variable]) => {
      const name = variable.toUpperCase();
      return harmless.has(name) || name.startsWith("LC_") || credentialEnvAllowed(credentials, name);
    }),
  );
}
