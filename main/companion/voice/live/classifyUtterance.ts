/** Decides what something said means: a command to the conversation, an answer, a correction or a new task. */
import { foldForMatch } from "../../../../common/text/text.ts";

export type ControlAction = "stop" | "pause" | "resume" | "repeat" | "end";
export type SpokenVerdict = "run" | "deny" | "report";
export type Correction = "replacement" | "clarification" | "addition" | "retraction" | "cancellation";

export type UtteranceClass =
  | { kind: "control"; action: ControlAction }
  /** Null when the answer wasn't clear. */
  | { kind: "verdict"; verdict: SpokenVerdict | null }
  | { kind: "correction"; correction: Correction; prompt: string }
  | { kind: "task" };

/**
 * These must match the whole normalized utterance, so “Stop.” is a command and “stop please” is
 * not. Write new phrases in lower case, without commas or punctuation at the ends.
 */
const controls = byPhrase<ControlAction>({
  stop: ["stop", "cancel", "cancel that", "never mind", "stop that"],
  pause: ["pause", "pause listening"],
  resume: ["resume", "unpause"],
  repeat: ["repeat", "repeat that", "say that again"],
  end: ["end live mode", "exit live mode", "goodbye mivo"],
});
const verdicts = byPhrase<SpokenVerdict>({
  run: ["approve", "yes", "go ahead", "do it"],
  deny: ["deny", "no", "don't", "reject"],
  report: ["report", "that's wrong", "bad call"],
});
const corrections = byPhrase<Correction>({
  retraction: ["retract that", "retract the current task", "undo that task"],
  cancellation: ["cancel the current task", "cancel that task"],
});
/**
 * Each prefix ends in a space, which normalized text never does. “also add: ” with nothing after
 * it therefore matches none and counts as a task.
 */
const correctionPrefixes: [prefix: string, correction: Correction][] = [
  ["replace that with ", "replacement"],
  ["instead of that ", "replacement"],
  ["to clarify ", "clarification"],
  ["clarify this: ", "clarification"],
  ["also add: ", "addition"],
  ["add this too: ", "addition"],
];

/** While an approval is asked, only commands and answers are recognised. */
export function classifyUtterance(text: string, { pendingApproval = false } = {}): UtteranceClass {
  const said = normalizeUtterance(text);
  // Looked up before the answers, so “never mind” still stops things while an approval is open.
  const action = controls.get(said);
  if (action) return { kind: "control", action };
  // Returns even when nothing matched, so that no correction or task can begin while a question is
  // open.
  if (pendingApproval) return { kind: "verdict", verdict: verdicts.get(said) ?? null };
  const whole = corrections.get(said);
  if (whole) return { kind: "correction", correction: whole, prompt: "" };
  for (const [prefix, correction] of correctionPrefixes) {
    // Cut from the normalized text, so the prompt has lost its case, commas and closing marks:
    // “Replace that with, List my files!” gives “list my files”.
    const prompt = said.startsWith(prefix) ? said.slice(prefix.length).trim() : "";
    if (prompt) return { kind: "correction", correction, prompt };
  }
  return { kind: "task" };
}

/** Without case, commas and what stands around the words. */
function normalizeUtterance(text: string): string {
  // Commas become spaces before spaces are collapsed; otherwise the comma in “replace that with,
  // x” would keep the prefix from matching.
  return foldForMatch(text)
    .replaceAll(",", " ")
    .replace(/\s+/g, " ")
    .replace(/^[\s.,!?;:…"'`-]+/, "")
    .replace(/[\s.,!?;:…"'`-]+$/, "");
}

function byPhrase<Meaning extends string>(phrases: Partial<Record<Meaning, string[]>>): Map<string, Meaning> {
  const entries = Object.entries(phrases) as [Meaning, string[]][];
  // A phrase listed under two meanings would keep the later one, as a Map does with a repeated
  // key.
  return new Map(entries.flatMap(([meaning, said]) => said.map((phrase) => [phrase, meaning] as const)));
}
