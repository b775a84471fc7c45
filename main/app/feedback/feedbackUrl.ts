/*
 * Picks the address for reports: a non-blank environment setting beats the built-in endpoint.
 */
import { makerEndpoints } from "../../../common/makerEndpoints.ts";

/** Where reports go. */
export function feedbackUrl(env: NodeJS.ProcessEnv): string {
  return env.MORVANE_MIVO_FEEDBACK_URL?.trim() || makerEndpoints.feedback;
}
