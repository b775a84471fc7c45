/**
 * Looks every hour at what waits for the user and what happened to them, and tells it in a brief. What can't wait is told
 * at once. It runs no turns: it asks the model to judge, and its commands only read.
 */

import { join } from "node:path";
import type { NotificationItem } from "../../../../common/notifications.ts";
import type { EventAnswer, PersonalAgentView } from "../../../../common/personalAgent.ts";
import type { PersonalBrief } from "../../../../common/remote/remoteStatus.ts";
import type { StoredSettings } from "../../../../common/settings/settings.ts";
import { clipText, countOf } from "../../../../common/text/text.ts";
import type { RetentionPolicy } from "../../../core/sessions/retentionPolicy.ts";
import type { TurnServices } from "../../../turn/runners/turnServices.ts";
import { describeTurnError } from "../../../turn/state/turnErrorText.ts";
import { buildBriefPayload, type ScanResult } from "../brief/briefPayload.ts";
import { addressOf, unseenText } from "../brief/morningBrief.ts";
import { renderPrepared, runPrep } from "../brief/prep.ts";
import { createToldThings } from "../brief/toldThings.ts";
import { DecisionLog, type DecisionRecord } from "../decisions/decisionLog.ts";
import { type FixtureVerdict, replayFixtures } from "../decisions/replay.ts";
import { type TriageFixture, TriageFixtureStore } from "../decisions/triageFixtures.ts";
import { type EventEnvelope, thingOf } from "../events/eventEnvelope.ts";
import { createGithubSource } from "../events/githubSource.ts";
import { slackSourceFromEnv } from "../events/slackSource.ts";
import { TriageRuleStore } from "../rules/triageRuleStore.ts";
import { collectDiskPressure, collectOpenPrs, collectReadyIssues } from "../signals/scanCollectors.ts";
import { type Collected, collectSignals, type ScanSignal } from "../signals/scanSignals.ts";
import type { ScanTriage } from "../signals/scanTriage.ts";
import type { TriageDecision } from "../triage/triageDecision.ts";
import { createPersonalAnswers } from "./personalAnswers.ts";
import { personalCommand } from "./personalCommand.ts";
import { createPersonalEvents, type DecidedEvent, eventSignal, personalAttempts } from "./personalEvents.ts";
import { createPersonalScanRunner } from "./personalScanRunner.ts";
import { createPersonalTriage } from "./personalTriage.ts";

type PersonalSettings = Pick<
  StoredSettings,
  | "personalAgentEnabled"
  | "personalSources"
  | "personalSessionsEphemeral"
  | "proactiveContentLogging"
  | "role"
>;

export interface PersonalAgentOptions {
  /** Holds its decisions and the user's rules for them. */
  folder: string;
  retentionPolicy: RetentionPolicy;
  env: NodeJS.ProcessEnv;
  /**
   * Settings come through a function, so that a change by the user counts without a new agent.
   */
  services: Pick<TurnServices, "client" | "createSession" | "appendEvent" | "baseContext" | "home"> & {
    settings(): PersonalSettings;
  };
  notify(notice: Omit<NotificationItem, "id" | "ts">): void;
  /** There is a new brief, or more of it. */
  onBrief(): void;
  /** Tells the user's other devices. */
  publishBrief?(brief: PersonalBrief, options: { isInterrupt: boolean }): void;
  /** What is to become of the user's skills, by how they fared. */
  maintenanceProposals?(record: SkillRecord): readonly { proposalId: string; sentence: string }[];
  log(line: string): void;
}

/**
 * What proposals are drawn from: past decisions, the fixtures, and how the fixtures fare when they
 * are replayed against the present rules.
 */
export interface SkillRecord {
  decisions: DecisionRecord[];
  fixtures: TriageFixture[];
  fixtureVerdicts: FixtureVerdict[];
  now: number;
}

export interface PersonalAgent {
  /** Follows the user's choice. */
  syncPersonalAgent(): void;
  /** Also ends what runs. */
  dispose(): void;
  /** Null while another scan runs. */
  scan(): Promise<ScanResult | null>;
  personalBriefStatus(): PersonalBriefStatus;
  view(): PersonalAgentView;
  answerEvent(eventId: string, answer: EventAnswer): void;
  /** Makes a proposal a rule. */
  adoptRule(id: string): void;
  removeRule(id: string): void;
}

/** The last brief, for programs that ask; none of its text when its session keeps none. */
export type PersonalBriefStatus = { enabled: boolean } & (
  | { scanned: false }
  | {
      /**
       * An ephemeral brief has `ephemeral` set and lacks `sessionId` and `brief`; a kept one has
       * those two instead.
       */
      scanned: true;
      at: string;
      verdict: ScanTriage["verdict"];
      salient: { id: string; reason: string; title: string }[];
      signalCount: number;
      notes: string[];
      summary: string;
      ephemeral?: true;
      sessionId?: string;
      brief?: string;
    }
);

/**
 * A scan goes through collectPersonal, triageScan and deliverBrief, in the hands of the scan
 * runner. Collecting already has effects: it delivers interrupts and queues events for the prep
 * that follows the brief. The steps share `toldThings`, which keeps a thing from being told twice,
 * and `lastPersonalBrief`, from which the view and the status are made.
 */
export function createPersonalAgent(options: PersonalAgentOptions): PersonalAgent {
  const { folder, retentionPolicy, env, services, notify, onBrief, publishBrief, maintenanceProposals } =
    options;
  const now = Date.now;
  const log = (line: string) => options.log(`morvane-mivo: ${line}`);
  // Reaches the running commands and the model's judging alike. An aborted controller stays
  // aborted, so an agent can't be used again after `dispose`.
  const quit = new AbortController();
  const run = personalCommand(env, services.home, quit.signal);
  const decisionLog = new DecisionLog(folder, { retentionPolicy });
  const triageRuleStore = new TriageRuleStore(folder, { retentionPolicy });
  const triageFixtureStore = new TriageFixtureStore(folder, { retentionPolicy });
  const { triageEvents, triageScan } = createPersonalTriage({
    client: services.client,
    // A function, so the choice is read when it is needed. Unless content logging is on, the
    // judging runs as "no-content".
    personalPrivacy: () => (services.settings().proactiveContentLogging ? undefined : "no-content"),
    quit: quit.signal,
  });
  const toldThings = createToldThings(join(folder, "told.json"), retentionPolicy);
  // Kept in memory, so a proposal is noted once in this agent's life and may be noted again after
  // a restart.
  const announcedProposals = new Set<string>();
  const attempt = personalAttempts(log);
  // Filled by `onTold` while events are collected, and emptied by runQueuedPrep once their brief
  // is delivered.
  let personalPrepQueue: DecidedEvent[] = [];
  let skillProposals: string[] = [];
  // Null until the first brief is delivered. `prepared` starts empty and is filled in later, if at
  // all.
  let lastPersonalBrief: (ScanResult & { sessionId: string; ephemeral: boolean; prepared: string }) | null =
    null;

  function publish(found: Omit<ScanResult, "notes">, isInterrupt: boolean): void {
    // Gives nothing when there is nothing to send, and then no device is told.
    const brief = buildBriefPayload(found);
    if (brief) publishBrief?.(brief, { isInterrupt });
  }

  // Works during collecting, ahead of the brief. The bell and the remote publish are separate
  // attempts under names of their own, with the mark in `toldThings` set between them.
  function deliverInterrupt(event: EventEnvelope, { rationale }: TriageDecision): void {
    const signal = eventSignal(event, { rationale });
    attempt("interrupt bell delivery", () =>
      notify({
        kind: "PERSONAL_INTERRUPT",
        title: clipText(signal.title),
        detail: clipText(rationale),
        link: addressOf(signal),
        // Where nothing may be kept, nothing can be learned from an answer.
        ...(retentionPolicy.canPersist() && { eventId: signal.id }),
      }),
    );
    // The brief's notice needn't tell it again.
    toldThings.note(thingOf(signal.id), now());
    // Dressed up as the result of a scan with one signal, so that interrupts and briefs share the
    // same way to the other devices.
    const salient = [{ id: signal.id, reason: rationale }];
    attempt("interrupt remote publish", () =>
      publish(
        {
          signals: [signal],
          unseen: [],
          triage: { verdict: "salient", salient, notes: [] },
          brief: "",
          at: now(),
        },
        true,
      ),
    );
  }

  const collectEvents = createPersonalEvents({
    settings: services.settings,
    personalAdapters() {
      // Null unless the environment has both token and user id. GitHub gets no repositories here,
      // so of its events just those of pull requests are asked for.
      const slack = slackSourceFromEnv(env);
      return [createGithubSource(), ...(slack ? [slack] : [])];
    },
    run,
    now,
    log,
    decisionLog,
    triageRuleStore,
    triageEvents,
    deliverInterrupt,
    onTold: (event) => void personalPrepQueue.push(event),
  });

  async function collectPersonal(): Promise<Collected> {
    const tools = { run, now };
    const observed = await collectSignals([
      () => collectOpenPrs(tools),
      () => collectReadyIssues(tools),
      () => collectDiskPressure(tools),
    ]);
    // A failure here becomes a note, so that the open pull requests, issues and disk state already
    // observed still reach the brief.
    const happened = await collectEvents().catch(
      (error): Collected => ({
        signals: [],
        notes: [`event collection failed: ${describeTurnError(error)}`],
      }),
    );
    const unseen = [...(observed.unseen ?? []), ...(happened.unseen ?? [])];
    // An open pull request in which something happened is one thing, not two.
    const changed = new Set(happened.signals.map(({ id }) => thingOf(id)));
    // Where a place is named more than once in `unseen`, the first entry stays, with its reason.
    return {
      signals: [...observed.signals.filter(({ id }) => !changed.has(id)), ...happened.signals],
      notes: [...observed.notes, ...happened.notes, ...skillMaintenanceNotes()],
      // One missing program leaves several questions without an answer.
      unseen: unseen.filter(
        ({ place }, index) => unseen.findIndex((other) => other.place === place) === index,
      ),
    };
  }

  function skillMaintenanceNotes(): string[] {
    const notes: string[] = [];
    attempt("skill maintenance", () => {
      // Without anyone to make proposals, the stores needn't be read at all.
      if (!maintenanceProposals) return;
      const decisions = decisionLog.readDecisions();
      const fixtures = triageFixtureStore.list();
      const rules = triageRuleStore.list();
      const fixtureVerdicts =
        fixtures.length > 0 ? replayFixtures({ records: decisions, rules, fixtures }) : [];
      const record = { decisions, fixtures, fixtureVerdicts, now: now() };
      const proposals = maintenanceProposals(record);
      // Replaced as a whole, so the view shows the present proposals, including those announced
      // before, and loses those no longer made.
      skillProposals = proposals.map(({ sentence }) => sentence);
      for (const { proposalId, sentence } of proposals) {
        // The note belongs to the first time alone; otherwise each hourly brief would repeat the
        // proposal.
        if (!announcedProposals.has(proposalId)) {
          notes.push(`Zef proposes skill maintenance (say the word to take it): ${sentence}`);
        }
        announcedProposals.add(proposalId);
      }
    });
    return notes;
  }

  /** The session keeps nothing where nothing may be kept, or when the disk is full: just then the brief matters. */
  function newSession(): { sessionId: string; ephemeral: boolean } {
    const meta = { personal: true, unattended: true };
    const create = (ephemeral: boolean) => ({
      sessionId: services.createSession({ context: services.baseContext(), meta, ephemeral }),
      ephemeral,
    });
    // Both must agree: the retention policy has to permit it, and the setting has to be exactly
    // false. A setting that is missing means ephemeral.
    const isKept = retentionPolicy.canPersist() && services.settings().personalSessionsEphemeral === false;
    try {
      return create(!isKept);
    } catch (error) {
      log(`personal brief not kept: ${describeTurnError(error)}`);
      // Now without keeping anything. If this fails as well, the error goes on to the caller, and
      // no brief is delivered.
      return create(true);
    }
  }

  // The session comes first, as the notice links to it and the prep is added to it. The notice
  // speaks of news alone, while the session, the view and the other devices get the full result.
  async function deliverBrief(result: ScanResult): Promise<void> {
    // What the end of the program cut short would read as if all were quiet.
    if (quit.signal.aborted) return;
    const { sessionId, ephemeral } = newSession();
    const prompt = "Personal brief (scheduled scan)";
    services.appendEvent(sessionId, { type: "user_prompt", text: prompt, unattended: true });
    services.appendEvent(sessionId, { type: "assistant_done", text: result.brief, quoted: true });
    // Has to be set before the prep starts, which finds its brief again by the session's id.
    lastPersonalBrief = { ...result, sessionId, ephemeral, prepared: "" };
    const news = newsOf(result);
    const count = news.triage.salient.length;
    // Without news there is no notice, though the brief itself is still written and shown.
    if (count + news.unseen.length > 0) {
      const what = count > 0 ? `${countOf(count, "thing")} worth a look` : "something couldn't be looked at";
      notify({
        kind: "PERSONAL_BRIEF",
        title: `Personal brief: ${what}`,
        detail: briefSummary(news),
        link: ephemeral ? "settings:proactive" : `session:${sessionId}`,
      });
    }
    attempt("brief remote publish", () => publish(result, false));
    onBrief();
    // Nobody waits for it.
    void runQueuedPrep(sessionId);
  }

  /** What wasn't told before. */
  function newsOf(result: ScanResult): ScanResult {
    // Compares by thing rather than by event, so a pull request that changes again isn't news
    // again, while one that has gone stale gets a key of its own: `stale pr:acme/shop#7` beside
    // `pr:acme/shop#7`.
    const { signals, unseen, triage } = result;
    // A pull request that was told as an open one is news when it has gone stale.
    const stale = new Set(signals.filter(({ kind }) => kind === "stale-pr").map(({ id }) => id));
    const keyOf = ({ id }: { id: string }) => (stale.has(id) ? `stale ${id}` : thingOf(id));
    // The prefix keeps a place such as "GitHub" from being mixed up with the key of a thing.
    const places = unseen.map(({ place }) => `unseen ${place}`);
    // The first list is what this brief would tell, the second what the scan found in total,
    // salient or not.
    const news = toldThings.newsOf(
      [...triage.salient.map(keyOf), ...places],
      [...signals.map(keyOf), ...places],
      now(),
    );
    attempt("notices", toldThings.save);
    // `signals` stays complete, since briefSummary looks up titles in it and counts it.
    return {
      ...result,
      unseen: unseen.filter(({ place }) => news.has(`unseen ${place}`)),
      triage: { ...triage, salient: triage.salient.filter((entry) => news.has(keyOf(entry))) },
    };
  }

  /** Adds to the brief what the user will want to see of its events. */
  async function runQueuedPrep(sessionId: string): Promise<void> {
    // Taken over and emptied before anything is awaited. Events that a later scan queues meanwhile
    // wait for their own brief, and none is prepared twice.
    const tasks = personalPrepQueue;
    personalPrepQueue = [];
    for (const { decisionId } of tasks) {
      attempt("prep outcome", () =>
        decisionLog.updateOutcome(decisionId, { prepUsed: false }, { now: now() }),
      );
    }
    // The results know events by id; an event without a title is called by its kind.
    const titles = new Map(
      tasks.map(({ envelope: { eventId, subject, kind } }) => [eventId, subject.title || kind]),
    );
    const results = await runPrep(tasks, { run, now });
    // Commands that the end of the program cut short would stand there as failures.
    if (quit.signal.aborted) return;
    const text = renderPrepared(results, (eventId) => titles.get(eventId) ?? eventId);
    if (!text) return;
    attempt("prep", () => services.appendEvent(sessionId, { type: "assistant_done", text, quoted: true }));
    // Another scan may have delivered a newer brief in the meantime. The text then still belongs
    // to its old session, but mustn't show up beside the new brief.
    if (lastPersonalBrief?.sessionId === sessionId) lastPersonalBrief.prepared = text;
    onBrief();
  }

  const personalScanRunner = createPersonalScanRunner({
    collect: collectPersonal,
    triage: triageScan,
    deliver: deliverBrief,
    log,
  });
  // `view` is set apart because it needs the last brief and the proposals, which live here. The
  // other answers are handed through, except that answerEvent is wrapped below.
  const { view, ...answers } = createPersonalAnswers({ decisionLog, triageRuleStore, now });
  // Must be exactly true, so a missing setting leaves the agent off.
  const isEnabled = () => services.settings().personalAgentEnabled === true;

  return {
    syncPersonalAgent: () => (isEnabled() ? personalScanRunner.start() : personalScanRunner.stop()),
    // Stops the schedule first, then aborts what is under way; deliverBrief and the prep look at
    // the signal and tell nothing more.
    dispose() {
      personalScanRunner.stop();
      quit.abort();
    },
    scan: personalScanRunner.scan,
    ...answers,
    // Stands after the spread, so that it takes the place of the plain one. What the user has
    // answered counts as told, and later changes of the same thing aren't news because of it.
    answerEvent(eventId, answer) {
      toldThings.note(thingOf(eventId), now());
      answers.answerEvent(eventId, answer);
    },
    view: () => view(lastPersonalBrief, skillProposals),
    personalBriefStatus() {
      if (!lastPersonalBrief) return { enabled: isEnabled(), scanned: false };
      const { signals, triage, notes, at, brief, sessionId, ephemeral } = lastPersonalBrief;
      return {
        enabled: isEnabled(),
        scanned: true,
        at: new Date(at).toISOString(),
        verdict: triage.verdict,
        salient: triage.salient.map((entry) => ({ ...entry, title: titleOf(entry.id, signals) })),
        signalCount: signals.length,
        notes,
        summary: briefSummary(lastPersonalBrief),
        ...(ephemeral ? { ephemeral } : { sessionId, brief }),
      };
    },
  };
}

function titleOf(id: string, signals: readonly ScanSignal[]): string {
  // Empty for an id without a signal; briefSummary then shows the id itself.
  return signals.find((signal) => signal.id === id)?.title ?? "";
}

function briefSummary({ signals, unseen, triage: { salient } }: ScanResult): string {
  // Unseen places are named just when nothing is salient, and they come before "All quiet", which
  // would be untrue if a place couldn't be looked at.
  if (salient.length === 0 && unseen.length > 0) return clipText(unseen.map(unseenText).join(" · "));
  if (salient.length === 0)
    return `All quiet: ${countOf(signals.length, "signal")} scanned, nothing needs you.`;
  return clipText(salient.map(({ id }) => titleOf(id, signals) || id).join(" · "));
}
