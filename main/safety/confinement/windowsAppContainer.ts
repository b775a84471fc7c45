/*
 * Translates a confined launch into the options of a separate helper program, which has to do the
 * confining itself. Roots, start folder and network become flags, and the command follows after
 * "--". The helper also gets a folder for its state, which is chosen from this program's
 * environment and not from the launch's.
 */
import path from "node:path";
import { lookUpEnv } from "../../core/process/searchPath.ts";
import type { ConfinementBackend } from "./confinementBackend.ts";

/**
 * findConfinementHelper compares against this name to look for the copy in the program's
 * resources, adding ".exe", before it searches PATH.
 */
export const windowsHelperName = "mivo-windows-confinement";

export const windowsAppContainer: ConfinementBackend = {
  id: "windows-appcontainer",
  platform: "win32",
  platformLabel: "Windows",
  helper: windowsHelperName,
  helperLabel: "AppContainer",
  probeTimeoutMs: 30_000,
  probeArgs: ["--probe"],
  supportsProcessNone: false,
  requiresWritableRoot: true,
  networkScope: "outbound-no-loopback",
  reason: ({ readAll, process }) =>
    [
      readAll
        ? "writes are restricted to declared roots; host-wide reads are not available through the AppContainer backend"
        : "reads are restricted to declared roots plus Windows' AppContainer runtime baseline; undeclared host data is hidden",
      process === "none"
        ? "process:none is unavailable on Windows"
        : "descendants inherit the AppContainer and kill-on-close job boundary",
      "outbound network is available when requested; AppContainer loopback is not exempted",
    ].join("; "),
  unusable(state) {
    if (state === "timed_out") return "Windows AppContainer capability probe timed out";
    return state === "failed"
      ? "Windows could not launch a process in Mivo's AppContainer helper"
      : "Windows AppContainer capability probe has not completed";
  },
  wrap({ launch, readOnlyRoots, writableRoots, readAll, network, env }) {
    const { join, isAbsolute } = path.win32;
    // Stands in twice below, as the start folder when cwd is missing or relative, and for the
    // state folder. That relies on requiresWritableRoot: without any writable root it would be
    // empty.
    const [firstWritable = ""] = writableRoots;
    const { cwd = "" } = launch;
    // An empty LOCALAPPDATA counts as missing too.
    const appData = lookUpEnv(env, "LOCALAPPDATA") || firstWritable;
    return [
      ...["--state-dir", join(appData, "Morvane Mivo", "Sandbox")],
      ...["--cwd", isAbsolute(cwd) ? cwd : firstWritable],
      ...(readAll ? ["--read-all"] : readOnlyRoots.flatMap((root) => ["--read-root", root])),
      ...writableRoots.flatMap((root) => ["--write-root", root]),
      ...(network ? ["--network"] : []),
      ...["--", launch.command, ...launch.args],
    ];
  },
};
