/*
 * Runs the installer's start arguments through `handleInstallerEvent` with fake launch, quit and
 * schedule functions, and compares the recorded steps in their order. No process is started or
 * ended.
 */
import { expect, test } from "vitest";
import { handleInstallerEvent } from "./installerEvents.ts";

test.each([
  ["win32", "--squirrel-install", true, ["Update.exe --createShortcut Mivo.exe", "quit after 1000"]],
  ["win32", "--squirrel-uninstall", true, ["Update.exe --removeShortcut Mivo.exe", "quit after 1000"]],
  ["win32", "--squirrel-obsolete", true, ["quit"]],
  ["win32", "--other", false, []],
  ["linux", "--squirrel-install", false, []],
] as const)("on %s, %s is told by the installer: %s", (platform, argument, expected, steps) => {
  const done: string[] = [];
  const handled = handleInstallerEvent({
    platform,
    argv: ["C:\\Apps\\mivo\\app-1\\Mivo.exe", argument],
    execPath: "C:\\Apps\\mivo\\app-1\\Mivo.exe",
    quit: () => done.push("quit"),
    // The updater lies one folder above the program: "app-1\.." resolves to
    // "C:\Apps\mivo\Update.exe", of which "Update.exe" remains here.
    launch: (program, args) => done.push([program.replace("C:\\Apps\\mivo\\", ""), ...args].join(" ")),
    // The action is noted but not run, so a plain "quit" means an immediate one.
    schedule: (_, ms) => done.push(`quit after ${ms}`),
  });
  expect(handled).toBe(expected);
  expect(done).toEqual(steps);
});
