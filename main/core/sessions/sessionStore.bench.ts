/*
 * Times appends to a session log against plain appends of the same line, then the session list on
 * a new store and on one already in use. The steps build on each other: the rows fill the first of
 * 1,000 sessions, and the last loop uses folders of its own.
 */
import fs from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { medianMs, report } from "../../../testing/bench.ts";
import { logName } from "./sessionFolder.ts";
import { SessionStore } from "./sessionStore.ts";

const root = fs.mkdtempSync(join(tmpdir(), "bench-sessions-"));
const store = new SessionStore(root);

const id = store.create();
const rows = 5000;
const row = {
  type: "tool_output",
  tool: "run_command",
  callId: "call",
  output: "a line of output\n".repeat(10),
} as const;
const appendAll = (append: () => void) => () => {
  for (let n = 0; n < rows; n++) append();
};
const rowsMs = await medianMs(appendAll(() => store.append(id, row)));
/**
 * The log ends with a newline, so the last piece of the split is empty and the row just written is
 * the one before it.
 */
const line = `${fs
  .readFileSync(join(store.sessionDirectory(id), logName), "utf8")
  .split("\n")
  .at(-2)}\n`;
const bare = join(root, "bare.jsonl");
const bareMs = await medianMs(appendAll(() => fs.appendFileSync(bare, line)));
const beside = `rows/s (${(rowsMs / bareMs).toFixed(1)} times a bare append to a file)`;
report("rows appended", rows / (rowsMs / 1000), beside);

// Starts at 1 because the session with the 5,000 rows counts as well: 1 + 999 = 1,000.
for (let n = 1; n < 1000; n++) {
  store.append(store.create({ frontApp: "Terminal" }), { type: "user_prompt", text: `Question ${n}` });
}
const fresh = performance.now();
// Each store has its own listing, so only a new one shows the cost of a first time.
new SessionStore(root, { cleanupOnStart: false }).list();
report("1,000 sessions listed for the first time", performance.now() - fresh, "ms");
report("1,000 sessions listed again", await medianMs(() => store.list()), "ms");

// Twice the length must take about twice the time.
for (const megabytes of [5, 10, 20]) {
  const folder = fs.mkdtempSync(join(tmpdir(), "bench-sessions-"));
  const pasted = new SessionStore(folder);
  pasted.append(pasted.create(), { type: "user_prompt", text: "x".repeat(megabytes * 1_000_000) });
  const list = () => new SessionStore(folder, { cleanupOnStart: false }).list();
  report(`a prompt of ${megabytes} MB listed for the first time`, await medianMs(list), "ms");
  fs.rmSync(folder, { recursive: true });
}
fs.rmSync(root, { recursive: true });
