/** Something that is opened when it is first needed, and again when that failed. */
export function openOnce<T>(open: () => Promise<T>) {
  let opening: Promise<T> | null = null;
  return {
    get(): Promise<T> {
      opening ??= open().catch((error) => {
        opening = null;
        throw error;
      });
      return opening;
    },
    /** What was opened; null when nobody has needed it yet, or it failed. */
    opened: async () => opening?.catch(() => null) ?? null,
    forget(): void {
      opening = null;
    },
  };
}
