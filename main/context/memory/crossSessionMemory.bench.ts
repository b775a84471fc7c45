/*
 * Times the work of memory around a turn, with 10,000 places and 30,000 episodes in a temporary
 * folder. Places are noted through the memory itself, while episodes go straight into its file,
 * and folders are then really made for 19 of 20 places. A fresh memory gives the time of a first
 * recall; one memory, used again and again, gives the medians for recalling and recording.
 */
import fs from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { medianMs, report } from "../../../testing/bench.ts";
import { dayMs } from "./asks/scores.ts";
import { CrossSessionMemory } from "./crossSessionMemory.ts";
import { JsonMemoryStore } from "./store/jsonMemoryStore.ts";

const places = 10_000;
const episodes = 30_000;

const root = fs.mkdtempSync(join(tmpdir(), "bench-memory-"));
const home = join(root, "home");
const folder = join(root, "memory");
const words =
  "fix build test login page deploy server docs report chart invoice mail search index cache".split(" ");
const word = (n: number) => words[n % words.length] ?? "";
const store = new JsonMemoryStore(folder);
const memory = new CrossSessionMemory({ store, home });
const ask = (n: number) =>
  memory.signatureFor({
    frontApp: "Terminal",
    windowTitle: `project ${n % 50}`,
    intent: `${word(n)} the ${word(n * 7 + 3)} of project ${n % 200}`,
    home,
  });

store.together(() => {
  for (let n = 0; n < places; n++) {
    // The first label is unique. The second takes only five values, as 3 divides the 15 words, so
    // 2,000 places share each of them and compete for the same ask.
    const labels = [`${word(n)}-${n}`, word(n * 3)];
    const kind = n % 3 === 0 ? "repo" : n % 3 === 1 ? "file" : "dir";
    const locator = `~/code/${n % 100}/${word(n)}-${n}`;
    memory.noteDestination({
      locator,
      kind,
      provenance: "used",
      labels,
      tool: "run_command",
      intent: "fix the build",
    });
  }
});
/** Nine of ten runs are those of a busy hook. */
const rows = Array.from({ length: episodes }, (_, n) => {
  const { coarseKey, fullKey, keywords, intent } = ask(n);
  const usage = { tools: [{ tool: "run_command", runs: 3, redundant: 0 }] };
  const unattended = n % 10 !== 0;
  const ts = Date.now() - dayMs;
  const tools = ["run_command", "read_file"];
  return JSON.stringify({
    ts,
    coarseKey,
    fullKey,
    keywords,
    intent,
    tools,
    outcome: "completed",
    cwd: null,
    usage,
    unattended,
  });
});
fs.writeFileSync(join(folder, "episodes.jsonl"), `${rows.join("\n")}\n`);
// One place in twenty is gone.
const paths = Array.from({ length: places }, (_, n) =>
  join(home, "code", String(n % 100), `${word(n)}-${n}`),
);
for (const [n, path] of paths.entries()) if (n % 20 !== 7) fs.mkdirSync(path, { recursive: true });
/**
 * Places 0 to 25 without 7, which has no folder: 25 that exist.
 */
const worked = paths.filter(fs.existsSync).slice(0, 25);

let turn = 0;
/**
 * The place found is handed on as `preselect`, so that `retrieval` doesn't look for it a second
 * time. The counter gives each run another ask.
 */
function beforeTurn(from = memory): void {
  const signature = ask(turn++);
  from.isVague(signature);
  const place = from.destinationForIntent(signature);
  from.retrieval(signature, { preselect: place });
  from.resolveCwd(signature);
}
function afterTurn(): void {
  // The repeated line is kept once at most, so the limit of eight passages isn't reached and an
  // output is gone through to its end.
  const observations = worked.map((path) => ({
    tool: "read_file",
    args: { path },
    cwd: null,
    at: Date.now(),
    ok: true,
    output: `${path}/notes.md\n${"a line of text that tells something\n".repeat(100)}`,
  }));
  memory.record({ signature: ask(turn++), tools: ["run_command"], cwd: worked[0], observations });
}

const first = performance.now();
beforeTurn(new CrossSessionMemory({ store: new JsonMemoryStore(folder), home }));
report("the first recall after the start", performance.now() - first, "ms");
report("recalled before a turn", await medianMs(() => beforeTurn(), 21), "ms");
report("recorded after a turn", await medianMs(() => afterTurn(), 11), "ms");
fs.rmSync(root, { recursive: true });
