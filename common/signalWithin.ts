/** Ends after this time, or before it with one of the other signals. */
export function signalWithin(ms: number, ...signals: readonly (AbortSignal | undefined)[]): AbortSignal {
  const timeout = AbortSignal.timeout(ms);
  // A timeout that is only part of another signal may be garbage-collected before it fires, unless somebody listens.
  timeout.addEventListener("abort", () => {}, { once: true });
  return AbortSignal.any([timeout, ...signals.filter((signal) => signal !== undefined)]);
}
