import { linesOf } from "./settingsForm.ts";

export interface RuleChanges {
  added: string[];
  removed: string[];
}

/** Tells what was changed in the box of command rules; other windows add rules as well, which stay. */
export function trackedRules() {
  /** Stood in the box at first. */
  let first: readonly string[] = [];
  /** All that it ever held. */
  const known = new Set<string>();

  return {
    read(stored: readonly string[]): void {
      first = stored;
      for (const rule of stored) known.add(rule);
    },

    /** Each save tells all of it, should one have failed. */
    changes(text: string): RuleChanges {
      const rules = linesOf(text);
      for (const rule of rules) known.add(rule);
      // One that is gone and comes back is new.
      first = first.filter((rule) => rules.includes(rule));
      return {
        added: rules.filter((rule) => !first.includes(rule)),
        removed: [...known].filter((rule) => !rules.includes(rule)),
      };
    },
  };
}
