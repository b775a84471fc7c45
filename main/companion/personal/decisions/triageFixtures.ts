/** Decisions of which it is known how they should come out. */
import { randomUUID } from "node:crypto";
import { clamp, recordOf, textOf, type UnknownRecord } from "../../../../common/records.ts";
import type { PersonalStoreOptions } from "../rules/triageRuleStore.ts";
import { isTriageClass, type TriageClass } from "../triage/triageDecision.ts";
import { PersonalLog } from "./personalLog.ts";

export interface ExpectedDecision {
  class: TriageClass;
  /**
   * Both bounds are inclusive and lie in 0 to 100 once normalizeExpected has run; a missing one
   * sets no bound.
   */
  urgencyMin?: number;
  urgencyMax?: number;
}

export interface TriageFixture {
  fixtureId: string;
  /** "negative": it came out wrongly once. */
  kind: "expected" | "negative";
  decisionId: string;
  eventId: string;
  createdAt: number;
  expected: ExpectedDecision;
  /** The skill that it is held against. */
  skillId?: string;
  note?: string;
}

export type NewFixture = Omit<TriageFixture, "fixtureId" | "createdAt">;

/**
 * Adding and removing both append a row, and list works out from the rows what is left.
 */
export class TriageFixtureStore {
  readonly #rows: PersonalLog;
  readonly #newId: () => string;

  constructor(folder: string, { retentionPolicy, id = randomUUID }: PersonalStoreOptions = {}) {
    this.#rows = new PersonalLog(folder, "fixtures.jsonl", retentionPolicy);
    this.#newId = id;
  }

  addFixture(
    { kind, decisionId, eventId, expected, skillId, note }: NewFixture,
    { now = Date.now() } = {},
  ): TriageFixture {
    // The expectation is normalized before it is written, so the caller gets back the corrected
    // bounds. An empty skillId or note is left out altogether.
    const fixture = {
      fixtureId: this.#newId(),
      kind,
      decisionId,
      eventId,
      createdAt: now,
      expected: normalizeExpected(expected),
      ...(skillId && { skillId }),
      ...(note && { note }),
    };
    this.#rows.append({ row: "fixture", ...fixture });
    return fixture;
  }

  removeFixture(fixtureId: string, { now = Date.now() } = {}): boolean {
    // False for an id that is unknown or already removed, and then no tombstone is written.
    if (!this.list().some((fixture) => fixture.fixtureId === fixtureId)) return false;
    this.#rows.append({ row: "tombstone", fixtureId, ts: now });
    return true;
  }

  list(): TriageFixture[] {
    // Rows are applied in the order of the file: a later fixture with the same id replaces the
    // earlier one, and a tombstone removes only what came before it. Fixture rows that can't be
    // used are skipped.
    const fixtures = new Map<unknown, TriageFixture>();
    for (const row of this.#rows.read()) {
      const fixture = row.row === "fixture" ? normalizeFixture(row) : null;
      if (fixture) fixtures.set(fixture.fixtureId, fixture);
      else if (row.row === "tombstone") fixtures.delete(row.fixtureId);
    }
    return [...fixtures.values()];
  }
}

export function normalizeFixture(row: UnknownRecord): TriageFixture | null {
  // Anything but a string becomes empty, so the check below turns away missing and wrongly typed
  // ids alike.
  const [fixtureId, decisionId, skillId, note] = [row.fixtureId, row.decisionId, row.skillId, row.note].map(
    (value) => (typeof value === "string" ? value : ""),
  );
  const { kind, createdAt } = row;
  // Only the two ids and the kind are required; a missing time becomes 0.
  if (!fixtureId || !decisionId || (kind !== "expected" && kind !== "negative")) return null;
  return {
    fixtureId,
    kind,
    decisionId,
    eventId: textOf(row.eventId),
    createdAt: typeof createdAt === "number" ? createdAt : 0,
    expected: normalizeExpected(row.expected),
    ...(skillId && { skillId }),
    ...(note && { note }),
  };
}

export function normalizeExpected(value: unknown, otherwise: TriageClass = "silent"): ExpectedDecision {
  const given = recordOf(value);
  // 49.6 becomes 50 and 130 becomes 100, while the text "50" gives no bound.
  const bound = (limit: unknown) =>
    typeof limit === "number" ? clamp(Math.round(limit), 0, 100) : undefined;
  const bounds = [bound(given.urgencyMin), bound(given.urgencyMax)] as const;
  // A floor of 80 with a ceiling of 20 becomes 20..80, as no urgency could meet the bounds
  // otherwise.
  const [min, max] =
    bounds[0] !== undefined && bounds[1] !== undefined && bounds[0] > bounds[1]
      ? [bounds[1], bounds[0]]
      : bounds;
  // An unknown class becomes the given default, "silent" unless the caller names another.
  return {
    class: isTriageClass(given.class) ? given.class : otherwise,
    ...(min !== undefined && { urgencyMin: min }),
    ...(max !== undefined && { urgencyMax: max }),
  };
}
