/** The user's rules for events, in a file that may be written by hand. */
import { randomUUID } from "node:crypto";
import { join } from "node:path";
import { isRecord } from "../../../../common/records.ts";
import { readJsonFile, takeJsonFile, writeJsonFile } from "../../../core/files/jsonFile.ts";
import { RetentionPolicy } from "../../../core/sessions/retentionPolicy.ts";
import type { EventEnvelope } from "../events/eventEnvelope.ts";
import { renderRules } from "./ruleTexts.ts";
import {
  canonicalPattern,
  compareRules,
  isEmpty,
  normalizeRule,
  normalizeRuleEffect,
  normalizeRulePattern,
  type ResolvedRules,
  resolveRules,
  ruleTiers,
  type TriageRule,
} from "./triageRules.ts";

export interface PersonalStoreOptions {
  retentionPolicy?: RetentionPolicy;
  id?: () => string;
}

/**
 * A caller may bring its own id; the times are set by the store.
 */
export type RuleCandidate = Omit<TriageRule, "id" | "createdAt" | "updatedAt"> & { id?: string };
/**
 * Id, origin and creation time can't be patched, so an update leaves them as they were.
 */
export type RulePatch = Partial<Pick<TriageRule, "tier" | "pattern" | "effect" | "evidenceDecisionIds">>;

export type AddedRule =
  | { ok: true; rule: TriageRule }
  | { ok: false; reason: "empty-effect"; message: string }
  | { ok: false; reason: "shadows-stated-rule"; conflictingRuleId: string; message: string };

/** While nothing may be kept on the disk, rules count until the program ends. */
export class TriageRuleStore {
  readonly #path: string;
  readonly #policy: RetentionPolicy;
  readonly #newId: () => string;
  #rules: TriageRule[] = [];
  /**
   * Stays false while the policy forbids keeping anything, so the file is read at the first call
   * after that changes.
   */
  #isRead = false;

  constructor(
    folder: string,
    { retentionPolicy = new RetentionPolicy(), id = randomUUID }: PersonalStoreOptions = {},
  ) {
    this.#path = join(folder, "rules.json");
    this.#policy = retentionPolicy;
    this.#newId = id;
  }

  /** Read once, as soon as that is allowed. */
  load(): readonly TriageRule[] {
    if (!this.#isRead && this.#policy.canPersist()) {
      this.#isRead = true;
      const stored = storedRules(readJsonFile(this.#path)) ?? [];
      // Entries that normalizeRule rejects are left out. Rules added before the file could be read
      // are kept, behind those from the file.
      this.#rules = [...stored.flatMap((rule) => normalizeRule(rule) ?? []), ...this.#rules];
    }
    return this.#rules;
  }

  list(): TriageRule[] {
    // Sorts a copy, as load hands out the store's own array.
    return this.load().toSorted(compareRules);
  }

  addRule(candidate: RuleCandidate, { now = Date.now() } = {}): AddedRule {
    const { id = this.#newId(), tier, origin, evidenceDecisionIds = [] } = candidate;
    const pattern = normalizeRulePattern(candidate.pattern);
    const effect = normalizeRuleEffect(candidate.effect);
    if (isEmpty(effect)) return { ok: false, reason: "empty-effect", message: "rule sets no effect field" };
    // Compared in canonical form, so the order of fields and spaces around values make no
    // difference.
    const stated = this.load().find(
      (rule) => rule.tier === "stated" && canonicalPattern(rule.pattern) === canonicalPattern(pattern),
    );
    // Either sign is enough: an inferred origin or the learned tier. A rule from the user in
    // another tier may share the pattern with a stated one.
    if (stated && (origin === "inferred" || tier === "learned")) {
      const message = `an inferred rule may not shadow stated rule ${stated.id} on the same pattern`;
      return { ok: false, reason: "shadows-stated-rule", conflictingRuleId: stated.id, message };
    }
    // Without evidence this is false, and spreading false adds no field.
    const evidence = evidenceDecisionIds.length > 0 && { evidenceDecisionIds: [...evidenceDecisionIds] };
    const rule = { id, tier, pattern, effect, origin, createdAt: now, updatedAt: now, ...evidence };
    this.#save([...this.load(), rule]);
    return { ok: true, rule };
  }

  /** Null when there is no such rule. */
  updateRule(id: string, patch: RulePatch, { now = Date.now() } = {}): TriageRule | null {
    return this.#change(id, (rule) => {
      // The patch goes over the old effect field by field: a ceiling of 20 leaves a class of
      // "silent" in place. A patched field that isn't valid drops out, and if no field remains the
      // old effect is kept.
      const effect = normalizeRuleEffect({ ...rule.effect, ...patch.effect });
      return {
        ...rule,
        ...(patch.tier && ruleTiers.includes(patch.tier) && { tier: patch.tier }),
        ...(patch.pattern && { pattern: normalizeRulePattern(patch.pattern) }),
        ...(!isEmpty(effect) && { effect }),
        ...(patch.evidenceDecisionIds && { evidenceDecisionIds: [...patch.evidenceDecisionIds] }),
        updatedAt: now,
      };
    });
  }

  removeRule(id: string): boolean {
    const rule = this.load().find((known) => known.id === id);
    // Filters by identity, so just the rule that was found goes, even if another has the same id.
    if (rule) this.#save(this.load().filter((known) => known !== rule));
    return rule !== undefined;
  }

  /** The user agreed to what was learned. */
  confirmRule(id: string, { now = Date.now() } = {}): TriageRule | null {
    // Handing back the same object tells #change that there is nothing to save, so confirming
    // twice doesn't touch updatedAt.
    return this.#change(id, (rule) =>
      rule.tier === "learned" ? { ...rule, tier: "confirmed", updatedAt: now } : rule,
    );
  }

  resolveRules(event: EventEnvelope): ResolvedRules {
    return resolveRules(this.load(), event);
  }

  render(): string {
    return renderRules(this.load());
  }

  /**
   * The change must return a new object for a real change and the given one for none; it must not
   * alter the rule in place, or the change would go unsaved.
   */
  #change(id: string, change: (rule: TriageRule) => TriageRule): TriageRule | null {
    const rule = this.load().find((known) => known.id === id);
    if (!rule) return null;
    const changed = change(rule);
    if (changed !== rule) this.#save(this.load().map((known) => (known === rule ? changed : known)));
    return changed;
  }

  /**
   * Expects a list built from load(). Otherwise rules in the file that weren't read yet would be
   * overwritten.
   */
  #save(rules: TriageRule[]): void {
    if (this.#policy.canPersist()) {
      // What the user wrote wrongly isn't lost with the first change.
      takeJsonFile(this.#path, (value) => {
        const stored = storedRules(value);
        // One unreadable rule is enough to give undefined for the whole file.
        return stored?.every(normalizeRule) ? stored : undefined;
      });
      writeJsonFile(this.#path, { version: 1, rules });
    }
    // Set after the writing: if that throws, the rules in memory stay as they were.
    this.#rules = rules;
  }
}

/**
 * Undefined for a document of another shape, which differs from an empty list of rules.
 */
function storedRules(document: unknown): unknown[] | undefined {
  return isRecord(document) && Array.isArray(document.rules) ? document.rules : undefined;
}
