/** Ends after this time, or before it with one of the other signals. */
export function signalWithin(ms: number, ...signals: readonly (AbortSignal | undefined)[]): AbortSignal {
  const timeout = AbortSignal.timeout(ms);
  // A time limit that is only part of another signal is forgotten with the next collection of garbage: it never ends.
  timeout.addEventListener("abort", () => {}, { once: true });
  return AbortSignal.any([timeout, ...signals.filter((signal) => signal !== undefined)]);
}
