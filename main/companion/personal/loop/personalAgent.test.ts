import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { programStandIn } from "../../../../testing/programStandIn.ts";
import { temporaryFolder } from "../../../../testing/temporaryFolder.ts";
import { RetentionPolicy } from "../../../core/sessions/retentionPolicy.ts";
import { createPersonalAgent, type PersonalAgentOptions } from "./personalAgent.ts";

type Services = PersonalAgentOptions["services"];

/** One review is asked for, and the user's rule makes an interrupt of it. */
function newAgent(
  chat: (prompt: string, signal?: AbortSignal) => Promise<string>,
  services = {},
  effect: object = { classOverride: "interrupt" },
) {
  const folder = temporaryFolder();
  const gh = programStandIn("gh");
  /** Somebody writes something below it. */
  const change = (number = 1, own = {}) => {
    // The time of the call goes into the event's id, so each `change` makes a new event of the
    // same pull request.
    const pull = {
      number,
      title: "Checkout fails",
      repository: { nameWithOwner: "acme/shop" },
      updatedAt: new Date().toISOString(),
      author: { login: "kim" },
    };
    // The user's own pull request, untouched since 2020 unless `own` says otherwise.
    const old = { ...pull, number: 7, title: "Old idea", updatedAt: "2020-01-01T00:00:00Z", ...own };
    gh.answer(
      ["search prs --review-requested=@me", JSON.stringify([pull])],
      ["search prs", JSON.stringify([old])],
      ["pr", ""],
    );
  };
  change();
  const rule = { id: "all", tier: "stated", effect };
  mkdirSync(join(folder, "personal"));
  // Written before the agent exists, so that the rule is there whenever its store reads the file.
  writeFileSync(join(folder, "personal/rules.json"), JSON.stringify({ rules: [rule] }));
  const notify = vi.fn<PersonalAgentOptions["notify"]>();
  // The environment has no Slack token, which leaves GitHub as the one source.
  const agent = createPersonalAgent({
    folder: join(folder, "personal"),
    retentionPolicy: new RetentionPolicy(30),
    env: { PATH: gh.folder },
    services: {
      home: folder,
      client: () => ({
        configured: true,
        // Hands on the first message's text and the abort signal, all that a scripted model here
        // needs.
        chat: async ([message]: [{ content: string }], _: unknown, { signal }: { signal?: AbortSignal }) => ({
          content: await chat(message.content, signal),
        }),
      }),
      settings: () => ({
        personalAgentEnabled: true,
        personalSources: ["github"],
        personalSessionsEphemeral: false,
        proactiveContentLogging: false,
        role: "",
      }),
      baseContext: () => ({}),
      createSession: () => "brief",
      appendEvent() {},
      ...services,
    } as unknown as Services,
    notify,
    onBrief() {},
    log() {},
  });
  return { agent, notify, change };
}

/**
 * Answers for the first id that begins a line of the prompt; other events get no verdict.
 */
const judged = async (prompt: string) =>
  `EVENT: ${/^github:\S+/m.exec(prompt)?.[0]} — interrupt 90 read 0.9 — Guests can't pay`;

test("an interrupt by the user's rule tells the reason alone; a brief that can't be kept is told, too", async () => {
  // Refuses a session that is kept, as a full disk would, so the agent has to ask again for an
  // ephemeral one.
  const createSession = vi.fn(({ ephemeral }: { ephemeral?: boolean }) => {
    if (!ephemeral) throw new Error("ENOSPC");
    return "brief";
  });
  const { agent, notify } = newAgent(judged, { createSession });
  await agent.scan();
  // The interrupt comes first because it is told while events are still being collected. The brief
  // links to the settings, as an ephemeral session is nothing to open later, and doesn't repeat
  // the interrupt.
  expect(notify.mock.calls.map(([{ kind, detail, link }]) => [kind, detail, link])).toEqual([
    ["PERSONAL_INTERRUPT", "Guests can't pay", ""],
    ["PERSONAL_BRIEF", "acme/shop#7: Old idea", "settings:proactive"],
  ]);
  agent.dispose();
});

test("a pull request in which much is said interrupts once a day, and is told once otherwise", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const { agent, notify, change } = newAgent(judged);
  const told = [];
  // Steps, not times of day: the scans happen 0, 1, 23 and 25 hours after the start. Those at 1
  // and 23 fall within a day of the first interrupt, the one at 25 doesn't.
  for (const hours of [0, 1, 22, 2]) {
    vi.setSystemTime(Date.now() + hours * 3_600_000);
    change();
    await agent.scan();
    // Taking the calls out leaves an empty list for the next scan.
    told.push(notify.mock.calls.splice(0).map(([{ kind }]) => kind));
  }
  expect(told).toEqual([["PERSONAL_INTERRUPT", "PERSONAL_BRIEF"], [], [], ["PERSONAL_INTERRUPT"]]);
  agent.dispose();
});

test("what the user knows from a brief, or put off, doesn't interrupt them", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  let verdict = "digest";
  // Reads `verdict` at each call, so that the test can change the model's mind between scans.
  const judge = async (prompt: string) => (await judged(prompt)).replace("interrupt", verdict);
  const { agent, notify, change } = newAgent(judge, {}, { gateThresholdDelta: -1 });
  const toldAfter = async (hours: number) => {
    vi.setSystemTime(Date.now() + hours * 3_600_000);
    await agent.scan();
    return notify.mock.calls.splice(0).map(([{ kind }]) => kind);
  };
  const items = () => {
    const { attention = [], quiet = [] } = agent.view().brief ?? {};
    return [...attention, ...quiet];
  };
  // Looks the id up in the current brief, since it changes with each change of the pull request.
  const answer = (given: "engaged" | "dismissed") =>
    agent.answerEvent(items().find(({ id }) => id.includes("review_requested"))?.id ?? "", given);
  // Number 7 is now both an open pull request and one in which something happened.
  change(2, { updatedAt: new Date().toISOString() });
  await toldAfter(0);
  // The user's own pull request is open, and something happened in it: that is one thing.
  expect(items().map(({ title }) => title)).toEqual([
    "acme/shop#2: Checkout fails (kim)",
    "acme/shop#7: Old idea (kim)",
  ]);
  answer("engaged");
  // From here on the review asked for is number 1, and this scan still judges it as "digest".
  change();
  await toldAfter(1);
  verdict = "interrupt";
  // Nothing has changed but the verdict: what the last brief held mustn't interrupt now.
  expect(await toldAfter(1)).toEqual([]);
  answer("dismissed");
  // A new event of the pull request that was put off; the answer covers the pull request, not just
  // that one event.
  change();
  expect(await toldAfter(1)).toEqual([]);
  // More than a day after the answer, a further change may interrupt again.
  vi.setSystemTime(Date.now() + 24 * 3_600_000);
  change();
  expect(await toldAfter(0)).toEqual(["PERSONAL_INTERRUPT"]);
  agent.dispose();
});

test("a scan that the end of the program cuts short tells nothing", async () => {
  const { agent, notify } = newAgent(
    (_, signal) =>
      new Promise((_, reject) => {
        // The listener has to be there before `dispose` runs, as it would miss an abort that had
        // already happened.
        signal?.addEventListener("abort", () => reject(signal.reason));
        agent.dispose();
      }),
  );
  // Has to resolve, too: an aborted scan is no error for its caller.
  await agent.scan();
  expect(notify).not.toHaveBeenCalled();
});
