/*
 * Checks which bundle of a release is chosen for a system and processor by the words in its file
 * name, including names that fit several machines and lists where none fits.
 */
import { expect, test } from "vitest";
import { bundleForMachine } from "./bundleForMachine.ts";

const each = ["darwin-arm64", "darwin-x64", "linux-x86_64", "linux-aarch64", "win32-x64"];

test.each([
  ["linux", "x64", each, "linux-x86_64"],
  ["linux", "arm64", each, "linux-aarch64"],
  ["darwin", "x64", each, "darwin-x64"],
  ["win32", "arm64", each, "win32-x64"],
  ["win32", "x64", ["darwin", "Windows"], "Windows"],
  ["linux", "x64", ["x86", "x86-64"], "x86-64"],
  ["linux", "x64", ["macos", "universal", "linux"], "universal"],
  ["linux", "x64", ["macos-linux", "linux"], "macos-linux"],
  ["linux", "x64", ["macos", "windows"], "macos"],
])("on %s with %s, of %j %s is installed", (platform, arch, names, expected) => {
  const descriptors = names.map((name) => ({
    registryType: "mcpb",
    identifier: `https://tools.test/windows/tool_${name}.mcpb`,
    transport: { type: "stdio" as const },
  }));
  expect(bundleForMachine(descriptors, { platform, arch })?.identifier).toContain(`/tool_${expected}.mcpb`);
});
