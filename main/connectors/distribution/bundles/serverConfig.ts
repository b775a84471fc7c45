/** What a bundle's manifest says of starting its server, with everything filled in that can be. */
import { join, sep } from "node:path";

interface ServerConfig {
  command: string;
  args?: string[];
  env?: Record<string, string>;
}

export interface LaunchManifest {
  server: {
    mcp_config?: ServerConfig & { platform_overrides?: Record<string, Partial<ServerConfig>> };
  };
  user_config?: Record<string, { default?: string | number | boolean | string[] }>;
}

export interface BundlePlaces {
  folder: string;
  home: string;
  platform: NodeJS.Platform;
}

/** Null when the manifest holds no way to start it. What can't be filled in stays as it is. */
export function resolveServerConfig(
  { server, user_config: userConfig = {} }: LaunchManifest,
  { folder, home, platform }: BundlePlaces,
): Required<ServerConfig> | null {
  const config = server.mcp_config;
  const overrides = config?.platform_overrides ?? {};
  const own = Object.hasOwn(overrides, platform) ? overrides[platform] : undefined;
  const command = own?.command || config?.command;
  if (!command) return null;

  const known = new Map<string, string | string[]>([
    ["__dirname", folder],
    ["pathSeparator", sep],
    ["/", sep],
    ["HOME", home],
    ["DESKTOP", join(home, "Desktop")],
    ["DOCUMENTS", join(home, "Documents")],
    ["DOWNLOADS", join(home, "Downloads")],
  ]);
  for (const [key, { default: value }] of Object.entries(userConfig)) {
    if (value !== undefined) known.set(`user_config.${key}`, Array.isArray(value) ? value : String(value));
  }
  const fill = (text: string) =>
    text.replace(placeholders, (placeholder, name: string) => {
      const value = known.get(name);
      return typeof value === "string" ? value : placeholder;
    });
  /** An argument that is one list of values becomes as many arguments. */
  const fillArgument = (text: string) => {
    const list = known.get(text.slice(2, -1));
    return Array.isArray(list) && text === `\${${text.slice(2, -1)}}` ? list : fill(text);
  };
  return {
    command: fill(command),
    args: (own?.args ?? config?.args ?? []).flatMap(fillArgument),
    env: Object.fromEntries(
      Object.entries(own?.env ?? config?.env ?? {}).map(([name, value]) => [name, fill(value)]),
    ),
  };
}

export function hasPlaceholder(text: string): boolean {
  return text.search(placeholders) >= 0;
}

/** Takes no longer for a hostile text: no match looks past the next "$". */
const placeholders = /\$\{([^${}]*)\}/g;
