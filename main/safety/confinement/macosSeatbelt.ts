/*
 * Turns a confined launch into a call of sandbox-exec, with the whole policy as one profile text
 * after "-p" and the command behind it. seatbeltProfile allows everything, then narrows it step by
 * step: reading, writing, forking, network and last the sockets. The order of these statements is
 * part of the policy, and moving one can undo another. Paths enter the profile through
 * profileString, and launcher folders and sockets pass through resolveRoots first.
 */
import path from "node:path";
import type { ConfinedLaunch, ConfinementBackend } from "./confinementBackend.ts";
import { launcherRoot, resolveRoots } from "./roots.ts";

/**
 * On macOS, /bin/sh looks here to see which shell it is to run as, so the probe and confined
 * scripts need to read it.
 */
const runtimeReadRoots = ["/private/var/select"];
const writableDevices = [
  "/dev/null",
  "/dev/zero",
  "/dev/random",
  "/dev/urandom",
  "/dev/stdout",
  "/dev/stderr",
  "/dev/tty",
  "/dev/dtracehelper",
];
const controlledDevices = ["/dev/tty", "/dev/dtracehelper"];

/** A text as the profile language quotes it. Names of folders are chosen by others. */
export function profileString(text: string): string {
  // Backslashes and quotes have to be escaped first, or the backslash of a newly written \n would
  // be doubled. Without this step, a folder named a"b would end the text early, and its rest would
  // be read as part of the profile.
  const escaped = text
    .replace(/[\\"]/g, "\\$&")
    .replaceAll("\n", "\\n")
    .replaceAll("\r", "\\r")
    .replaceAll("\t", "\\t");
  return `"${escaped}"`;
}

const subpath = (folder: string) => `(subpath ${profileString(folder)})`;
const literals = (devices: readonly string[]) =>
  devices.map((device) => `(literal ${profileString(device)})`).join(" ");
const allowReading = (folder: string) => `(allow file-read* ${subpath(folder)})`;
const allowMapping = (folder: string) => `(allow file-read* file-map-executable ${subpath(folder)})`;
/**
 * The import has to follow the denial: it allows again the system files that programs need to run.
 */
const hideHost = ["(deny file-read*)", '(import "system.sb")'];

export const macosSeatbelt: ConfinementBackend = {
  id: "macos-seatbelt",
  platform: "darwin",
  platformLabel: "macOS",
  helper: "sandbox-exec",
  helperLabel: "Seatbelt",
  probeTimeoutMs: 5000,
  probeArgs: [
    "-p",
    [
      ...["(version 1)", "(allow default)", ...hideHost, allowMapping("/bin")],
      ...runtimeReadRoots.map(allowReading),
      "(deny file-write*)",
    ].join(""),
    ...["/bin/sh", "-c", "cd / && :"],
  ],
  supportsProcessNone: true,
  requiresWritableRoot: false,
  networkScope: "policy",
  reason: ({ readAll, process }) =>
    [
      readAll
        ? "writes are restricted to declared roots; host files remain readable"
        : "reads are restricted to declared roots plus Apple's measured system and launcher runtime baseline; undeclared host data is hidden",
      process === "none" ? "descendant creation is denied" : "descendants inherit the same boundary",
    ].join("; "),
  unusable(state) {
    if (state === "timed_out") return "macOS Seatbelt capability probe timed out";
    return state === "failed"
      ? "macOS sandbox-exec cannot apply a Seatbelt profile on this host"
      : "macOS Seatbelt capability probe has not completed";
  },
  wrap: (confined) => [
    "-p",
    seatbeltProfile(confined),
    ...[confined.launch.command, ...confined.launch.args],
  ],
};

/** Later statements win over earlier ones. */
export function seatbeltProfile(confined: ConfinedLaunch): string {
  const { writableRoots, readAll, network, process, networkBroker, realpath } = confined;
  // Sockets are named both as written and as they really are: /tmp/s also gives /private/tmp/s
  // where /tmp is a link. Their denials come last so that neither the default nor a broker's
  // permission overrides them.
  const sockets = resolveRoots([confined.controlSocket, ...confined.services], "darwin", realpath);
  return [
    "(version 1)",
    "(allow default)",
    ...(readAll ? [] : readStatements(confined)),
    "(deny file-write*)",
    ...writableRoots.map((root) => `(allow file-write* ${subpath(root)})`),
    `(allow file-write-data ${literals(writableDevices)})`,
    `(allow file-ioctl ${literals(controlledDevices)})`,
    ...(process === "none" ? ["(deny process-fork)"] : []),
    ...networkStatements({ network, networkBroker }),
    ...sockets.map((socket) => `(deny network-outbound ${subpath(socket)})`),
  ].join("\n");
}

function readStatements({ launch, readOnlyRoots, writableRoots, realpath }: ConfinedLaunch): string[] {
  const launcherRoots = launcherReadRoots(launch.command, realpath);
  const runtime = resolveRoots([...runtimeReadRoots, ...launcherRoots], "darwin", realpath);
  const readable = [...new Set([...readOnlyRoots, ...writableRoots, ...runtime])];
  const ancestors = new Set(readable.flatMap(ancestorsOf));
  // Mapping code into memory is an operation of its own. Declared roots and the launcher's folder
  // get it, while runtimeReadRoots may only be read.
  return [
    ...hideHost,
    ...[...ancestors].map((folder) => `(allow file-read-metadata ${subpath(folder)})`),
    ...readable.map(allowReading),
    ...[...new Set([...launcherRoots, ...readOnlyRoots, ...writableRoots])].map(allowMapping),
  ];
}

function networkStatements({
  network,
  networkBroker,
}: Pick<ConfinedLaunch, "network" | "networkBroker">): string[] {
  // A required broker decides alone, whatever network says: everything is denied, then TCP over
  // IPv4 to one local address is allowed again. Otherwise an empty list leaves the network to
  // "(allow default)".
  if (networkBroker === "required") {
    const broker = profileString("localhost:__MIVO_MCP_PROXY_PORT__");
    return [
      "(deny network*)",
      `(allow network-outbound (require-all (remote tcp ${broker}) (socket-domain AF_INET)))`,
    ];
  }
  return network ? [] : ["(deny network*)"];
}

/** What a program needs to read to start: its application bundle, else the folder it lies in. */
export function launcherReadRoots(command: string, realpath: (path: string) => string | null): string[] {
  if (!path.posix.isAbsolute(command)) return [];
  // The first match finds the outermost bundle, and the 4 keeps ".app" without its slash:
  // /Applications/A.app/Contents/B.app/Contents/MacOS/B gives /Applications/A.app.
  const bundle = command.indexOf(".app/");
  const root = bundle < 0 ? launcherRoot(command) : command.slice(0, bundle + 4);
  return resolveRoots([root], "darwin", realpath);
}

/** Nearest first, without the root of all. */
function ancestorsOf(folder: string): string[] {
  // For /Users/a/p this gives /Users/a, then /Users. The second comparison ends the recursion for
  // a relative path, where the parent of "." is "." again.
  const parent = path.posix.dirname(folder);
  return parent === "/" || parent === folder ? [] : [parent, ...ancestorsOf(parent)];
}
