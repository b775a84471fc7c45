/** The checks that users configure around tool calls, as the settings hold them. */
import { clamp, isRecord, trimmed } from "../../../common/records.ts";
import type { LifecycleCheck } from "../../../common/settings/settings.ts";

const maxChecks = 32;
const maxTools = 64;
const maxNameCharacters = 100;
const maxCommandCharacters = 4000;
const maxMs = 120_000;

const eventNames: Record<string, LifecycleCheck["event"]> = {
  before: "before_tool_call",
  pre: "before_tool_call",
  before_tool_call: "before_tool_call",
  after: "after_tool_call",
  post: "after_tool_call",
  after_tool_call: "after_tool_call",
};

export function normalizeLifecycleChecks(value: unknown): LifecycleCheck[] {
  const checks = new Map<string, LifecycleCheck>();
  // The list is cut before its entries are checked, so an unusable entry still uses up one of the
  // 32 places. The index is that of the stored list: a nameless third entry becomes
  // `lifecycle-check-3` even when the first two were skipped.
  for (const [index, entry] of (Array.isArray(value) ? value.slice(0, maxChecks) : []).entries()) {
    if (!isRecord(entry)) continue;
    // The own-key test keeps a stored event such as `constructor` from finding what every object
    // inherits.
    const event =
      typeof entry.event === "string" && Object.hasOwn(eventNames, entry.event) && eventNames[entry.event];
    const command = cut(entry.command, maxCommandCharacters);
    if (!event || !command) continue;
    const name = cut(entry.name, maxNameCharacters) || `lifecycle-check-${index + 1}`;
    const id = cut(entry.id, maxNameCharacters) || name;
    // The first entry with an id wins. As the id falls back to the name, two entries of one name
    // and no ids count as duplicates.
    if (checks.has(id)) continue;
    // A timeout of 0.4 rounds to 0 and is raised to 1, 500000 is lowered to 120000, and text such
    // as "500" gets the full 120000.
    const { timeoutMs } = entry;
    checks.set(id, {
      id,
      name,
      event,
      command,
      tools: toolNames(entry),
      enabled: entry.enabled !== false,
      timeoutMs:
        typeof timeoutMs === "number" && Number.isFinite(timeoutMs)
          ? clamp(Math.round(timeoutMs), 1, maxMs)
          : maxMs,
    });
  }
  return [...checks.values()];
}

function toolNames({ tools, tool }: Record<string, unknown>): string[] {
  // A list in `tools` wins over a single `tool`, even when it is empty. With neither,
  // `[undefined]` is filtered down to an empty list.
  return (Array.isArray(tools) ? tools : [tool])
    .filter((name): name is string => typeof name === "string")
    .map((name) => name.trim())
    .filter(Boolean)
    .slice(0, maxTools);
}

function cut(value: unknown, limit: number): string {
  return trimmed(value).slice(0, limit);
}
