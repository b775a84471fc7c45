/** Which keys send, break a line or start a background task, the same in every composer. */

type ModifierKeys = Pick<KeyboardEvent, "ctrlKey" | "metaKey">;
type EnterKeys = ModifierKeys & Pick<KeyboardEvent, "key" | "altKey" | "shiftKey">;

export type EnterAction = "send" | "newline" | "background";

/** Whether the platform's command modifier is held. */
export function isModKey(event: ModifierKeys, platform: string): boolean {
  return platform === "darwin" ? event.metaKey : event.ctrlKey;
}

export function enterAction(event: EnterKeys, platform: string): EnterAction | null {
  if (event.key !== "Enter") return null;
  if (isModKey(event, platform)) return "background";
  if (event.altKey) return null;
  return event.shiftKey ? "newline" : "send";
}

/** The keys of the background hint, as glyphs. */
export function keyHintGlyphs(platform: string): [modifier: string, enter: string] {
  return [platform === "darwin" ? "⌘" : "Ctrl", "⏎"];
}
