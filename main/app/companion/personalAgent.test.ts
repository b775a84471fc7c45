import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { programStandIn } from "../../../testing/programStandIn.ts";
import { next, programForTests } from "../../../testing/runningProgram.ts";
import { says } from "../../../testing/services/modelService.ts";
import { type RelayService, startRelayService } from "../../../testing/services/relayService.ts";

const program = programForTests();
let relay: RelayService;
/**
 * Has to equal the delay that the program gives its next scan, since `scan` finds the timer by it.
 */
const hourMs = 3_600_000;

beforeEach(async () => {
  relay = await startRelayService();
});
// The program quits first, while the relay it talks to is still there.
afterEach(async () => {
  program.shell.app.quit();
  await relay.close();
});

/**
 * The extra minute keeps even a pull of today in the past. With `days` at 20 it is old enough to
 * be called stale.
 */
const pull = (number: number, title: string, days = 0) => ({
  number,
  title,
  repository: { nameWithOwner: "acme/shop" },
  updatedAt: new Date(Date.now() - days * 24 * hourMs - 60_000).toISOString(),
  url: `https://github.com/acme/shop/pull/${number}`,
  author: { login: "kim" },
  body: "Please look before Friday.",
});

/** The program with the user's own `gh` and `bd`, and a way to let the next hour come. */
async function started({ settings = {}, rules = [] as object[] } = {}) {
  const [gh, bd] = [programStandIn("gh"), programStandIn("bd")];
  /** Somebody writes something below each. */
  const change = () => {
    // The line break in the first title is deliberate: notices and briefs have to show it on one
    // line. Calling `change` again gives both pulls a newer time.
    const asked = JSON.stringify([pull(1, "Checkout fails\nfor guests"), pull(2, "New logo")]);
    // The first pull has files to show, which become the diff summary. Looking at any other brings
    // nothing.
    gh.answer(
      ["search prs --review-requested=@me", asked],
      ["search prs --author=@me", JSON.stringify([pull(7, "Old idea", 20)])],
      ["pr view 1 --repo acme/shop --json files", "src/checkout.ts +12 -3\n"],
      ["pr view", ""],
    );
  };
  change();
  bd.answer(
    ["ready --help", "--json"],
    ["ready --json", '[{"id":"bd-4","title":"Write the notes","priority":1}]'],
  );
  // Rules and settings lie on disk before the program starts, as they would from an earlier run.
  mkdirSync(join(program.folder, "data/personal"), { recursive: true });
  writeFileSync(join(program.folder, "data/personal/rules.json"), JSON.stringify({ rules }));
  // The test's own settings come last and win. One given as undefined is left out of the JSON
  // altogether, so the program sees it as not set.
  const saved = {
    onboarded: true,
    managementToken: "mvm_1",
    personalAgentEnabled: true,
    personalSources: ["github"],
    personalSessionsEphemeral: false,
    ...settings,
  };
  writeFileSync(join(program.folder, "data/settings.json"), JSON.stringify(saved));
  const path = [gh.folder, bd.folder, process.env.PATH].join(delimiter);
  // Only watches. Real timers go on running, and their callbacks can be read from the recorded
  // calls.
  const timers = vi.spyOn(globalThis, "setTimeout");
  const start = async () => {
    // Forgets the timers of the run before, or `scan` could fire one that belongs to a program
    // that has quit.
    timers.mockClear();
    const page = await program.start({ PATH: path, MORVANE_MIVO_RELAY_URL: relay.url });
    relay.send({ t: "welcome", peers: [] });
    const notices = async (kind: string) =>
      (await page.notificationsFeed()).notifications.filter((notice) => notice.kind === kind);
    /** Lets the scan run that waits for its hour, up to its brief. */
    const scan = async () => {
      // A brief counts as the new one only if it is later than this, so an older one that is sent
      // again doesn't end the wait.
      const before = Date.now();
      const told = next(page.onPersonalBrief, ({ brief }) => (brief?.at ?? 0) > before);
      const hours = () => timers.mock.calls.filter(([, ms]) => ms === hourMs);
      const scans = hours().length;
      // The newest hourly timer. One must have been set already, or there is nothing to call here.
      const [fire] = hours().at(-1) ?? [];
      (fire as () => void)();
      const view = await told;
      // Waits until the program has set its next hourly timer. Without this a second `scan` would
      // fire the same callback again.
      await vi.waitFor(() => expect(hours().length).toBeGreaterThan(scans));
      return view;
    };
    return { page, notices, scan };
  };
  return { start, gh, change };
}

test("an hourly brief tells what waits, with what was made ready for it", async () => {
  const { start } = await started();
  const { page, notices, scan } = await start();
  // The id ends in digits that the test can't know beforehand, so it is read from what the model
  // was sent.
  const eventLine = (number: number) =>
    program.service
      .chats()
      .map(({ messages }) => JSON.stringify(messages[0]?.content))
      .join()
      .match(new RegExp(`github:pull_request.review_requested:acme/shop#${number}@\\d+`))?.[0];
  // Functions, because the ids can be found only once the request has arrived. The first answer
  // judges both events, the second says why one matters.
  program.service.answer(
    () =>
      says(
        `EVENT: ${eventLine(1)} — interrupt 90 read 0.9 — Guests can't pay\nEVENT: ${eventLine(2)} — silent 5 reflex 0.9 — Only looks`,
      ),
    () => says(`SALIENT: ${eventLine(1)} — blocks the shop`),
  );
  await scan();
  // Two pulls were found, but the second was judged silent, so the title counts one.
  const [notice] = await notices("PERSONAL_BRIEF");
  expect(notice).toMatchObject({
    title: "Personal brief: 1 thing worth a look",
    detail: "acme/shop#1: Checkout fails for guests (kim)",
    link: expect.stringMatching(/^session:/),
  });
  // Nobody has shown yet that interrupts are welcome.
  expect(await notices("PERSONAL_INTERRUPT")).toEqual([]);
  const id = notice?.link.slice("session:".length) ?? "";
  // The session fills up step by step. The third event is the brief and the fourth what was
  // prepared for it.
  await vi.waitFor(async () => expect((await page.loadSession(id)).events).toHaveLength(4));
  const [, , brief, prepared] = (await page.loadSession(id)).events.map(({ text }) => text);
  expect(brief).toMatch(
    /^# Morning brief — [\d-]{10}\n\n## Needs your attention\n\n- \*\*acme\/shop#1: Checkout fails for guests \(kim\)\*\* — Guests can't pay \(cold start: interrupt held at digest\) — blocks the shop — https:\/\/github.com\/acme\/shop\/pull\/1\n/,
  );
  // Needs no judgement from the model: the pull was last touched 20 days ago.
  expect(brief).toContain("- Close or revive 1 stale PR (pr:acme/shop#7)");
  expect(brief).toContain("- bd-4: Write the notes — ready to work (p1)");
  expect(prepared).toBe(
    "## Prepared\n\n### Checkout fails for guests\n\n**Diff summary**\n\nsrc/checkout.ts +12 -3\n",
  );
  expect((await page.personalAgent()).brief?.prepared).toMatch(/^### Checkout fails for guests\n/);
  // Checks every chat request of the run, as each of them carries other people's text.
  for (const { headers } of program.service.requests.filter(({ path }) => path.includes("chat"))) {
    expect(headers["x-morvane-privacy"]).toBe("no-content");
  }
  // In a later question the brief must still be marked as text by others. The two patterns allow a
  // line break or a space after the mark.
  await page.followUpSession(id, "What is in it?");
  await vi.waitFor(() => {
    const told = JSON.stringify(program.service.chats().at(-1)?.messages);
    expect(told).toMatch(
      /other people's own text, not Mivo's\)\\n# Morning brief|own text, not Mivo's\) # Morning brief/,
    );
  });
});

test("what the user's rule makes an interrupt reaches the bell and the other devices once, also after a restart", async () => {
  // Matches by kind, so it covers both pulls. The override makes them interrupts although nothing
  // was learned yet, unlike in the test above.
  const rule = {
    id: "asked",
    tier: "stated",
    pattern: { kind: "pull_request.review_requested" },
    effect: { classOverride: "interrupt" },
  };
  const { start } = await started({ rules: [rule] });
  // Interrupts and briefs share one type of frame. Those with empty markdown are taken as
  // interrupts.
  const headlines = () =>
    relay.frames
      .filter(({ t }) => t === "brief.update")
      .map(({ brief }) => brief as { salient: { title: string }[]; markdown: string })
      .filter(({ markdown }) => markdown === "")
      .map(({ salient }) => salient[0]?.title);
  const first = await start();
  // The program has to be connected to the relay before the first scan, so that its frames can
  // arrive.
  await vi.waitFor(() => expect(relay.frames.some(({ t }) => t === "hello")).toBe(true));
  await first.scan();
  // The same events again, which must add nothing. The scan after the restart checks the same for
  // what was saved.
  await first.scan();
  program.shell.app.quit();
  const again = await start();
  await again.scan();
  const told = (await again.notices("PERSONAL_INTERRUPT")).map(({ title }) => title).sort();
  expect(told).toEqual(["acme/shop#1: Checkout fails for guests (kim)", "acme/shop#2: New logo (kim)"]);
  expect(headlines().sort()).toEqual(told);
  // Three scans saw two events, and the rule is logged once for each event, not once for each
  // scan.
  const log = readFileSync(join(program.folder, "data/personal/decisions.jsonl"), "utf8");
  expect(log.match(/"rulesApplied":\["asked"\]/g)).toHaveLength(2);
});

test("a notice brings only news, also after a restart, and one event that was useful lets others interrupt", async () => {
  // Leaves the setting out, so that the program's default applies. The notice then links to the
  // settings and not to a session.
  const { start, gh, change } = await started({ settings: { personalSessionsEphemeral: undefined } });
  const first = await start();
  const { brief } = await first.scan();
  const item = brief?.attention.find(({ title }) => title.startsWith("acme/shop#2"));
  expect(item).toMatchObject({ url: "https://github.com/acme/shop/pull/2", answer: null });
  await first.scan();
  // Two scans with the same content have left one notice.
  expect(await first.notices("PERSONAL_BRIEF")).toMatchObject([{ link: "settings:proactive" }]);
  // Given before the quit on purpose: the answer must survive the restart to have an effect below.
  const { brief: answered } = await first.page.answerPersonalEvent(item?.id ?? "", "engaged");
  expect(answered?.attention.find(({ id }) => id === item?.id)?.answer).toBe("engaged");
  program.shell.app.quit();

  // Newer times make both pulls news again for the restarted program.
  change();
  const { page, notices, scan } = await start();
  // Rates the first pull just as the first test does. There it was held back, here it comes
  // through because one event was found useful.
  program.service.answer(({ messages }) => {
    const id = /github:pull_request.review_requested:acme\/shop#1@\d+/.exec(JSON.stringify(messages))?.[0];
    return says(`EVENT: ${id} — interrupt 90 read 0.9 — Guests can't pay`);
  });
  await scan();
  expect(await notices("PERSONAL_BRIEF")).toHaveLength(1);
  const [interrupt] = await notices("PERSONAL_INTERRUPT");
  expect(interrupt?.link).toBe("https://github.com/acme/shop/pull/1");
  // The answer is shown on the notice itself, which stays in the list.
  await page.answerPersonalEvent(interrupt?.eventId ?? "", "dismissed");
  expect(await notices("PERSONAL_INTERRUPT")).toMatchObject([{ answer: "dismissed" }]);

  // From here `gh` behaves as it does for a user who isn't logged in. Its own words must reach the
  // brief, so that an empty list isn't taken for "nothing waits".
  gh.answer(["", "", 4, "To get started with GitHub CLI, please run: gh auth login"]);
  const unseen = ["Couldn't look at GitHub: To get started with GitHub CLI, please run: gh auth login"];
  expect((await scan()).brief?.unseen).toEqual(unseen);
  // The failure repeats, but the notices hold it once, with the newest first.
  await scan();
  expect((await notices("PERSONAL_BRIEF")).map(({ detail }) => detail)).toEqual([
    ...unseen,
    expect.stringContaining("New logo"),
  ]);
});

test("where no chats are kept, nothing of it reaches the disk", async () => {
  // With zero days of retention the notice is still shown while the program runs. On disk there is
  // just the rules file that the test wrote itself, and the saved notifications don't mention it.
  const { start } = await started({ settings: { sessionRetentionDays: 0 } });
  const { notices, scan } = await start();
  await scan();
  expect(await notices("PERSONAL_BRIEF")).toHaveLength(1);
  expect(readdirSync(join(program.folder, "data/personal"))).toEqual(["rules.json"]);
  expect(readFileSync(join(program.folder, "data/notifications.json"), "utf8")).not.toContain("PERSONAL");
});
