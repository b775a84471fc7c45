/*
 * Checks a scan from the collectors to the model's verdict, with neither a real command nor a
 * model behind it. Stubs stand in for the command runner and return fixed text or fail, and the
 * clock stands at day 100 so that ages come out exact. The later tests skip the collectors and
 * build signals by hand, first to see what the prompt lists and then to see how replies are read
 * against the offered ids.
 */
import { expect, test } from "vitest";
import { collectDiskPressure, collectOpenPrs, collectReadyIssues } from "./scanCollectors.ts";
import { collectSignals, type ScanSignal } from "./scanSignals.ts";
import { parseScanTriage, scanTriagePrompt } from "./scanTriage.ts";

const dayMs = 86_400_000;
const now = () => 100 * dayMs;
/**
 * Whatever command a collector runs, it gets this one output.
 */
const printing = (output: string) => ({ run: async () => output, now });
/**
 * The title has outer spaces and a line break on purpose: the collector must make "Fix it" of it.
 * The date is counted back from the fixed clock, so 14 days gives day 86.
 */
const pull = (days: number) => ({
  number: 4,
  title: " Fix\nit ",
  repository: { nameWithOwner: "o/app" },
  updatedAt: new Date(now() - days * dayMs).toISOString(),
});

// The limit is 14 full days. At 13.9 the pull request is still open-pr, and its age is rounded
// down to 13d rather than up to the limit.
test.each([
  [14, "stale-pr", "open, last updated 14d ago"],
  [13.9, "open-pr", "open, last updated 13d ago"],
])("a pull request untouched for %d days is a %s", async (days, kind, detail) => {
  // The second row lacks a repository. It must cost a note, not the good row beside it.
  const { signals, notes } = await collectOpenPrs(printing(JSON.stringify([pull(days), { number: 1 }])));
  expect(signals).toMatchObject([{ id: "pr:o/app#4", kind, title: "o/app#4: Fix it", detail }]);
  expect(notes).toEqual(["open-prs: skipped a row without repository/number"]);
});

// The columns are the help text, the listing, the expected "title|detail" pairs and the number of
// notes. The JSON row with priority 0 must still show p0, so zero may not pass for a missing
// priority; the row without an id accounts for its one note. Text that holds no issue also leaves
// a note, so that it can't be confused with an empty list.
test.each([
  [
    "JSON",
    "Flags: --json",
    '[{"id":"bd-1","priority":0},{"title":"x"}]',
    ["bd-1: (untitled)|ready to work (p0)"],
    1,
  ],
  ["text", "Usage", "- [ ] bd-12: Fix login\nReady\n", ["bd-12: Fix login|ready to work"], 0],
  ["unknown text", "Usage", "Nothing here", [], 1],
])("waiting issues are read from %s", async (_, help, output, expected, notes) => {
  // One stub plays both calls: with --help among the arguments it returns the help text, otherwise
  // the listing.
  const run = async (_: string, args: readonly string[]) => (args.includes("--help") ? help : output);
  const found = await collectReadyIssues({ run, now });
  expect(found.signals.map(({ title, detail }) => `${title}|${detail}`)).toEqual(expected);
  expect(found.notes).toHaveLength(notes);
});

// A signal starts at 90%, so 89% yields neither signal nor note. The percentage is found without a
// fixed column or a known heading. An unreadable value and a missing row each have their own note.
test.each([
  [
    "Filesystem 1024-blocks Used Available Capacity Mounted\n/dev/a 9 8 1 90% /",
    ["Root volume is 90% full"],
    [],
  ],
  ["Filesystem Use%\n/dev/a 89%", [], []],
  ["Something else\n/dev/a 9 95% /", ["Root volume is 95% full"], []],
  ["Filesystem Use%\n/dev/a -", [], ["disk: could not read a use% from df output"]],
  ["Filesystem", [], ["disk: df output had no data row"]],
])("a full disk is told: %j", async (output, titles, notes) => {
  const found = await collectDiskPressure(printing(output));
  expect([found.signals.map(({ title }) => title), found.notes]).toEqual([titles, notes]);
});

// The three collectors catch their own failure and name the command in the note. The last function
// rejects outright, which only the catch in collectSignals turns into a note. The notes keep the
// order of the collectors, whichever finishes first.
test("a collector that fails leaves a note", async () => {
  const failing = { run: () => Promise.reject(new Error("gone")) };
  const collectors = [collectOpenPrs, collectReadyIssues, collectDiskPressure];
  const { notes } = await collectSignals([
    ...collectors.map((collect) => () => collect(failing)),
    () => Promise.reject(new Error("odd")),
  ]);
  expect(notes).toEqual([
    "open-prs: gh search failed: gone",
    "beads: bd unavailable: gone",
    "disk: df failed: gone",
    "collector failed: odd",
  ]);
});

const signal = (id: string, kind = "open-pr", observedAt = 0): ScanSignal => ({
  source: "s",
  id,
  kind,
  title: `Title of ${id}`,
  detail: "d",
  observedAt,
  evidence: "",
});

test("the model gets the signals in their order, as many as there is room for", () => {
  // "new" leads its kind because it is later, "a" and "b" tie on time and go by id, and "e" comes
  // last because its kind is not in the ranking.
  const few = [signal("e", "message.dm"), signal("b"), signal("a"), signal("new", "open-pr", 1)];
  expect(scanTriagePrompt(few).split("\n").slice(-4)).toEqual([
    "new [open-pr] Title of new — d",
    "a [open-pr] Title of a — d",
    "b [open-pr] Title of b — d",
    "e [message.dm] Title of e — d",
  ]);
  // Far more lines than fit into the default of 9000 characters. The closing line must count
  // exactly those left out, and it has to fit within the limit too.
  const many = Array.from({ length: 300 }, (_, n) => signal(`pr:o/app#${n}`));
  const prompt = scanTriagePrompt(many);
  expect(prompt.length).toBeLessThanOrEqual(9000);
  const shown = prompt.match(/^pr:/gm)?.length ?? 0;
  expect(prompt.endsWith(`\n(+${300 - shown} more signals not shown)`)).toBe(true);
  expect(scanTriagePrompt([])).toMatch(/Signals:\n\(none — the scan found nothing\)$/);
});

// Each row gives a reply, the verdict and the salient signals as "id|reason". The offered ids are
// "a", "b" and "pr:o/app#4", so "x" is invented. In the row without a separator the id is read as
// "pr", which wasn't offered either.
test.each([
  ["only the last block counts", "SALIENT: a\nOn second thought\nquiet.", "quiet", []],
  [
    "blank lines don't end a block",
    "SALIENT: a — x\n\nSALIENT: b\nSALIENT: a — again",
    "salient",
    ["a|x", "b|"],
  ],
  ["ids with colons", "SALIENT: pr:o/app#4: stale for weeks", "salient", ["pr:o/app#4|stale for weeks"]],
  ["an invented id", "SALIENT: x — noise", "fallback", []],
  ["an id without a separator", "SALIENT: pr:o/app#4 stale", "fallback", []],
  ["something salient beside quiet", "QUIET\nSALIENT: a", "salient", ["a|"]],
  ["no verdict", "salient: a", "fallback", []],
])("verdicts: %s", (_, reply, verdict, salient) => {
  const triage = parseScanTriage(
    reply,
    ["a", "b", "pr:o/app#4"].map((id) => signal(id)),
  );
  expect(triage.verdict).toBe(verdict);
  expect(triage.salient.map(({ id, reason }) => `${id}|${reason}`)).toEqual(salient);
  // In these rows a note appears exactly when the verdict is a fallback; a repeated id, for one,
  // is passed over without any.
  expect(triage.notes.length > 0).toBe(verdict === "fallback");
});
