/**
 * Finds the rows that matter for something in a list that grows at its end, and looks each time only at the new ones.
 * The answer is the same list until others are found.
 */
export function growingFilter<Row>(matters: (row: Row) => boolean): (rows: readonly Row[]) => readonly Row[] {
  let seen: readonly Row[] = [];
  let found: readonly Row[] = [];
  return (rows) => {
    const isGrown = seen.length > 0 && rows[0] === seen[0] && rows[seen.length - 1] === seen.at(-1);
    const before = isGrown ? found : [];
    const now = [...before, ...rows.slice(isGrown ? seen.length : 0).filter(matters)];
    seen = rows;
    if (now.length !== found.length || now.some((row, index) => row !== found[index])) found = now;
    return found;
  };
}
