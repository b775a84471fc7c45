import { defineConfig } from "vitest/config";

export default defineConfig({
  test: {
    include: ["{common,main,renderer,testing,scripts,e2e}/**/*.test.{ts,tsx}"],
    testTimeout: 60_000,
    hookTimeout: 60_000,
  },
});
