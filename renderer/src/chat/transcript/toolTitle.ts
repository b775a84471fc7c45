/*
 * Turns a tool's name into a title, from a fixed table first and otherwise from the name's own
 * words.
 */
import { neutraliseLabel } from "../../../../common/labels.ts";

const knownTitles: Record<string, string> = {
  run_command: "Run command",
  run_js: "Run JavaScript",
  git_describe: "Describe git state",
  update_plan: "Update plan",
};

/** A tool's name as a person would say it. */
export function toolTitle(name: unknown): string {
  const text = neutraliseLabel(name);
  if (Object.hasOwn(knownTitles, text)) return knownTitles[text] as string;
  // A text of "read_file" becomes "Read file"; only the first letter is raised.
  const words = text.replace(/[_-]+/g, " ").trim();
  return words.charAt(0).toUpperCase() + words.slice(1);
}
