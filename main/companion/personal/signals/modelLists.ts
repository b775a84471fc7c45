/** How lists are put before the model, and how its verdict on their lines is read. */

/** As many entries behind the head as there is room for, and how many more there are. */
export function listWithin(
  head: string,
  entries: readonly string[],
  { maxChars, things, none }: { maxChars: number; things: string; none: string },
): string {
  const overflow = (count: number) => `(+${count} more ${things} not shown)`;
  const reserve = overflow(entries.length).length + 1;
  const shown: string[] = [];
  let length = head.length;
  for (const entry of entries) {
    length += entry.length + 1;
    if (length + reserve > maxChars) break;
    shown.push(entry);
  }
  const left = entries.length - shown.length;
  return [head, ...(entries.length > 0 ? shown : [none]), ...(left > 0 ? [overflow(left)] : [])].join("\n");
}

/**
 * The verdicts of the last run of lines that hold any, as the model may think aloud before. Blank lines don't end a run.
 * Null when there is none.
 */
export function lastVerdicts<Verdict>(
  reply: string,
  read: (line: string) => Verdict | null,
): Verdict[] | null {
  let block: Verdict[] | null = null;
  let isOpen = false;
  for (const line of reply.split(/\r?\n/)) {
    if (!line.trim()) continue;
    const verdict = read(line);
    if (verdict !== null) {
      if (!isOpen || !block) block = [];
      block.push(verdict);
    }
    isOpen = verdict !== null;
  }
  return block;
}
