/** Rows of the list of chats by when they began, or last ran; those without a readable time go last. */
export function newestFirst<Row extends { started: string }>(rows: readonly Row[]): Row[] {
  return rows
    .map((row) => ({ row, time: Date.parse(row.started) || Number.NEGATIVE_INFINITY }))
    .sort((one, other) => (one.time === other.time ? 0 : other.time - one.time))
    .map(({ row }) => row);
}
