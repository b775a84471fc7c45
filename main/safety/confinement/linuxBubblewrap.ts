import path from "node:path";
import { pathInsideRoot } from "../paths.ts";
import type { ConfinedLaunch, ConfinementBackend, LaunchRequest } from "./confinementBackend.ts";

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
    const { launch, readOnlyRoots, writableRoots, readAll, network } = confined;
    return [
      ...["--die-with-parent", "--new-session", ...namespaces],
      ...systemBinds,
      ...(readAll ? bind("--ro-bind-try", "/") : [...["--tmpfs", "/tmp"], ...launcherBinds(launch.command)]),
      ...["--dev", "/dev", "--proc", "/proc"],
      ...readOnlyRoots.flatMap((root) => bind("--ro-bind", root)),
      ...writableRoots.flatMap((root) => bind("--bind", root)),
      // Only now, since the roots below it had to get their places first.
      ...(readAll || writableRoots.includes("/tmp") ? [] : ["--remount-ro", "/tmp"]),
      ...hiddenControlSocket(confined),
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

/** The folder that the program is started from, where nothing else shows it. */
function launcherBinds(command: string): string[] {
  const folder = path.dirname(command);
  const launcher = path.isAbsolute(command) && folder !== "/" && folder !== "/tmp" ? folder : command;
  const isShown =
    !path.isAbsolute(launcher) ||
    launcher === "/tmp" ||
    systemRuntimeDirs.some((shown) => pathInsideRoot(shown, launcher));
  return isShown ? [] : bind("--ro-bind-try", launcher);
}

function startFolder({ launch, readOnlyRoots, writableRoots }: ConfinedLaunch): string {
  const { cwd = "" } = launch;
  const roots = [...writableRoots, ...readOnlyRoots];
  if (path.isAbsolute(cwd) && roots.some((root) => pathInsideRoot(root, cwd))) return cwd;
  return roots[0] ?? "/tmp";
}

/** Puts an empty file over the socket through which a command could widen its own rights. */
function hiddenControlSocket({
  controlSocket,
  readAll,
  readOnlyRoots,
  writableRoots,
  exists,
  realpath,
}: ConfinedLaunch): string[] {
  if (!path.isAbsolute(controlSocket) || !exists(controlSocket)) return [];
  const real = realpath(controlSocket) ?? controlSocket;
  const shown = [...systemRuntimeDirs, ...readOnlyRoots, ...writableRoots];
  const isShown = readAll || shown.some((root) => pathInsideRoot(root, real));
  return isShown ? ["--ro-bind", "/dev/null", real] : [];
}

/** Variables that make the dynamic loader run code, which in the helper would run before anything is confined. */
function loaderVariables(env: LaunchRequest["env"] = {}): [name: string, value: string][] {
  return Object.entries(env).filter(
    (entry): entry is [string, string] => entry[0].startsWith("LD_") && entry[1] !== undefined,
  );
}
