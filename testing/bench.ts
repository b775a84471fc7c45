/** What a benchmark found, one line each. */
export function report(name: string, value: number, unit: string): void {
  const text = value >= 100 ? Math.round(value).toLocaleString("en") : value.toPrecision(3);
  console.log(`  ${name.padEnd(52)} ${text.padStart(12)} ${unit}`);
}

/** The median time of a run in milliseconds, after one to warm up. */
export async function medianMs(run: () => unknown, runs = 7): Promise<number> {
  await run();
  const times: number[] = [];
  for (let i = 0; i < runs; i++) {
    const start = performance.now();
    await run();
    times.push(performance.now() - start);
  }
  return times.toSorted((a, b) => a - b)[Math.floor(runs / 2)] ?? 0;
}
