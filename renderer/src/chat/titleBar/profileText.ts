/** What the foot of the sidebar says of the user's account. */
import type { ChatWindowState } from "../state/chatState.ts";

/** Of the first and the last name, or of the only one. */
export function profileInitials(text: string): string {
  const words = text.trim().split(/\s+/);
  const chosen = words.length > 1 ? [words[0], words.at(-1)] : words;
  return chosen.map((word) => Array.from(word ?? "")[0]?.toUpperCase() ?? "").join("");
}

export function creditText(configured: boolean, credit: ChatWindowState["credit"]): string {
  const balance = credit?.formatted.trim();
  if (balance) return balance;
  if (!configured) return "Not connected";
  return credit === undefined ? "Checking…" : "Unavailable";
}
