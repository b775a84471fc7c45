/** Tells use by people from test runs, so that the latter never count. */
import { parseOnOff } from "../../../common/settings/settingReaders.ts";

export interface AnalyticsEnvironment {
  environment: "production" | "test";
  exclusionReason?: "e2e" | "ci" | "test_runtime" | "unpackaged" | "unclassified";
}

/**
 * The first check that fits names the reason, so a Vitest run with CI=true counts as "ci", not
 * "test_runtime".
 */
export function classifyAnalyticsEnvironment(
  env: NodeJS.ProcessEnv,
  isPackaged: boolean,
): AnalyticsEnvironment {
  const test = (exclusionReason: AnalyticsEnvironment["exclusionReason"]): AnalyticsEnvironment => ({
    environment: "test",
    exclusionReason,
  });
  if (env.MORVANE_MIVO_ANALYTICS_TEST === "e2e") return test("e2e");
  const ci = env.CI?.trim();
  // Only a value read as off is let through; one that parseOnOff doesn't know still counts as CI.
  if (ci && parseOnOff(ci) !== false) return test("ci");
  if (env.VITEST || env.NODE_TEST_CONTEXT || env.NODE_ENV === "test") return test("test_runtime");
  return isPackaged ? { environment: "production" } : test("unpackaged");
}
