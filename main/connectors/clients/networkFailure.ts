/** Whether a request got no answer at all, as without network. What `fetch` itself refuses has a cause without a code. */
export function isNetworkFailure(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  const { cause } = error;
  const isUnanswered = error instanceof TypeError && cause instanceof Error && "code" in cause;
  return isUnanswered || isNetworkFailure(cause);
}
