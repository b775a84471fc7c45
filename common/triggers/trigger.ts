/** A saved prompt that the user fires with one gesture. */

export const triggerInputs = ["none", "optional", "required"] as const;
export const triggerDisplays = ["none", "mini", "full"] as const;
export const triggerCaptures = ["screenshot", "activeApp", "clipboard"] as const;

export interface Trigger {
  id: string;
  name: string;
  /** Such as an emoji; may be empty. */
  icon: string;
  /** Pulls it from everywhere on this machine; may be empty. */
  hotkey: string;
  /** May hold `{input}` once, and what is captured, such as `{clipboard}`. */
  prompt: string;
  /** Starts at once, where nothing is left to fill in. */
  autoSend: boolean;
  input: (typeof triggerInputs)[number];
  /** Where it works; empty for the usual folder. */
  cwd: string;
  /** Lines that the model is always told. */
  context: string[];
  /** What is looked at when it is pulled. */
  captures: (typeof triggerCaptures)[number][];
  /** Where its chat shows. */
  display: (typeof triggerDisplays)[number];
  /** Null for the usual model. */
  model: string | null;
  /** Stands in the bar above the composer. */
  pinned: boolean;
}

/** When the trigger wasn't saved, the errors say why; when it was, they say what was left out. */
export type TriggerSave =
  | { ok: true; triggers: Trigger[]; saved: Trigger; errors?: string[] }
  | { ok: false; triggers: Trigger[]; errors: string[] };

export type TriggerDeletion = { ok: true; triggers: Trigger[] } | Extract<TriggerSave, { ok: false }>;

export type PulledTrigger =
  | { ok: true; action: TriggerActionPlan["action"]; display: Trigger["display"] }
  | { ok: false; error: "unknown-trigger" | "screen-access" };

export interface TriggerActionPlan {
  action: "start" | "prefill";
  requiresInput: boolean;
  display: Trigger["display"];
}

/** What pulling it does. Whatever the user must still fill in needs a window. */
export function triggerActionPlan({
  autoSend,
  input,
  prompt,
  display,
}: Pick<Trigger, "autoSend" | "input" | "prompt" | "display">): TriggerActionPlan {
  const requiresInput = input === "required";
  const isStart = autoSend && !requiresInput && !prompt.includes("{input}");
  return {
    action: isStart ? "start" : "prefill",
    requiresInput,
    display: !isStart && display === "none" ? "full" : display,
  };
}
