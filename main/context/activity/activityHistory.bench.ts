import fs from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { medianMs, report } from "../../../testing/bench.ts";
import { ActivityHistoryStore } from "./activityHistoryStore.ts";
import { activityRetrieval } from "./activityRetrieval.ts";

const minuteMs = 60_000;
const folder = fs.mkdtempSync(join(tmpdir(), "bench-activity-"));
const now = Date.now();
const window = (n: number) => ({ app: `App ${n % 20}`, title: `Document ${n % 500} about invoices — Draft` });
const lines = (rows: object[]) => rows.map((row) => `${JSON.stringify(row)}\n`).join("");
const rows = Array.from({ length: 3000 }, (_, n) => ({
  ts: now - (3000 - n) * minuteMs * 0.9,
  ...window(n),
}));
const spans = Array.from({ length: 10_000 }, (_, n) => {
  const startTs = now - (13_000 - n) * 5 * minuteMs;
  return { startTs, endTs: startTs + 4 * minuteMs, ...window(n * 7) };
});
fs.writeFileSync(join(folder, "observations.jsonl"), lines(rows));
fs.writeFileSync(join(folder, "spans.jsonl"), lines(spans));

const store = new ActivityHistoryStore(folder);
const start = performance.now();
store.status();
report("two months of activity read for the first time", performance.now() - start, "ms");
for (const prompt of ["write the invoice", "what did I do yesterday", "fix the login page"]) {
  report(
    `activity told for "${prompt}"`,
    await medianMs(() => activityRetrieval(store, { prompt, now })),
    "ms",
  );
}
report(
  "a window recorded",
  await medianMs(() => store.append({ ts: Date.now(), ...window(1) }, { now })),
  "ms",
);
fs.rmSync(folder, { recursive: true });
