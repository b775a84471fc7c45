/*
 * Runs the start_local tool: it finds the repository's root, detects its servers, starts them one
 * after another and reports on each. A server's handle passes from startDevServer to leaveRunning,
 * which remembers it so that a later call can find the process again. The result carries the
 * remaining details twice, as data and as readable text.
 */
import { textOf } from "../../../common/records.ts";
import { cleanText, indentText } from "../../../common/text/text.ts";
import type { ToolArguments, ToolContext, ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import { cancelledResult, failedResult } from "../files/toolResults.ts";
import { gitRoot } from "../git/gitHelpers.ts";
import { repositoryArgument } from "../git/gitParameters.ts";
import { clipToolText } from "../shell/toolCommand.ts";
import { detectDevServers } from "./devServers.ts";
import { leaveRunning, type StartedServer, startDevServer } from "./startDevServer.ts";

const name = "start_local";

/** Starts a repository's development servers and leaves them running. */
export function createStartLocalTool(): ToolDefinition {
  return {
    name,
    effect: "danger",
    description:
      "Detect and start the local development server(s) for the components in a repository on the current branch, waiting until they answer, and return their URLs. Leaves the servers running.",
    parameters: {
      type: "object",
      properties: {
        cwd: repositoryArgument,
        component: {
          type: "string",
          description: "Only start components whose name/path matches this (e.g. 'renderer', 'backend').",
        },
      },
      required: [],
    },
    tier: "prompt",
    stop: "interrupt",
    requires: { bins: ["git"], capabilities: ["spawn"] },
    contractible: false,
    surface: "desktop",
    effects: ["processes"],
    cost: "heavy",
    category: "Local dev",
    // The component is shown only when one was given, as in "start local (web)".
    summarize: ({ component }) => `start local${component ? ` (${textOf(component)})` : ""}`,
    run: startLocal,
    render: ({ output }) => output,
  };
}

async function startLocal(args: ToolArguments, context: ToolContext) {
  const stopped = cancelledResult(name, context);
  if (stopped) return stopped;
  const { root, reason } = await gitRoot(context, args);
  // Cancelling can also be what made the search for the root fail, so that is asked first;
  // otherwise the reason from gitRoot is reported.
  if (!root) return cancelledResult(name, context) ?? failedResult(name, reason);
  const found = await detectDevServers(root, textOf(args.component));
  if (found.length === 0) {
    const output = `No dev server detected in ${root}. Looked for package.json dev/start scripts and a Makefile run target.`;
    return failedResult(name, "", { output });
  }
  const started: StartedServer[] = [];
  // Each server is waited for before the next one starts. After an abort no further server is
  // started, and the report covers those that were tried so far.
  for (const server of found) {
    if (context.signal?.aborted) break;
    const result = await startDevServer(context, server);
    // This comes before any look at `ready`: a server that is still running but hasn't answered
    // yet is remembered too, so the next call waits for it again instead of starting a second one.
    leaveRunning(context, result);
    started.push(result);
  }
  // One ready server is enough for exit code 0, so a partial failure shows only in the servers and
  // the text. The handle, a live object, and the log are left out of the data.
  return {
    tool: name,
    exitCode: started.some(({ ready }) => ready) ? 0 : 1,
    servers: started.map(({ handle: _handle, log: _log, ...server }) => server),
    output: devServerReport(root, started),
  };
}

/**
 * With one of two servers ready, the first line reads "Started 1/2". A server without a port has
 * no URL and is shown as "running"; a failed one brings its clipped log along, if it printed
 * anything.
 */
function devServerReport(root: string, servers: readonly StartedServer[]): string {
  const ready = servers.filter((server) => server.ready).length;
  const lines = servers.map((server) => {
    if (server.ready) return `• ${server.name}: ${server.url || "running"} — \`${server.command}\``;
    const failure = `• ${server.name}: FAILED — ${cleanText(server.error, "did not start")}`;
    return server.log ? `${failure}\n${indentText(clipToolText(server.log, 800))}` : failure;
  });
  return [`Started ${ready}/${servers.length} server(s) in ${root}:`, ...lines].join("\n");
}
