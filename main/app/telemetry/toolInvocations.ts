/*
 * Turns the stored events of tool calls into one `tool_invocation` for each call that ends. A
 * `tool_call` opens an entry under its call id, and the `tool_result` with the same id closes it
 * and emits. The open calls live in the returned function, so a call and its result must go
 * through the same one, in that order.
 */
import { textOf } from "../../../common/records.ts";
import type { StoredEvent } from "../../../common/sessions/sessionEvent.ts";
import type { TelemetryProps } from "./usageEvents.ts";

/** Watches the events of one turn, and tells once of each tool that ran. */
export function pairToolInvocations(
  emit: (name: "tool_invocation", props: TelemetryProps) => void,
): (event: StoredEvent) => void {
  const open = new Map<string, string>();
  return (event) => {
    const callId = textOf(event.callId);
    const tool = textOf(event.tool);
    // A result must carry the tool's name as well as the call id, since the name emitted is taken
    // from the result.
    if (!callId || !tool) return;
    if (event.type === "tool_call") open.set(callId, tool);
    // `delete` is true only for an id that was open, so a result without its call, or a second
    // result for one call, emits nothing.
    if (event.type !== "tool_result" || !open.delete(callId)) return;
    const { exitCode, durationMs } = event;
    const hasFailed =
      ["error", "aborted", "denied", "unavailable", "reported"].some((mark) => Boolean(event[mark])) ||
      (typeof exitCode === "number" && exitCode !== 0);
    // Without a finite number the duration is left out; otherwise 12.6 is sent as 13 and -3 as 0.
    const isTimed = typeof durationMs === "number" && Number.isFinite(durationMs);
    emit("tool_invocation", {
      tool,
      success: !hasFailed,
      ...(isTimed && { duration_ms: Math.max(0, Math.round(durationMs)) }),
    });
  };
}
