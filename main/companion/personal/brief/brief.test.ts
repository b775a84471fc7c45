/*
 * Follows a scan's findings to the morning brief, to the payload for other devices and to the
 * prepared material. The first tests share a few signals and a triage made by hand. The later ones
 * turn events into read commands and run them with a fake runner and clock, so nothing real is
 * called.
 */
import { expect, test } from "vitest";
import { type EventEnvelope, normalizeEventEnvelope } from "../events/eventEnvelope.ts";
import type { ScanSignal } from "../signals/scanSignals.ts";
import type { ScanTriage } from "../signals/scanTriage.ts";
import { buildBriefPayload } from "./briefPayload.ts";
import { renderMorningBrief } from "./morningBrief.ts";
import { prepCommands, renderPrepared, runPrep } from "./prep.ts";

const at = Date.parse("2031-05-02T12:00:00Z");
const signal = (id: string, kind: string): ScanSignal => ({
  source: "s",
  id,
  kind,
  title: id.toUpperCase(),
  detail: "d",
  observedAt: 0,
  evidence: "",
});
/**
 * Two signals of one kind show that they are parked together as one action.
 */
const signals = [
  signal("disk", "disk-pressure"),
  ...["a", "b"].map((id) => signal(id, "stale-pr")),
  signal("m", "message.dm"),
];
const triage = (verdict: ScanTriage["verdict"], ...salient: string[]): ScanTriage => ({
  verdict,
  salient: salient.map((id) => ({ id, reason: "now" })),
  notes: [],
});

test("a brief tells what needs attention, what could be done, and the rest", () => {
  // "invented" belongs to no signal and is left out. The parked signals appear under Quiet as
  // well, since parking doesn't count as attention.
  expect(
    renderMorningBrief(signals, triage("salient", "m", "invented"), at),
  ).toBe(`# Morning brief — 2031-05-02

## Needs your attention

- **M** — d — now

## Parked actions — would need your approval

- Close or revive 2 stale PRs (a, b)
- Free disk space (e.g. docker prune, clear old caches) (disk)

## Quiet

- A — d
- B — d
- DISK — d
`);
  expect(renderMorningBrief([], triage("quiet"), at)).toBe(
    "# Morning brief — 2031-05-02\n\nNothing observed — all quiet.\n",
  );
});

test.each([
  ["salient", triage("salient", "m"), signals, "1 thing needs your attention", 3],
  ["quiet", triage("quiet"), signals, "", 4],
  [
    "unjudged",
    triage("fallback"),
    [..."cdefghi"].map((id) => signal(id, "open-pr")),
    "5 things need your attention",
    2,
  ],
  ["empty", triage("quiet"), [], "", 0],
])("other devices get a brief that is %s", (_, judged, found, headline, quiet) => {
  // Without a verdict the first five of seven signals make the headline and two stay quiet.
  // Without any signal the Markdown is empty, whatever text was given.
  const brief = buildBriefPayload({ signals: found, unseen: [], triage: judged, brief: "text", at });
  expect(brief).toMatchObject({
    headline,
    generatedAt: "2031-05-02T12:00:00.000Z",
    markdown: found.length > 0 ? "text" : "",
  });
  expect(brief?.quiet).toHaveLength(quiet);
});

const envelope = (fields: object) =>
  normalizeEventEnvelope({ eventId: "e", source: "github", ...fields }, () => at) as EventEnvelope;
const pull = envelope({ kind: "pull_request.updated", subject: { id: "o/app#4" } });
const decision = (...prepActions: string[]) => ({ class: "digest" as const, prepActions });

test.each([
  [
    "a pull request",
    pull,
    ["fetch_thread_history", "read_pr_diff", "rm"],
    ["pr view 4 --repo o/app --comments", "pr view 4 --repo o/app --json files"],
  ],
  [
    "a failed run",
    envelope({ kind: "workflow_run.failed", subject: { id: "o/app:CI" }, structured: { databaseId: 9 } }),
    [],
    ["run view 9 --repo o/app --log-failed"],
  ],
  ["a message", envelope({ kind: "message.dm", subject: { id: "C1:1.2" } }), ["read_pr_diff"], []],
])("%s is prepared by commands that read", (_, event, verbs, expected) => {
  // The unknown verb "rm" gives no command, and a message gives none even for a known verb. A
  // failed run gets its log without being asked for. The long template argument is cut off before
  // comparing.
  const commands = prepCommands({ envelope: event, decision: decision(...verbs) });
  expect(commands.map(({ args }) => args.join(" ").replace(/ --template.*/, ""))).toEqual(expected);
});

test("preparing keeps to its room and its minute", async () => {
  let time = 0;
  const tasks = [1, 2, 3].map((n) => ({
    envelope: { ...pull, eventId: `e${n}` },
    decision: decision("read_pr_diff", "fetch_thread_history"),
  }));
  // The third call finds no output left and throws.
  const outputs = ["x".repeat(10_000), "\nfiles\n"];
  const run = async () => {
    // Each command takes 25 seconds, so the third one ends at 75, past the minute.
    time += 25_000;
    const output = outputs.shift();
    if (output === undefined) throw new Error("offline");
    return output;
  };
  const results = await runPrep(tasks, { run, now: () => time });
  // The first output fills the room of 8000 characters, so the task's second command isn't run and
  // "files" is left for the next task. A failure becomes a section of its own and doesn't count as
  // truncated. The last task comes too late and gets nothing.
  expect(
    results.map(({ sections, truncated }) => [sections.map(({ text }) => text.length), truncated]),
  ).toEqual([
    [[8000], true],
    [["files".length, "(Thread history failed: offline)".length], false],
    [[], true],
  ]);
  // The task without sections gets no heading.
  expect(renderPrepared(results.slice(1), () => "Fix")).toBe(
    "## Prepared\n\n### Fix\n\n**Diff summary**\n\nfiles\n\n**Thread history**\n\n(Thread history failed: offline)\n",
  );
  expect(renderPrepared([])).toBe("");
});
