/** The name of a session and of its folder. */
export function isSessionId(id: unknown): id is string {
  return typeof id === "string" && /^[A-Za-z0-9_-]{1,128}$/.test(id);
}

export function assertSessionId(id: unknown): asserts id is string {
  if (!isSessionId(id)) throw new Error(`invalid session id: ${JSON.stringify(id)}`);
}
