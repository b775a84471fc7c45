/** Waits for one sign-in to come back. */
export interface SignInCallback {
  /** The address to which the sign-in page must send the browser. */
  ready: Promise<string>;
  /** What the browser brought, by name. */
  result: Promise<Record<string, string>>;
  close(): void;
}

export const signInTimeoutMs = 300_000;
export const signInTimedOut = "Connector sign-in timed out.";

/** A promise with its ends. Nobody needs to wait for it. */
export function deferred<T>() {
  let resolve!: (value: T) => void;
  let reject!: (error: Error) => void;
  const promise = new Promise<T>((succeed, fail) => {
    resolve = succeed;
    reject = fail;
  });
  promise.catch(() => {});
  return { promise, resolve, reject };
}
