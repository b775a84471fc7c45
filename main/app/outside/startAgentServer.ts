import { mkdirSync } from "node:fs";
import { dirname } from "node:path";
import { errorText } from "../../../common/records.ts";
import { isSocketPath, localMcpEndpoint } from "../../safety/confinement/localMcpEndpoint.ts";
import type { Program } from "../process/programFrame.ts";
import { createLocalMcpServer } from "./localMcpServer.ts";
import { createMcpOperations, type McpOperationsOptions } from "./mcpOperations.ts";

/** Lets other programs on this computer ask this one about itself, as long as the settings allow it. */
export function startAgentServer(program: Program, options: McpOperationsOptions): void {
  const { env, home, writeLog, atQuit } = program;
  const { store, changes } = options.settings;
  const endpoint = localMcpEndpoint(env, home);
  const ops = createMcpOperations(program, options);
  const localMcpServer = createLocalMcpServer({ ops, endpoint, onLog: writeLog });

  // Confined commands don't see what comes into this folder after their start, if there is the folder.
  if (isSocketPath(endpoint)) {
    program.attempt("folder of the agent server", () =>
      mkdirSync(dirname(endpoint), { recursive: true, mode: 0o700 }),
    );
  }
  function syncLocalMcpServer(): void {
    if (!store.load().mcpServer) return void localMcpServer.stop();
    localMcpServer.start().catch((error) => writeLog(`[mivo-mcp] not started: ${errorText(error)}`));
  }
  changes.on("agent server", syncLocalMcpServer);
  atQuit("agent server", () => void localMcpServer.stop());
  syncLocalMcpServer();
}
