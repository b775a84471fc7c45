/** Remembers what the user was told of, so that a notice brings only news. */
import { recordOf } from "../../../../common/records.ts";
import { readJsonFile, writeJsonFile } from "../../../core/files/jsonFile.ts";
import type { RetentionPolicy } from "../../../core/sessions/retentionPolicy.ts";

/** What comes back after that is news again, such as a disk that is full once more. */
const forgottenAfterMs = 24 * 3_600_000;

export function createToldThings(path: string, policy: RetentionPolicy) {
  /** When each thing was last seen. */
  let told: Map<string, number> | undefined;

  function load(): Map<string, number> {
    const stored = policy.canPersist() ? Object.entries(recordOf(readJsonFile(path))) : [];
    return new Map(stored.filter((entry): entry is [string, number] => typeof entry[1] === "number"));
  }

  return {
    /** The user knows it already. */
    note(thing: string, now: number): void {
      told ??= load();
      told.set(thing, now);
    },
    /** Of the things worth telling, those that the user doesn't know yet; they count as told from now on. */
    newsOf(worthTelling: readonly string[], allThere: readonly string[], now: number): Set<string> {
      told ??= load();
      for (const [thing, seenAt] of told) {
        if (allThere.includes(thing)) told.set(thing, now);
        else if (seenAt < now - forgottenAfterMs) told.delete(thing);
      }
      const known = told;
      const news = new Set(worthTelling.filter((thing) => !known.has(thing)));
      for (const thing of news) told.set(thing, now);
      return news;
    },
    save(): void {
      if (told && policy.canPersist()) writeJsonFile(path, Object.fromEntries(told));
    },
  };
}
