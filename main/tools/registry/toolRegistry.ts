/**
 * The tools of one turn. Definitions also come from connectors and users, so every field may be missing or odd and
 * then counts as its default.
 */

import { textOf } from "../../../common/records.ts";
import { fenceToolOutput } from "../../../common/text/fences.ts";
import { cleanText, elideShort } from "../../../common/text/text.ts";
import type { Assessment, AssessmentContext, AvailabilityEnv } from "../../../common/tools/toolAssessment.ts";
import {
  type ActivityKind,
  activityKinds,
  resultSucceeded,
  type ToolArguments,
  type ToolDefinition,
  type ToolResult,
} from "../../../common/tools/toolDefinition.ts";
import {
  absentToolAssessment,
  absentToolAvailability,
  type ToolDescription,
  type ToolRegistry,
} from "../../../common/tools/toolRegistry.ts";
import { normalizeRequires } from "../../../common/tools/toolRequirements.ts";
import { normalizeTrust } from "../../../common/tools/trust.ts";
import { toolRemedy } from "../../safety/pack/safetyPack.ts";
import { checkRequirements } from "./requirements.ts";
import { effectOf, maxTier, tierOf } from "./toolLevels.ts";
import { toolVersion } from "./toolVersion.ts";

/**
 * Names are checked while the registry is built, so a bad list fails here and not in the middle of
 * a turn. The Map keeps the order of the definitions, which wire, names and covering pass on.
 */
export function createToolRegistry(definitions: readonly ToolDefinition[]): ToolRegistry {
  const tools = new Map<string, ToolDefinition>();
  for (const tool of definitions) {
    if (!tool.name) throw new Error("registry: every tool needs a name");
    if (tools.has(tool.name)) throw new Error(`registry: duplicate tool "${tool.name}"`);
    // The wrapped tool is the one stored, so get and assess both give the shortened summary.
    tools.set(tool.name, withShortSummary(tool));
  }

  return {
    // Exclusion beats inclusion, and include matters only for tools with enabled set to false. A
    // missing enabled counts as enabled.
    wire: ({ include = [], exclude = [], env } = {}) =>
      [...tools.values()]
        .filter(
          ({ name, enabled }) => !exclude.includes(name) && (enabled !== false || include.includes(name)),
        )
        .map((tool) => ({ type: "function", function: { name: tool.name, ...offeredIn(env, tool) } })),
    // A new Set for each call, so a caller may change it without touching the registry.
    names: () => new Set(tools.keys()),
    has: (name) => tools.has(name),
    get: (name) => tools.get(name),
    stopSemantics(name) {
      const stop = tools.get(name)?.stop;
      // Unknown words and unknown tools both end up as "cancel".
      return stop === "interrupt" || stop === "abandon" ? stop : "cancel";
    },
    describe(name) {
      const tool = tools.get(name);
      return tool ? describeTool(tool) : null;
    },
    covering: (wanted) =>
      [...tools.values()].flatMap((tool) => {
        // Looking the kind up among those provided, instead of reading provides directly, leaves
        // out entries without a usable argsFor.
        const capability =
          tool.enabled === false ? undefined : providedKinds(tool).find((kind) => kind === wanted);
        const provision = capability && tool.provides?.[capability];
        return provision ? [{ tool: tool.name, capability, provision }] : [];
      }),
    availability(name, env) {
      const tool = tools.get(name);
      // An unknown name gets an answer that says so, and no exception; assess does the same.
      return tool ? checkRequirements(tool, env) : absentToolAvailability(unknownText(name));
    },
    assess(name, args, context) {
      const tool = tools.get(name);
      return tool ? assessCall(tool, args, context) : absentToolAssessment(name, unknownText(name));
    },
    render: (name, result) => renderResult(name, tools.get(name), result),
  };
}

/** One short line for events and approval cards. An argument that the tool can't put into words must not end a turn. */
function withShortSummary(tool: ToolDefinition): ToolDefinition {
  const { name, summarize } = tool;
  if (!summarize) return tool;
  return {
    ...tool,
    // Catches what the tool's own function throws, for instance when an argument is an object that
    // has no text. The name also goes to elideShort, to stand in for a blank summary.
    summarize(args) {
      try {
        return elideShort(summarize(args), name);
      } catch {
        return name;
      }
    },
  };
}

/** What the model reads of a tool. One that can't run here takes no arguments. */
function offeredIn(env: AvailabilityEnv | undefined, { parameters, ...tool }: ToolDefinition) {
  const description = textOf(tool.description);
  // Without an environment nothing is checked and the tool is offered as it is.
  const availability = env && checkRequirements(tool, env);
  if (!availability || availability.available) return { description, parameters };
  const reason = cleanText(availability.reason, "it cannot run in this environment");
  const notice = `[unavailable here — ${reason}. A call will not run; tell the user what is missing instead.]`;
  // The notice goes before the description so that the model reads it first. The empty schema
  // replaces parameters that would only invite a call.
  return { description: `${notice} ${description}`.trim(), parameters: { type: "object", properties: {} } };
}

function describeTool(tool: ToolDefinition): ToolDescription {
  const { name, requires, surface, effects, curatable, shell, cost, category, approvalShape } = tool;
  // Only known values pass and the rest become defaults: a cost of "free" turns into "moderate".
  // approvalShape is left out altogether unless it is a text or a function.
  return {
    name,
    requires: normalizeRequires(requires),
    surface: surface === "any" ? "any" : "desktop",
    effects: Array.isArray(effects) ? effects.filter((effect) => typeof effect === "string") : [],
    effect: effectOf(tool),
    curatable: curatable === true,
    shell: shell === true,
    cost: cost === "cheap" || cost === "heavy" ? cost : "moderate",
    category: textOf(category).trim() || "Other",
    version: toolVersion(tool),
    provides: providedKinds(tool),
    ...((typeof approvalShape === "string" || typeof approvalShape === "function") && { approvalShape }),
  };
}

function providedKinds({ provides }: ToolDefinition): ActivityKind[] {
  // Goes through the known kinds and not through the tool's keys, so invented kinds drop out and
  // the order is the same for each tool.
  return activityKinds.filter((kind) => typeof provides?.[kind]?.argsFor === "function");
}

function assessCall(tool: ToolDefinition, args: ToolArguments, context: AssessmentContext): Assessment {
  const { name } = tool;
  // No classify, or one that returns nothing, counts as "safe", which leaves the tool's own tier
  // in force.
  const answer = tool.classify?.(args, context) ?? "safe";
  const found = typeof answer === "string" ? { tier: answer } : answer;
  // The effect also limits readOnly below: a tool may call itself read-only, but this holds only
  // for the effects "read" and "network".
  const effect = effectOf(tool);
  const floor = tierOf(tool.tier);
  // The higher of the two tiers wins. A "safe" tool with a "danger" call becomes "danger" and is
  // escalated; a "prompt" tool with a "safe" call stays "prompt" and isn't.
  const tier = maxTier(floor, found.tier);
  // If the answer has the field at all, it replaces the tool's own claim, so a call can take back
  // readOnly for itself.
  const declaredReadOnly = "readOnly" in found ? found.readOnly : tool.readOnly;
  return {
    name,
    tier,
    floor,
    effect,
    danger: tier === "danger" || isSet(found.danger),
    escalated: tier !== floor,
    sensitive: isSet(found.sensitive),
    reason: typeof found.reason === "string" ? found.reason : null,
    decision: tier === "safe" ? "auto" : "ask",
    summary: tool.summarize?.(args) ?? name,
    readOnly: declaredReadOnly === true && (effect === "read" || effect === "network"),
    reachesNetwork: tool.reachesNetwork === true || effect === "network",
    trust: normalizeTrust(tool.trust ?? tool.mcp?.trust),
  };
}

/** A flag of a tool that isn't ours counts in every form but the plain no. */
function isSet(flag: unknown): boolean {
  // So 0 and the text "no" count as set, which a plain truth test would treat differently for 0.
  return flag !== undefined && flag !== null && flag !== false;
}

function unknownText(name: string): string {
  return `unknown tool "${name}"`;
}

function renderResult(name: string, tool: ToolDefinition | undefined, result: ToolResult): string {
  // An unknown tool is rendered too, with the default text under the name that was called.
  const text = tool?.render ? tool.render(result) : defaultText(name, result);
  // Connector tools look for advice on their own.
  if (tool?.mcp || resultSucceeded(result)) return text;
  // Error and output are searched together, because a tool may tell the cause in either of them.
  const failure = [result.error, result.output].filter((part) => typeof part === "string").join("\n");
  const remedy = cleanText(toolRemedy(name, failure));
  return remedy ? `${text}\n\n${remedy}`.trim() : text;
}

function defaultText(name: string, { tool, output }: ToolResult): string {
  // The result may name another tool as its author; the called name is used only when it names
  // none.
  const author = cleanText(tool || name);
  return fenceToolOutput(`[${author}]`, { author, text: output });
}
