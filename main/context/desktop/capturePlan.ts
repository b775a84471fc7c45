import type { CaptureContextLevel } from "../../../common/settings/settings.ts";
import { normalizeContextLevel } from "./frontWindow.ts";

export type CaptureMode = "text" | "context" | "window" | "screen";

export interface CapturePlan {
  mode: CaptureMode;
  needsScreen: boolean;
  /** What the picture shows, where there is to be one. */
  screenTarget: "window" | "screen" | null;
  contextLevel: CaptureContextLevel;
  needsContext: boolean;
}

const screenTargets = { text: null, context: null, window: "window", screen: "screen" } as const;

export function normalizeCaptureMode(value: unknown): CaptureMode {
  return typeof value === "string" && Object.hasOwn(screenTargets, value) ? (value as CaptureMode) : "screen";
}

/** What a capture reads: a text needs nothing, and what is about a window at least its title. */
export function capturePlan(mode: unknown, { contextLevel }: { contextLevel: unknown }): CapturePlan {
  const chosen = normalizeCaptureMode(mode);
  const configured = normalizeContextLevel(contextLevel);
  const raised = configured === "minimal" ? "standard" : configured;
  const level = { text: "minimal", context: raised, window: raised, screen: configured } as const;
  return {
    mode: chosen,
    needsScreen: screenTargets[chosen] !== null,
    screenTarget: screenTargets[chosen],
    contextLevel: level[chosen],
    needsContext: level[chosen] !== "minimal",
  };
}
