import { readdirSync, readlinkSync } from "node:fs";
import path from "node:path";
import { pathInsideRoot } from "../../core/files/paths.ts";
import type { ConfinedLaunch, ConfinementBackend, LaunchRequest } from "./confinementBackend.ts";
import { controlFolderName } from "./localMcpEndpoint.ts";
import { launcherRoot } from "./roots.ts";

const systemRuntimeDirs = ["/usr", "/bin", "/sbin", "/lib", "/lib64", "/etc", "/run"];

const bind = (kind: string, folder: string) => [kind, folder, folder];
const systemBinds = systemRuntimeDirs.flatMap((folder) => bind("--ro-bind-try", folder));
const namespaces = ["--unshare-pid", "--unshare-ipc", "--unshare-uts"];

export const linuxBubblewrap: ConfinementBackend = {
  id: "linux-bubblewrap",
  platform: "linux",
  platformLabel: "Linux",
  helper: "bwrap",
  helperLabel: "bubblewrap",
  probeTimeoutMs: 5000,
  probeArgs: [
    ...namespaces,
    ...systemBinds,
    ...["--tmpfs", "/tmp", "--remount-ro", "/tmp", "--dev", "/dev", "--proc", "/proc"],
    ...["--", "/bin/sh", "-c", ":"],
  ],
  supportsProcessNone: false,
  requiresWritableRoot: false,
  networkScope: "policy",
  reason: ({ readAll }) =>
    readAll
      ? "writes are restricted to declared roots; host files remain readable; descendants inherit the namespace"
      : "declared roots are readable and writable as requested; undeclared host paths are hidden except read-only system runtime paths; descendants inherit the namespace",
  unusable(state) {
    if (state === "timed_out") return "Linux bubblewrap capability probe timed out";
    return state === "failed"
      ? "Linux bubblewrap cannot create a user namespace required for confinement"
      : "Linux bubblewrap capability probe has not completed";
  },
  wrap(confined) {
    const { launch, network } = confined;
    const { host, readOnly, writable } = boundRoots(confined);
    const rootBinds = (isMeant = (_: string) => true) => [
      ...readOnly.filter(isMeant).flatMap((root) => bind("--ro-bind", root)),
      ...writable.filter(isMeant).flatMap((root) => bind("--bind", root)),
    ];
    return [
      ...["--die-with-parent", "--new-session", ...namespaces],
      ...systemBinds,
      ...(host
        ? bind(host, "/")
        : [...hiddenServices(confined), ...["--tmpfs", "/tmp"], ...launcherBinds(launch.command)]),
      ...["--dev", "/dev", "--proc", "/proc"],
      ...rootBinds(),
      // Only now, since the roots below it had to get their places first.
      ...(host || writable.includes("/tmp") ? [] : ["--remount-ro", "/tmp"]),
      ...hiddenControlSocket(confined, rootBinds),
      ...["--chdir", startFolder(confined)],
      ...(network ? [] : ["--unshare-net"]),
      ...loaderVariables(launch.env).flatMap(([name, value]) => ["--setenv", name, value]),
      ...["--", launch.command, ...launch.args],
    ];
  },
  helperEnv(env) {
    const loaders = new Set(loaderVariables(env).map(([name]) => name));
    return env && Object.fromEntries(Object.entries(env).filter(([name]) => !loaders.has(name)));
  },
};

/** How the whole host is bound, if it is, and the roots that need binds of their own. */
function boundRoots({ readOnlyRoots, writableRoots, readAll, realpath }: ConfinedLaunch): {
  host: "--bind" | "--ro-bind-try" | null;
  readOnly: string[];
  writable: string[];
} {
  const isReadable = readAll || readOnlyRoots.includes("/");
  const host = writableRoots.includes("/") ? "--bind" : isReadable ? "--ro-bind-try" : null;
  const isReal = (root: string) => (realpath(root) ?? root) === root;
  const shown = [...systemRuntimeDirs, ...readOnlyRoots, ...writableRoots].filter(isReal);
  // Nothing can be mounted on a link. Where one is shown, it leads to its real folder, which is a root as well.
  const isShownLink = (root: string) =>
    !isReal(root) && (host !== null || shown.some((folder) => pathInsideRoot(folder, root)));
  const needsBind = (root: string) => root !== "/" && !isShownLink(root);
  return { host, readOnly: readOnlyRoots.filter(needsBind), writable: writableRoots.filter(needsBind) };
}

/** What the program is started from, where nothing else shows it. */
function launcherBinds(command: string): string[] {
  if (!path.isAbsolute(command) || command === "/tmp") return [];
  const root = launcherRoot(command);
  const launcher = root === "/tmp" ? command : root;
  const isShown = systemRuntimeDirs.some((shown) => pathInsideRoot(shown, launcher));
  return isShown ? [] : bind("--ro-bind-try", launcher);
}

function startFolder({ launch, readOnlyRoots, writableRoots }: ConfinedLaunch): string {
  const { cwd = "" } = launch;
  const roots = [...writableRoots, ...readOnlyRoots];
  if (path.isAbsolute(cwd) && roots.some((root) => pathInsideRoot(root, cwd))) return cwd;
  return roots[0] ?? "/tmp";
}

/** Behind these sockets are services that would run a command outside the sandbox. */
function hiddenServices({ exists }: ConfinedLaunch): string[] {
  return [
    ...(exists("/run/user") ? ["--tmpfs", "/run/user"] : []),
    ...(exists("/run/docker.sock") ? ["--ro-bind", "/dev/null", "/run/docker.sock"] : []),
  ];
}

/**
 * Hides the socket through which a command could widen its own rights. In the program's own folder it may also be made
 * later, so that the command sees nothing there but what there is now.
 */
function hiddenControlSocket(
  { controlSocket, readAll, readOnlyRoots, writableRoots, exists, realpath }: ConfinedLaunch,
  rootBinds: (isMeant: (root: string) => boolean) => string[],
): string[] {
  const folder = path.dirname(controlSocket);
  const isOwnFolder = path.basename(folder) === controlFolderName;
  const hidden = isOwnFolder ? folder : controlSocket;
  if (!path.isAbsolute(controlSocket) || !exists(hidden)) return [];
  const real = realpath(hidden) ?? hidden;
  const shown = [...systemRuntimeDirs, ...readOnlyRoots, ...writableRoots];
  if (!readAll && !shown.some((root) => pathInsideRoot(root, real))) return [];
  if (!isOwnFolder) return ["--ro-bind", "/dev/null", real];
  const others = readdirSync(real, { withFileTypes: true }).filter(
    ({ name }) => name !== path.basename(controlSocket),
  );
  return [
    ...["--tmpfs", real],
    ...others.flatMap((entry) => {
      const place = path.join(real, entry.name);
      // Bound, a link would open the place that it leads to.
      if (entry.isSymbolicLink()) return ["--symlink", readlinkSync(place), place];
      const isWritable = writableRoots.some((root) => pathInsideRoot(root, place));
      return bind(isWritable ? "--bind-try" : "--ro-bind-try", place);
    }),
    ...rootBinds((root) => root !== real && pathInsideRoot(real, root)),
    // What is written here would be lost, and is better refused.
    ...["--remount-ro", real],
  ];
}

/** Variables that make the dynamic loader run code, which in the helper would run before anything is confined. */
function loaderVariables(env: LaunchRequest["env"] = {}): [name: string, value: string][] {
  return Object.entries(env).filter(
    (entry): entry is [string, string] => entry[0].startsWith("LD_") && entry[1] !== undefined,
  );
}
