/** The name of a session and of its folder. */
export function isSessionId(id: unknown): id is string {
  return typeof id === "string" && /^[A-Za-z0-9_-]{1,128}$/.test(id);
}

export function assertSessionId(id: unknown): asserts id is string {
  if (!isSessionId(id)) throw new Error(`invalid session id: ${JSON.stringify(id)}`);
}

/** Whether a name is one that the session store gives. Folders with others may be of other programs. */
export function isMadeId(name: string): boolean {
  return /^\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d-\d{3}Z-[0-9a-z]{0,4}$/.test(name);
}
