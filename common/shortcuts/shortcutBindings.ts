/** Which chord does what everywhere on the desktop: the program's own hotkeys, and those that users gave to tools and triggers. */
import { isRecord } from "../records.ts";
import { defaultHotkeys } from "../settings/settingDefaults.ts";
import type { Settings, ToolShortcut } from "../settings/settings.ts";
import { joinPromptParts, quoteText } from "../text/text.ts";
import { canonicalChord, checkChord } from "./chords.ts";

/** Hotkeys that are always bound. */
export const modeHotkeys = [
  {
    id: "mini-mode",
    field: "hotkeyMini",
    row: "hotkey-mini",
    label: "Mini mode",
    accelerator: defaultHotkeys.hotkeyMini,
    help: "Shrink Mivo to the compact window, or bring it back.",
  },
  {
    id: "investigate",
    field: "hotkeyInvestigate",
    row: "hotkey-investigate",
    label: "Investigate an incident",
    accelerator: defaultHotkeys.hotkeyInvestigate,
    help: "Photograph what's on screen and start a read-only investigation of it.",
  },
  {
    id: "force-suggestions",
    field: "hotkeySuggestions",
    row: "hotkey-suggestions",
    label: "Force suggestions",
    accelerator: defaultHotkeys.hotkeySuggestions,
    help: "Put the proactive suggestions overlay on screen even when the ambient overlay is off.",
  },
] as const;

/** Heard only by the chat window, but no global shortcut may take them from it. */
export const inWindowShortcuts = [
  { id: "open-settings", accelerator: "CommandOrControl+,", label: "Open Settings" },
  {
    id: "toggle-trigger-bar",
    accelerator: "CommandOrControl+Shift+B",
    label: "Show or hide the trigger bar",
  },
  { id: "send-feedback", accelerator: "Alt+Shift+F", label: "Send feedback about Mivo" },
] as const;

/** The setting that holds the hotkey of each way to capture. */
export const captureHotkeyFields = {
  screen: "hotkey",
  text: "hotkeyText",
  context: "hotkeyContext",
  window: "hotkeyWindow",
} as const satisfies Record<string, keyof Settings>;

export type ModeHotkeySettings = Partial<Pick<Settings, (typeof modeHotkeys)[number]["field"]>>;

export function boundModeHotkeys(settings: ModeHotkeySettings) {
  return modeHotkeys.map((row) => ({ ...row, bound: settings[row.field]?.trim() || row.accelerator }));
}

export type ShortcutTarget = { kind: "tool"; tool: string } | { kind: "trigger"; id: string };

export interface ShortcutBinding {
  /** As `shortcutBindingId` makes it. */
  id: string;
  hotkey: string;
  target: ShortcutTarget;
}

export function shortcutBindingId(target: ShortcutTarget): string {
  return target.kind === "tool" ? `tool:${target.tool}` : `trigger:${target.id}`;
}

/** What the user has bound: the tools first, then the triggers that have a hotkey. */
export function shortcutBindings(
  toolShortcuts: readonly ToolShortcut[],
  triggers: readonly { id: string; hotkey?: string }[],
): ShortcutBinding[] {
  const bind = (target: ShortcutTarget, hotkey: string) => ({
    id: shortcutBindingId(target),
    hotkey,
    target,
  });
  return [
    ...toolShortcuts.map(({ tool, hotkey }) => bind({ kind: "tool", tool }, hotkey)),
    ...triggers.flatMap(({ id, hotkey }) =>
      id.trim() && hotkey?.trim() ? [bind({ kind: "trigger", id: id.trim() }, hotkey.trim())] : [],
    ),
  ];
}

export interface ShortcutRules {
  /** Chords that no binding may take. */
  reserved: readonly string[];
  platform: string;
}

export interface ShortcutConflict {
  id: string;
  hotkey: string;
  reason: string;
}

/** Which bindings can be registered, and why the others can't: of several with the same chord, the first gets it. */
export function resolveShortcuts(
  bindings: readonly Pick<ShortcutBinding, "id" | "hotkey">[],
  { reserved, platform }: ShortcutRules,
): { direct: { accelerator: string; id: string }[]; conflicts: ShortcutConflict[] } {
  const taken = new Set(reserved.map((chord) => canonicalChord(chord, platform)));
  const direct: { accelerator: string; id: string }[] = [];
  const conflicts: ShortcutConflict[] = [];
  for (const { id, hotkey } of bindings) {
    if (!hotkey.trim()) continue;
    const checked = checkChord(hotkey, { platform });
    const chord = canonicalChord(hotkey, platform);
    if (checked.kind === "invalid") conflicts.push({ id, hotkey, reason: checked.reason });
    else if (taken.has(chord)) {
      conflicts.push({ id, hotkey, reason: "That shortcut is already bound to something else." });
    } else {
      taken.add(chord);
      direct.push({ accelerator: checked.accelerator, id });
    }
  }
  return { direct, conflicts };
}

/** Why a trigger can't have its hotkey beside all other triggers, or null. */
export function triggerHotkeyConflict(
  trigger: unknown,
  triggers: readonly { id: string; hotkey?: string }[],
  rules: ShortcutRules,
): ShortcutConflict | null {
  if (!isRecord(trigger) || typeof trigger.hotkey !== "string" || !trigger.hotkey.trim()) return null;
  const id = String(trigger.id ?? "");
  const others = triggers.filter((other) => other.id !== id);
  const bindings = [...others, { id, hotkey: trigger.hotkey }].map((one) => ({
    id: one.id,
    hotkey: one.hotkey ?? "",
  }));
  return resolveShortcuts(bindings, rules).conflicts.find((conflict) => conflict.id === id) ?? null;
}

/** What a turn is asked when the user typed a text over a tool's shortcut. */
export function toolShortcutPrompt(tool: string, text: string): string {
  const request = `Use the tool named ${quoteText(tool, "the bound tool")} for this if it fits; if it doesn't, say so and do the task the way that does.`;
  return joinPromptParts(request, text.trim());
}
