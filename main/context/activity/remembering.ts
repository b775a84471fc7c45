const maxRemembered = 10_000;

/** Keeps what was worked out for a text: the same few windows come again and again. */
export function remembering<Result>(workOut: (text: string) => Result): (text: string) => Result {
  const known = new Map<string, Result>();
  return (text) => {
    let result = known.get(text);
    if (result === undefined) {
      if (known.size >= maxRemembered) known.clear();
      result = workOut(text);
      known.set(text, result);
    }
    return result;
  };
}
