/** How a prompt names a tool, as in "@tool:git_describe". */
export const mentionPattern = /@tool:([A-Za-z0-9_-]+)/g;

export function toolMention(name: string): string {
  return `@tool:${name}`;
}

/** The tools that a text names, each once. */
export function toolMentions(text: string): string[] {
  return [...new Set([...text.matchAll(mentionPattern)].map(([, name = ""]) => name))];
}
