import { defineConfig } from "vitest/config";

export default defineConfig({
  test: {
    include: ["{common,main,renderer,testing,scripts,e2e}/**/*.test.{ts,tsx}"],
    testTimeout: 20_000,
    hookTimeout: 30_000,
  },
});
