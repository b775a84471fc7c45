import { defineConfig } from "vitest/config";

export default defineConfig({
  test: {
    include: ["{common,main,renderer,testing,scripts,e2e}/**/*.test.{ts,tsx}"],
    // What the program logs while a test file ends would else count as a failure.
    disableConsoleIntercept: true,
    globalSetup: ["testing/roomForTests.ts"],
    setupFiles: ["testing/patientWaits.ts"],
    expect: { poll: { timeout: 30_000 } },
    testTimeout: 60_000,
    hookTimeout: 60_000,
  },
});
