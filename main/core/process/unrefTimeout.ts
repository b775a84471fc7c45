/** Runs something later, unless the returned function is called or the program ends before. */
export function unrefTimeout(action: () => void, ms: number): () => void {
  const timer = setTimeout(action, ms).unref();
  return () => clearTimeout(timer);
}
