import fs from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { medianMs, report } from "../../../testing/bench.ts";
import { SessionStore } from "./sessionStore.ts";

const root = fs.mkdtempSync(join(tmpdir(), "bench-sessions-"));
const store = new SessionStore(root);

const id = store.create();
const rows = 5000;
const start = performance.now();
for (let n = 0; n < rows; n++)
  store.append(id, {
    type: "tool_output",
    tool: "run_command",
    callId: "call",
    output: "a line of output\n".repeat(10),
  });
report("rows appended", rows / ((performance.now() - start) / 1000), "rows/s");

for (let n = 1; n < 1000; n++) {
  store.append(store.create({ frontApp: "Terminal" }), { type: "user_prompt", text: `Question ${n}` });
}
const fresh = performance.now();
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
