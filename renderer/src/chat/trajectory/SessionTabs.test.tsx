// @vitest-environment happy-dom
import { act, type ReactNode } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { PageApi } from "../../../../common/pages/channels/pageChannels.ts";
import type { Trajectory, TrajectoryEntry } from "../../../../common/sessions/trajectory.ts";
import { PageApiProvider } from "../../../shared/state/pageApi.ts";
import { TranscriptRow } from "../transcript/TranscriptRow.tsx";
import { useCallInView, useCallLinks } from "./callLinks.ts";
import { SessionTabs } from "./SessionTabs.tsx";
import { noticesOf } from "./TrajectoryInspector.tsx";

let root: Root;
beforeEach(() => {
  // React looks for this global to know that updates are wrapped in act; without it, it warns.
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  document.body.innerHTML = "<div></div>";
  root = createRoot(document.body.firstElementChild as Element);
});
afterEach(() => {
  // Unmounting inside act runs the effects' cleanups while the stubbed global is still there.
  act(() => root.unmount());
  vi.unstubAllGlobals();
});

/**
 * Each entry has the same run and call, so both steps below belong to call "c". There is no
 * origin, which is why the evidence line ends in "unknown".
 */
const entry = (id: number, kind: string): TrajectoryEntry => ({
  id,
  runId: "r",
  callId: "c",
  ts: "",
  kind,
  title: `${kind} ${id}`,
  summary: "",
  details: {},
  provenance: { actor: "mivo_policy" },
});
/**
 * The counts are chosen so that noticesOf has nothing to say: one envelope, nothing omitted, no
 * limit. The last test changes the integrity alone and can therefore expect exactly one notice.
 */
const trajectory = {
  integrity: { status: "verified", findings: [], withheldRows: 0 },
  modelEnvelopes: 1,
  runs: [{ id: "r", ordinal: 1, prompt: "", status: "completed", omittedEntries: 0 }],
  entries: [entry(1, "approval"), entry(2, "tool_call")],
  totalEntries: 2,
  omittedEntries: 0,
  omittedRuns: 0,
  limited: false,
} as unknown as Trajectory;

/**
 * The smallest row that takes part in both directions: a click opens call "c", and the ref brings
 * the button into view when that call is wanted.
 */
function Call() {
  const { open } = useCallLinks();
  const row = useCallInView<HTMLButtonElement>("c");
  return (
    <button ref={row} type="button" onClick={() => open("c")}>
      the call
    </button>
  );
}

async function draw(conversation: ReactNode): Promise<void> {
  // These two methods are what the inspector calls while it is mounted and not exporting.
  const api = { inspectSession: async () => trajectory, onEvent: () => () => {} } as unknown as PageApi;
  // The awaited act lets effects and settled promises finish before the test goes on.
  await act(async () =>
    root.render(
      <PageApiProvider value={api}>
        <SessionTabs sessionId="s" waiting={0}>
          {conversation}
        </SessionTabs>
      </PageApiProvider>,
    ),
  );
}

const press = (selector: string) => act(async () => document.querySelector<HTMLElement>(selector)?.click());

test("a call leads to its evidence and back", async () => {
  await draw(<Call />);
  // The tabs carry a role, so this finds the button of the call.
  await press("button:not([role])");
  // The approval comes first in the list, but the tool call is preferred as the step to focus.
  expect(document.activeElement?.textContent).toContain("tool_call 2");
  expect(document.activeElement?.textContent).toContain("Evidence: mivo policy · unknown");
  await press("[aria-label='Show this call in conversation']");
  expect(document.activeElement?.textContent).toBe("the call");
});

test("the evidence of a refused call leads to the row that tells of it", async () => {
  const refused = { type: "tool_result", callId: "c", tool: "run_command", command: "rm x", denied: true };
  await draw(<TranscriptRow event={refused} sessionId="s" isPast={false} onPickReading={() => {}} />);
  // The conversation is shown at first, so the tab that isn't selected is the trajectory.
  await press("[role='tab'][aria-selected='false']");
  await press("[aria-label='Show this call in conversation']");
  expect(document.activeElement?.textContent).toContain("denied — nothing was run$ rm x");
});

test("a damaged log is told as such", () => {
  const integrity = { status: "degraded", findings: [{ kind: "seal_mismatch" }], withheldRows: 5 };
  expect(noticesOf({ ...trajectory, integrity } as unknown as Trajectory)).toEqual([
    "This session log failed its append-integrity check (seal mismatch). 5 row(s) after the break are withheld and not shown below.",
  ]);
});
