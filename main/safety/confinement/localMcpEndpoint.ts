/** Where the program serves its functions to other programs of the same user. */
import { userInfo } from "node:os";
import path from "node:path";

/** In the home folder; holds little else. */
export const controlFolderName = ".morvane";
const pipePrefix = "\\\\.\\pipe\\";

export function localMcpEndpoint(
  env: NodeJS.ProcessEnv,
  home: string,
  platform: NodeJS.Platform = process.platform,
): string {
  const chosen = env.MIVO_MCP_SOCKET?.trim();
  if (chosen) return chosen;
  if (platform !== "win32") return path.join(home, controlFolderName, "mivo-mcp.sock");
  return `${pipePrefix}morvane-mivo-mcp-${userName()}`;
}

export function isSocketPath(endpoint: string): boolean {
  return !endpoint.startsWith(pipePrefix);
}

function userName(): string {
  try {
    return userInfo().username.replace(/[^A-Za-z0-9_-]/g, "") || "user";
  } catch {
    return "user";
  }
}
