import { expect, test } from "vitest";
import { programStandIn, testRepository } from "../../../testing/programStandIn.ts";
import { createUpgradePackagesTool } from "./upgradePackages.ts";

test("each kind of dependency is upgraded by its own program, whatever becomes of the others", async () => {
  const cargo = programStandIn("cargo");
  const { root, write } = testRepository();
  const hasBin = (program: string) => program === "cargo" || program === "npm";
  const run = (args: { major?: boolean } = {}) =>
    createUpgradePackagesTool().run(args, { defaultCwd: root, exec: cargo.exec, hasBin });
  // Without manifests there is nothing to do, which counts as success.
  expect(await run()).toMatchObject({ exitCode: 0, results: [] });
  for (const file of ["package.json", "pnpm-lock.yaml", "Requirements-dev.txt", "Cargo.toml"])
    write(file, "");
  // npm is available, yet the pnpm lockfile makes pnpm the one needed, so node is skipped.
  const skipped =
    "• node: skipped — the package manager not installed\n• python: skipped — uv or poetry not installed\n";
  cargo.answer(["update", ""]);
  expect(await run()).toMatchObject({
    exitCode: 0,
    output: `Package upgrade (compatible versions only):\n${skipped}• rust: upgraded via \`cargo update\``,
  });
  cargo.answer(["update", "", 1, "offline"]);
  // The command stays `cargo update` despite `major`, because `hasBin` knows no cargo-upgrade.
  expect(await run({ major: true })).toMatchObject({
    exitCode: 1,
    output: `Package upgrade (including major versions):\n${skipped}• rust: FAILED via \`cargo update\`\n    offline`,
  });
});
