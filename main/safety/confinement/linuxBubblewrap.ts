import { readdirSync, readlinkSync } from "node:fs";
import path from "node:path";
import { isFolder, pathInsideRoot } from "../../core/files/paths.ts";
import type { ConfinedLaunch, ConfinementBackend, LaunchRequest } from "./confinementBackend.ts";
import { controlFolderName } from "./localMcpEndpoint.ts";
import { launcherRoot } from "./roots.ts";
import { signingPlaces } from "./servicePlaces.ts";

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
    const rootBinds = (isMeant: (root: string) => boolean) => [
      ...readOnly.filter(isMeant).flatMap((root) => bind("--ro-bind", root)),
      ...writable.filter(isMeant).flatMap((root) => bind("--bind", root)),
    ];
    return [
      // Whoever starts it as root would keep the right to undo all this.
      ...["--die-with-parent", "--new-session", ...namespaces, "--cap-drop", "ALL"],
      ...systemBinds,
      ...(host ? bind(host, "/") : [...["--tmpfs", "/tmp"], ...launcherBinds(launch.command)]),
      // The kernel asks nobody for rights there who is root.
      ...["--dev", "/dev", "--proc", "/proc", ...bind("--ro-bind-try", "/proc/sys")],
      // With a bind of its own, what lies in another root couldn't be replaced, as editors and git do it.
      ...rootBinds((root) => !writable.some((outer) => root.startsWith(`${outer}/`))),
      // Only now, since the roots below it had to get their places first.
      ...(host || writable.includes("/tmp") ? [] : ["--remount-ro", "/tmp"]),
      ...hiddenServices(confined, rootBinds),
      ...hiddenControlSocket(confined, rootBinds),
      ...["--chdir", startFolder(confined)],
      ...(network ? [] : ["--unshare-net"]),
      ...(callFilterOf(confined) ? ["--seccomp", "3"] : []),
      ...loaderVariables(launch.env).flatMap(([name, value]) => ["--setenv", name, value]),
      ...["--", launch.command, ...launch.args],
    ];
  },
  callFilter: callFilterOf,
  helperEnv(env) {
    const loaders = new Set(loaderVariables(env).map(([name]) => name));
    return env && Object.fromEntries(Object.entries(env).filter(([name]) => !loaders.has(name)));
  },
};

/** How the whole host is bound, if it is. */
function hostBind({ readOnlyRoots, writableRoots, readAll }: ConfinedLaunch) {
  if (writableRoots.includes("/")) return "--bind";
  return readAll || readOnlyRoots.includes("/") ? "--ro-bind-try" : null;
}

/** The same, and the roots that need binds of their own. */
function boundRoots(confined: ConfinedLaunch) {
  const { readOnlyRoots, writableRoots, realpath } = confined;
  const host = hostBind(confined);
  const isReal = (root: string) => (realpath(root) ?? root) === root;
  const shown = [...systemRuntimeDirs, ...readOnlyRoots, ...writableRoots].filter(isReal);
  // Nothing can be mounted on a link. Where one is shown, it leads to its real folder, which is a root as well.
  const isShownLink = (root: string) =>
    !isReal(root) && (host !== null || shown.some((folder) => pathInsideRoot(folder, root)));
  // The sandbox has devices and processes of its own, and those outside lead out of it.
  const isOwn = (root: string) => /^\/(?:$|(?:dev(?!\/shm)|proc)(?:\/|$))/.test(root);
  const needsBind = (root: string) => !isOwn(root) && !isShownLink(root);
  return { host, readOnly: readOnlyRoots.filter(needsBind), writable: writableRoots.filter(needsBind) };
}

/** What the program is started from, where nothing else shows it. */
function launcherBinds(command: string): string[] {
  if (!path.isAbsolute(command) || command === "/tmp") return [];
  const root = launcherRoot(command);
  const launcher = root === "/tmp" ? command : root;
  const isSystem = systemRuntimeDirs.some((shown) => pathInsideRoot(shown, launcher));
  return isSystem ? [] : bind("--ro-bind-try", launcher);
}

function startFolder({ launch, readAll, readOnlyRoots, writableRoots }: ConfinedLaunch): string {
  const { cwd = "" } = launch;
  const roots = [...writableRoots, ...readOnlyRoots];
  if (path.isAbsolute(cwd) && (readAll || roots.some((root) => pathInsideRoot(root, cwd)))) return cwd;
  return roots[0] ?? "/tmp";
}

/** Whether the program would see a place that nothing hides. */
function isShown({ readAll, readOnlyRoots, writableRoots }: ConfinedLaunch, place: string): boolean {
  const shown = [...systemRuntimeDirs, ...readOnlyRoots, ...writableRoots];
  return readAll || shown.some((root) => pathInsideRoot(root, place));
}

/** Hides services that would run a command outside the sandbox, but not the roots that lie among them. */
function hiddenServices(
  confined: ConfinedLaunch,
  rootBinds: (isMeant: (root: string) => boolean) => string[],
): string[] {
  const { services, readAll, env, exists, realpath } = confined;
  const real = (place: string) => realpath(place) ?? place;
  const places = [...new Set(services.filter(exists).map(real))].filter((place) => isShown(confined, place));
  // Nothing can be mounted on a link, but one that is hidden itself has to be there again.
  const signing = signingPlaces(env).flatMap((place) => {
    const isHidden = places.some((hidden) => pathInsideRoot(hidden, real(path.dirname(place))));
    return ["--ro-bind-try", real(place), isHidden ? place : real(place)];
  });
  return [
    ...places.flatMap((place) => [
      ...(isFolder(place) ? ["--tmpfs", place] : ["--ro-bind", "/dev/null", place]),
      ...rootBinds((root) => pathInsideRoot(place, root)),
    ]),
    ...(readAll ? signing : []),
  ];
}

/**
 * Hides the socket through which a command could widen its own rights. In the program's own folder it may also be made
 * later, so that the command sees nothing there but what there is now.
 */
function hiddenControlSocket(
  confined: ConfinedLaunch,
  rootBinds: (isMeant: (root: string) => boolean) => string[],
): string[] {
  const { controlSocket, writableRoots, exists, realpath } = confined;
  const folder = path.dirname(controlSocket);
  const isOwnFolder = path.basename(folder) === controlFolderName;
  const hidden = isOwnFolder ? folder : controlSocket;
  if (!path.isAbsolute(controlSocket) || !exists(hidden)) return [];
  const real = realpath(hidden) ?? hidden;
  if (!isShown(confined, real)) return [];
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

/** How the kernel marks the calls of a processor, and the numbers that `socket` and `socketpair` have there. */
const processors: Partial<Record<string, [mark: number, socket: number, pair: number]>> = {
  x64: [0xc000003e, 41, 53],
  arm64: [0xc00000b7, 198, 199],
};

/**
 * No mount hides the sockets without a file, such as that of the X server, through which a program types and clicks in
 * the user's desktop. So nobody may open local sockets who isn't to see the host; commands need them for the agents that
 * hold the user's keys. By pairs of sockets programs talk with their own children, but those for single messages could be
 * connected anew, to anybody's.
 */
function callFilterOf(confined: ConfinedLaunch): Uint8Array | undefined {
  const processor = processors[process.arch];
  if (!processor || hostBind(confined)) return undefined;
  const [mark, socket, pair] = processor;
  const [load, ifEqual, ifAtLeast, ifHasBits, answer] = [0x20, 0x15, 0x35, 0x45, 0x06];
  const [firstOfX32, ioUringSetup, localSocket, singleMessages] = [0x4000_0000, 425, 1, 2];
  const [allowed, notPermitted] = [0x7fff_0000, 0x0005_0001];
  // Each with the steps to leave out after it when it holds, and when it doesn't.
  const steps = [
    [load, 0, 0, 4],
    [ifEqual, 0, 10, mark],
    [load, 0, 0, 0],
    [ifAtLeast, 8, 0, firstOfX32],
    [ifEqual, 7, 0, ioUringSetup],
    [ifEqual, 3, 0, pair],
    [ifEqual, 0, 4, socket],
    [load, 0, 0, 16],
    [ifEqual, 3, 2, localSocket],
    [load, 0, 0, 24],
    [ifHasBits, 1, 0, singleMessages],
    [answer, 0, 0, allowed],
    [answer, 0, 0, notPermitted],
  ] as const;
  const bytes = Buffer.alloc(steps.length * 8);
  for (const [at, [code, holds, fails, value]] of steps.entries()) {
    bytes.writeUInt16LE(code, at * 8);
    bytes.writeUInt8(holds, at * 8 + 2);
    bytes.writeUInt8(fails, at * 8 + 3);
    bytes.writeUInt32LE(value, at * 8 + 4);
  }
  return bytes;
}

/** Variables that make the dynamic loader run code, which in the helper would run before anything is confined. */
function loaderVariables(env: LaunchRequest["env"] = {}): [name: string, value: string][] {
  return Object.entries(env).filter(
    (entry): entry is [string, string] => entry[0].startsWith("LD_") && entry[1] !== undefined,
  );
}
