/** What becomes of the tools that the user names in a prompt. */
import { mentionPattern, toolMentions } from "../../../common/tools/toolMention.ts";
import type { ToolRegistry } from "../../../common/tools/toolRegistry.ts";

export interface MentionPlan {
  /** "immediate": the prompt is nothing but one tool, which runs without asking the model. */
  mode: "model" | "immediate" | "forced";
  /** The tool of an immediate run. */
  tool: string | null;
  /** The named tools that exist. */
  refs: string[];
  /** Offered to the model first, also when they are switched off. */
  forceTools: string[];
}

/** The named tools, and the prompt without them. */
export function extractToolMentions(prompt: string): { names: string[]; residual: string } {
  const residual = prompt.replace(mentionPattern, " ").replace(/\s+/g, " ").trim();
  return { names: toolMentions(prompt), residual };
}

/** The prompt as the model and the conversation show it. */
export function renderToolMentions(prompt: string): string {
  return prompt.replace(mentionPattern, "`$1`");
}

export function resolveToolMentions({
  prompt,
  hasImage = false,
  registry,
}: {
  prompt: string;
  hasImage?: boolean;
  registry?: Pick<ToolRegistry, "get" | "has"> | null;
}): MentionPlan {
  const { names, residual } = extractToolMentions(prompt);
  const refs = registry ? names.filter((name) => registry.has(name)) : [];
  const [tool] = refs;
  if (tool === undefined) return { mode: "model", tool: null, refs, forceTools: [] };
  const required = registry?.get(tool)?.parameters?.required;
  const needsNothing = !Array.isArray(required) || required.length === 0;
  return refs.length === 1 && !residual && !hasImage && needsNothing
    ? { mode: "immediate", tool, refs, forceTools: [] }
    : { mode: "forced", tool: null, refs, forceTools: refs };
}
