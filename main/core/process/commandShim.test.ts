/*
 * Feeds directStart batch files like those of package managers and checks that the script or
 * program inside is started instead, while an .exe passes unchanged and an unreadable batch file
 * throws.
 */
import { expect, test } from "vitest";
import { directStart } from "./commandShim.ts";

const shim = (command: string) => `@ECHO off\r
SET dp0=%~dp0\r
IF EXIST "%dp0%\\node.exe" (\r
  SET "_prog=%dp0%\\node.exe"\r
)\r
endLocal & goto #_undefined_# 2>NUL || title %COMSPEC% & ${command}\r
`;

test.each([
  [
    "a script",
    `"%_prog%"  "%dp0%\\node_modules\\agent\\cli.js" %*`,
    "D:\\node.exe",
    ["C:\\npm\\node_modules\\agent\\cli.js"],
  ],
  [
    "a program",
    `"%dp0%\\node_modules\\agent\\agent.exe"   %*`,
    "C:\\npm\\node_modules\\agent\\agent.exe",
    [],
  ],
])("%s is started without its batch file", (_, command, file, args) => {
  const read = () => shim(command);
  // With no node.exe beside the batch file, a script has to run with the one from findNode.
  const options = { platform: "win32", read, exists: () => false, findNode: () => "D:\\node.exe" } as const;
  expect(directStart("C:\\npm\\agent.CMD", options)).toEqual({ file, args });
  expect(directStart("C:\\npm\\agent.exe", options)).toEqual({ file: "C:\\npm\\agent.exe", args: [] });
  expect(() => directStart("C:\\npm\\agent.cmd", { ...options, read: () => "echo %*" })).toThrow(
    "batch file",
  );
});
