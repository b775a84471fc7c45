/**
 * Types the browser search for TypeScript callers; null means none was found.
 */
export function findBrowser(
  env: NodeJS.ProcessEnv,
  options?: { platform?: NodeJS.Platform; exists?: (path: string) => boolean },
): string | null;
