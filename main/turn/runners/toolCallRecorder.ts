/** Keeps what a finished turn is remembered by: its tools, and the folder in which commands worked. */
import type { StoredEvent } from "../../../common/sessions/sessionEvent.ts";

export interface ToolCallObservation {
  tool: string;
  args: unknown;
  cwd: string | null;
  ok: boolean;
  output: string;
  /** When the call began, so that what changed since then is known to have changed. */
  at: number;
}

export interface ToolCallRecorder {
  onEvent(event: StoredEvent): void;
  tools(): Set<string>;
  observations(): ToolCallObservation[];
}

export function createToolCallRecorder({ maxCalls = 40, now = Date.now } = {}): ToolCallRecorder {
  const tools = new Set<string>();
  const calls: (ToolCallObservation & { callId: unknown; open: boolean })[] = [];
  const text = (value: unknown) => (typeof value === "string" ? value : "");

  return {
    onEvent(event) {
      const tool = text(event.tool);
      if (event.type === "tool_call") {
        tools.add(tool);
        if (calls.length === maxCalls) return;
        const cwd = text(event.cwd) || null;
        const { args, callId } = event;
        calls.push({ tool, args, cwd, ok: false, output: "", at: now(), callId, open: true });
      } else if (event.type === "tool_result") {
        // Calls that run side by side end in any order.
        const call = calls.find(
          (known) => known.open && known.tool === tool && known.callId === event.callId,
        );
        if (!call) return;
        const { exitCode, aborted, denied, unavailable, output } = event;
        call.ok = exitCode === 0 && !aborted && !denied && !unavailable;
        call.output = text(output);
        call.open = false;
      }
    },
    tools: () => tools,
    observations: () => calls.map(({ open: _, callId: __, ...call }) => call),
  };
}

/** Where the last call of the tool that succeeded ran. */
export function lastSuccessfulCwd(
  observations: readonly ToolCallObservation[],
  tool = "run_command",
): string | null {
  return observations.findLast((call) => call.tool === tool && call.ok && call.cwd)?.cwd ?? null;
}
