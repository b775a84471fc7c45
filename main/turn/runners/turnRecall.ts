/** What memory knows of an ask before the model is asked: what is meant, and where and with what it is usually done. */
import type { UnknownRecord } from "../../../common/records.ts";
import type { DesktopContext } from "../../../common/sessions/desktopContext.ts";
import type { SessionEvent } from "../../../common/sessions/sessionEvent.ts";
import type { Instincts } from "../../tools/registry/toolRanking.ts";
import { attempt } from "../state/attempt.ts";
import type {
  DestinationChoice,
  MemorySignature,
  RetrievalOptions,
  RetrievalSlice,
  TurnMemory,
} from "./turnMemory.ts";
import type { TurnServices } from "./turnServices.ts";

/** Memory may fail, as with a full disk; turns go on without it. */
export function remembered<Value>(
  { memory, log }: TurnServices,
  recall: (memory: TurnMemory) => Value,
  fallback: Value,
): Value {
  const sessions = memory?.sessions;
  return sessions ? attempt(log, "memory failed", () => recall(sessions), fallback) : fallback;
}

export function askSignature(
  services: TurnServices,
  { frontApp = "", windowTitle = "" }: DesktopContext,
  intent: string,
): MemorySignature | null {
  const { home } = services;
  return remembered(services, (memory) => memory.signatureFor({ frontApp, windowTitle, intent, home }), null);
}

/** Tells where this kind of work is usually done. A split choice is only told when somebody can choose. */
export function tellUsualPlace(
  services: TurnServices,
  usual: DestinationChoice | null,
  prompt: string,
  append: (event: SessionEvent) => void,
  { canChoose = true } = {},
): void {
  if (usual?.mode === "preselect") {
    append({ type: "user_prompt", text: `↳ in ${usual.locator} — where you usually do this` });
    services.record("destination_preselected");
  } else if (usual?.mode === "split" && canChoose) {
    const candidates = usual.candidates.map(({ locator }) => ({
      reading: `${prompt} in ${locator}`,
      tools: [],
    }));
    append({ type: "did_you_mean", original: prompt, candidates });
    services.record("destination_split", { candidates: candidates.length });
  }
}

export function buildInstincts(
  services: TurnServices,
  signature: MemorySignature | null,
  precedents: unknown[],
): Instincts | null {
  const recall = () => services.memory?.instincts?.(signature, precedents) ?? null;
  return attempt(services.log, "instincts failed", recall, null);
}

/** What telemetry may tell of an ask with the decisions on its calls. */
export function askFields(
  services: TurnServices,
  signature: MemorySignature | null,
  context: DesktopContext,
): UnknownRecord | undefined {
  const describe = () => services.memory?.askFields?.(signature, context);
  return attempt(services.log, "ask not described", describe, undefined);
}

/** What memory tells the model of similar work, with the work itself. */
export function recallWork(
  services: TurnServices,
  signature: MemorySignature | null,
  options: RetrievalOptions,
): RetrievalSlice {
  const nothing: RetrievalSlice = { text: "", served: { destinations: 0 }, precedents: [] };
  if (!signature) return nothing;
  const registry = services.registry();
  const offers = (tool: string) => registry.has(tool) && registry.get(tool)?.enabled !== false;
  return remembered(services, (memory) => memory.retrieval(signature, { offers, ...options }), nothing);
}
