/** Names of routines, as a chat's title or a sentence suggests them. */

export function isRoutineName(name: string): boolean {
  return /^[a-z][a-z0-9_-]{1,39}$/.test(name);
}

export function routineNameFromTitle(title: string): string {
  return nameFrom(title, 40) ?? "routine_from_session";
}

export function routineNameFromSentence(sentence: string): string {
  return nameFrom(sentence, 36) ?? "new_routine";
}

function nameFrom(text: string, limit: number): string | undefined {
  const words = text.toLowerCase().match(/[a-z0-9]+/g) ?? [];
  // The cut can fall right behind an underscore: `fix_the` cut at 4 is `fix_`, which becomes
  // `fix`.
  const name = words.join("_").slice(0, limit).replace(/_$/, "");
  // Undefined for no words, a single character or a leading digit, so that the callers' fallbacks
  // apply.
  return isRoutineName(name) ? name : undefined;
}
