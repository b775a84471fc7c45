/** The code of what kept a request from getting any answer, as without network. */
export function networkFailureCode(error: unknown): string | null {
  if (!(error instanceof Error)) return null;
  const { cause } = error;
  // What `fetch` itself refuses has a cause without a code.
  const isUnanswered = error instanceof TypeError && cause instanceof Error && "code" in cause;
  return isUnanswered ? String(cause.code) : networkFailureCode(cause);
}

export const isNetworkFailure = (error: unknown) => networkFailureCode(error) !== null;

/** Whether a server may answer the next time: nothing reached it, or it has troubles of its own. */
export function isPassingFailure(error: unknown): boolean {
  // The library's errors have the status of the answer for their code, and those of the protocol a negative one.
  const status = error instanceof Error && "code" in error ? error.code : null;
  return isNetworkFailure(error) || (typeof status === "number" && status >= 500);
}
