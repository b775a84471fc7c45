/** The code of what kept a request from getting any answer, as without network. */
export function networkFailureCode(error: unknown): string | null {
  if (!(error instanceof Error)) return null;
  const { cause } = error;
  // What `fetch` itself refuses has a cause without a code.
  const isUnanswered = error instanceof TypeError && cause instanceof Error && "code" in cause;
  return isUnanswered ? String(cause.code) : networkFailureCode(cause);
}

export const isNetworkFailure = (error: unknown) => networkFailureCode(error) !== null;
