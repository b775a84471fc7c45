/** Keeps what a finished turn is remembered by: its tools, and the folder in which commands worked. */
import type { StoredEvent } from "../../../common/sessions/sessionEvent.ts";

/**
 * Bounds what a long turn holds in memory: a 41st call adds its tool's name to the set, but gets
 * no observation.
 */
const mostCalls = 40;

export interface ToolCallObservation {
  tool: string;
  args: unknown;
  cwd: string | null;
  ok: boolean;
  output: string;
}

export interface TurnObserver {
  onEvent(event: StoredEvent): void;
  tools(): Set<string>;
  observations(): ToolCallObservation[];
  /** Where the last command that succeeded ran. */
  commandFolder(): string | null;
}

export function createTurnObserver(): TurnObserver {
  const tools = new Set<string>();
  // Calls stand in the order in which they began; `callId` and `open` only serve to match results,
  // and are stripped from what is handed out.
  const calls: (ToolCallObservation & { callId: unknown; open: boolean })[] = [];
  const text = (value: unknown) => (typeof value === "string" ? value : "");

  return {
    onEvent(event) {
      const tool = text(event.tool);
      if (event.type === "tool_call") {
        tools.add(tool);
        if (calls.length === mostCalls) return;
        const cwd = text(event.cwd) || null;
        const { args, callId } = event;
        // A call counts as failed until its result says otherwise, so one that is never answered
        // stays not ok.
        calls.push({ tool, args, cwd, ok: false, output: "", callId, open: true });
      } else if (event.type === "tool_result") {
        // Calls that run side by side end in any order.
        const call = calls.find(
          (known) => known.open && known.tool === tool && known.callId === event.callId,
        );
        // Results of calls past the limit, or a second result for the same call, find nothing open
        // and are dropped.
        if (!call) return;
        const { exitCode, aborted, denied, unavailable, output } = event;
        // A result without an exit code is no success either.
        call.ok = exitCode === 0 && !aborted && !denied && !unavailable;
        call.output = text(output);
        call.open = false;
      }
    },
    tools: () => tools,
    observations: () => calls.map(({ open: _, callId: __, ...call }) => call),
    commandFolder() {
      // The last here is the command that began last, even if an earlier one ended after it.
      const done = calls.filter(({ tool, ok, cwd }) => tool === "run_command" && ok && cwd);
      return done.at(-1)?.cwd ?? null;
    },
  };
}
