/** Something that happened to the user, whatever service told of it. */
import { isRecord, recordOf, trimmed, type UnknownRecord } from "../../../../common/records.ts";

export const relationships = ["teammate", "bot", "external"] as const;
export type Relationship = (typeof relationships)[number];

export interface EventEnvelope {
  /** The same each time that the source tells of it; without blanks. */
  eventId: string;
  source: string;
  kind: string;
  ts: number;
  actor: { id: string; display: string; relationship: Relationship };
  subject: { id: string; title: string; url: string };
  text: string;
  /** As the service told it; empty when that is too long. */
  structured: UnknownRecord;
  threadId: string;
}

const serviceNames: Readonly<Record<string, string>> = { github: "GitHub", slack: "Slack" };

/** How people call a source. */
export const serviceName = (source: string) => serviceNames[source] ?? source;

/** What an event is about, by its id: a pull request stays the same one, though each change of it is a new event. */
export function thingOf(eventId: string): string {
  return eventId.replace(/^github:pull_request\.\w+:(.+)@\d+$/, "pr:$1");
}

/** Where nothing could be looked at, and why. */
export interface Unseen {
  place: string;
  reason: string;
}

/** What a service answers to a program that is asked for it. */
export type RunCommand = (program: string, args: readonly string[]) => Promise<string>;

export interface EventSource {
  name: string;
  /** What becomes of its events when nobody can judge them. */
  triagePrior: "silent" | "digest" | "interrupt";
  /** Events that are still to be normalised. */
  poll(tools: { run: RunCommand; now: () => number }): Promise<unknown[]>;
}

const maxStructuredCharacters = 32_768;

/** Null for what can't be told apart from other events. */
export function normalizeEventEnvelope(raw: unknown, now: () => number): EventEnvelope | null {
  if (!isRecord(raw)) return null;
  const [eventId, source, kind] = [
    clipField(trimmed(raw.eventId).replace(/\s+/g, "_"), 256),
    clipField(raw.source, 64),
    clipField(raw.kind, 128),
  ];
  if (!eventId || !source || !kind) return null;
  const [actor, subject] = [recordOf(raw.actor), recordOf(raw.subject)];
  return {
    eventId,
    source,
    kind,
    ts: typeof raw.ts === "number" && Number.isFinite(raw.ts) && raw.ts > 0 ? raw.ts : now(),
    actor: {
      id: clipField(actor.id, 256),
      display: onOneLine(actor.display, 200),
      relationship: relationships.find((known) => known === actor.relationship) ?? "external",
    },
    subject: {
      id: clipField(subject.id, 256),
      title: onOneLine(subject.title),
      url: clipField(subject.url, 2048),
    },
    text: clipField(raw.text, 20_000),
    structured: isRecord(raw.structured) && fitsStructured(raw.structured) ? raw.structured : {},
    threadId: clipField(raw.threadId, 256),
  };
}

export function fitsStructured(value: unknown): boolean {
  try {
    return JSON.stringify(value).length <= maxStructuredCharacters;
  } catch {
    return false;
  }
}

function clipField(value: unknown, most: number): string {
  return trimmed(value).slice(0, most);
}

/** Where events are listed, each line is one. Joiners stay: emoji and many scripts are written with them. */
export function onOneLine(value: unknown, most = 500): string {
  return trimmed(value)
    .replace(/[\s\p{Cc}\u202a-\u202e\u2066-\u2069]+/gu, " ")
    .trim()
    .slice(0, most);
}

/** What several questions to one service found. Fails only when none was answered. */
export async function eventsOfProbes(
  source: string,
  probes: readonly Promise<unknown[]>[],
): Promise<unknown[]> {
  const answers = await Promise.allSettled(probes);
  const reasons = answers.flatMap((answer) => (answer.status === "rejected" ? [answer.reason] : []));
  if (reasons.length === probes.length) {
    throw new Error(`${source}: every probe failed: ${reasons[0]}`, { cause: reasons[0] });
  }
  return answers.flatMap((answer) => (answer.status === "fulfilled" ? answer.value : []));
}
