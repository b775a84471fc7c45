/** Variables that Windows' command interpreter makes up by itself. */
const dynamicVariables = ["CD", "DATE", "TIME", "RANDOM", "ERRORLEVEL", "CMDCMDLINE", "CMDEXTVERSION"];

/** One argument, quoted for the platform's shell. Throws on Windows for what can't be quoted there. */
export function shellQuote(
  value: string,
  {
    platform = process.platform,
    env = process.env,
  }: { platform?: NodeJS.Platform; env?: Record<string, string | undefined> } = {},
): string {
  if (platform !== "win32") return `'${value.replaceAll("'", "'\\''")}'`;
  if (/[\r\n]/.test(value)) throw new Error("multiline Windows shell arguments require a file");
  const known = new Set([...dynamicVariables, ...Object.keys(env).map((name) => name.toUpperCase())]);
  for (const [, reference = ""] of value.matchAll(/%(?=([^%]+)%)/g)) {
    const [name = ""] = reference.split(":");
    if (known.has(name.toUpperCase())) {
      throw new Error(`Windows shell arguments cannot reference the environment variable %${name}%`);
    }
  }
  const quoted = value.replace(/(?<!\\)(\\+)(?="|$)/g, "$1$1").replaceAll('"', '\\"');
  return `"${quoted}"`.replace(/[()!^"<>&|;, *?]/g, "^$&");
}
