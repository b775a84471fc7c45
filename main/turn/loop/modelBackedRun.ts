/** A tool's own little turn of the model, with a few of the outer turn's tools and never more authority. */
import { isRecord, textOf, type UnknownRecord } from "../../../common/records.ts";
import { effectLevels, type ToolEffect } from "../../../common/tools/toolAssessment.ts";
import { isDelegationTool, type ModelBackedRun } from "../../../common/tools/toolDefinition.ts";
import type { ToolRegistry } from "../../../common/tools/toolRegistry.ts";
import { effectOf } from "../../tools/registry/toolLevels.ts";
import { createToolRegistry } from "../../tools/registry/toolRegistry.ts";
import type { TurnRequest, TurnRunner } from "../state/turnRequest.ts";
import type { TurnScope } from "../state/turnScope.ts";

/**
 * A longer name is cut to this length, not refused.
 */
const maxModelCharacters = 200;

export async function runModelBacked(
  request: UnknownRecord,
  {
    outer,
    turn,
    callId,
    unnarrowed,
    runTurn,
  }: {
    /** The request of the turn whose tool asks. */
    outer: TurnRequest;
    /**
     * Shared with the nested turn: its events, usage, exec and working directory are those of the
     * outer turn, so what the nested turn spends is counted there too.
     */
    turn: TurnScope;
    /**
     * Becomes the nested turn's outerCallId, with which the ids of its own calls begin.
     */
    callId: string;
    /** The tools without the contract around them. */
    unnarrowed: ToolRegistry;
    runTurn: TurnRunner;
  },
): Promise<ModelBackedRun> {
  // A pool that isn't an array counts as empty, and entries that aren't records are dropped. An
  // entry that is a record but isn't admitted throws, which ends the whole run before the model is
  // asked.
  const pool = (Array.isArray(request.toolPool) ? request.toolPool : []).filter(isRecord);
  const registry = createToolRegistry(pool.map((entry) => admitPoolTool(entry, turn.registry, unnarrowed)));
  // Trimmed before it is cut, so a name of blanks alone ends up empty and is refused by the next
  // line.
  const model = textOf(request.model).trim().slice(0, maxModelCharacters);
  if (!model) throw new Error("model-backed record has no usable model");
  const {
    text,
    rounds = 0,
    stopped,
  } = await runTurn({
    client: outer.client,
    messages: [{ role: "system", content: textOf(request.system) }],
    prompt: textOf(request.user),
    context: outer.context,
    // The answer belongs to the tool, not to the conversation.
    onEvent: (event) => {
      // Tool calls, results and other events still reach the outer turn's session.
      if (event.type !== "assistant_done") turn.emit(event);
    },
    exec: turn.exec,
    rules: outer.rules,
    cwdHint: turn.cwd,
    capabilities: outer.capabilities,
    installed: outer.installed,
    hasDestinations: outer.hasDestinations,
    customInstructions: "",
    hasBin: outer.hasBin,
    // A tool reads this answer, so no advice to the user may stand in it.
    offerCatalog: [],
    traceModel: outer.traceModel,
    now: outer.now,
    usage: turn.usage,
    outerCallId: callId,
    inference: {},
    resourceBudget: outer.resourceBudget,
    workspaceDir: outer.workspaceDir,
    workOrigin: outer.workOrigin,
    registry,
    maxRounds: typeof request.maxRounds === "number" ? request.maxRounds : undefined,
    modelOverride: model,
    signal: request.signal instanceof AbortSignal ? request.signal : turn.signal,
  });
  // The runner may leave `stopped` out; the tool gets a plain boolean either way.
  return { text, rounds, stopped: stopped === true };
}

/**
 * Returns the tool itself or throws. The narrowed registry decides whether the name may be used at
 * all, while the tool is taken from the unnarrowed one, without the contract around it.
 */
function admitPoolTool(entry: UnknownRecord, narrowed: ToolRegistry, unnarrowed: ToolRegistry) {
  const name = textOf(entry.name);
  const refuse = (why: string) => new Error(`model-backed pool ${why}: ${name}`);
  if (!narrowed.has(name)) throw refuse("is outside the active capability contract");
  const tool = unnarrowed.get(name);
  if (!tool) throw refuse("tool is not registered");
  // The position in effectLevels serves as the rank of an effect, so this check depends on the
  // list's order. An effect that isn't in the list gives -1 and is refused. Declaring "read" for a
  // tool that writes fails, since its rank is higher than the declared one; declaring more than
  // the tool does passes.
  const declared = effectLevels.indexOf(entry.effect as ToolEffect);
  if (declared < 0 || effectLevels.indexOf(effectOf(tool)) > declared) {
    throw new Error(`model-backed pool understates the effect of ${name}`);
  }
  // Either mark is enough to refuse: the tool's own, or the one its pool entry carries.
  if (tool.modelBacked || entry.modelBacked) {
    throw new Error(`model-backed pools may not contain another model-backed tool: ${name}`);
  }
  // Delegation is recognised by name. Other tools are shut out by an explicit `contractible:
  // false`; a tool that doesn't set it passes.
  if (isDelegationTool(name) || tool.contractible === false) {
    throw refuse("contains an over-authority tool");
  }
  return tool;
}
