/** The rules as a person reads them. */
import {
  canonicalPattern,
  compareRules,
  type RuleEffect,
  type RulePattern,
  ruleTiers,
  type TriageRule,
} from "./triageRules.ts";

export function renderRules(rules: readonly TriageRule[]): string {
  return ruleTiers
    .flatMap((tier) => {
      const lines = rules
        .filter((rule) => rule.tier === tier)
        .sort(compareRules)
        .map(
          ({ id, origin, pattern, effect }) =>
            `  ${id} [${origin}] ${renderRulePattern(pattern)} -> ${renderRuleEffect(effect)}`,
        );
      return [`${tier} (${lines.length})`, ...(lines.length > 0 ? lines : ["  (none)"])];
    })
    .join("\n");
}

export function renderRulePattern(pattern: RulePattern): string {
  return canonicalPattern(pattern).replaceAll("&", ", ") || "(any event)";
}

export function renderRuleEffect(effect: RuleEffect): string {
  const { classOverride, urgencyFloor, urgencyCeil, gateThresholdDelta: delta } = effect;
  const parts = [
    classOverride && `class=${classOverride}`,
    urgencyFloor !== undefined && `urgency>=${urgencyFloor}`,
    urgencyCeil !== undefined && `urgency<=${urgencyCeil}`,
    delta !== undefined && `gate${delta < 0 ? "" : "+"}${delta}`,
  ];
  return parts.filter(Boolean).join(", ") || "(no effect)";
}
