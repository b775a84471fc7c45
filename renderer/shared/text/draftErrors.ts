/** Why a trigger's draft couldn't be sent, as the main process names it. */
export type DraftError = "input-required" | "draft-mismatch" | "token-mismatch" | "expired";

const errors = new Set<string>(["input-required", "draft-mismatch", "token-mismatch", "expired"]);

export function isDraftError(error: string): error is DraftError {
  return errors.has(error);
}
