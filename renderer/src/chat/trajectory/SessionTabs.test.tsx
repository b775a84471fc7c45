// @vitest-environment happy-dom
import { act } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { PageApi } from "../../../../common/pages/channels/pageChannels.ts";
import type { Trajectory, TrajectoryEntry } from "../../../../common/sessions/trajectory.ts";
import { PageApiProvider } from "../../../shared/state/pageApi.ts";
import { useCallInView, useCallLinks } from "./callLinks.ts";
import { SessionTabs } from "./SessionTabs.tsx";
import { noticesOf } from "./TrajectoryInspector.tsx";

let root: Root;
beforeEach(() => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  document.body.innerHTML = "<div></div>";
  root = createRoot(document.body.firstElementChild as Element);
});
afterEach(() => {
  act(() => root.unmount());
  vi.unstubAllGlobals();
});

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

function Call() {
  const { open } = useCallLinks();
  const row = useCallInView<HTMLButtonElement>("c");
  return (
    <button ref={row} type="button" onClick={() => open("c")}>
      the call
    </button>
  );
}

test("a call leads to its evidence and back", async () => {
  const api = { inspectSession: async () => trajectory, onEvent: () => () => {} } as unknown as PageApi;
  await act(async () =>
    root.render(
      <PageApiProvider value={api}>
        <SessionTabs sessionId="s" waiting={0}>
          <Call />
        </SessionTabs>
      </PageApiProvider>,
    ),
  );
  await act(async () => document.querySelector<HTMLElement>("button:not([role])")?.click());
  expect(document.activeElement?.textContent).toContain("tool_call 2");
  expect(document.activeElement?.textContent).toContain("Evidence: mivo policy · unknown");
  const back = document.querySelector<HTMLElement>("[aria-label='Show this call in conversation']");
  await act(async () => back?.click());
  expect(document.activeElement?.textContent).toBe("the call");
});

test("a damaged log is told as such", () => {
  const integrity = { status: "degraded", findings: [{ kind: "seal_mismatch" }], withheldRows: 5 };
  expect(noticesOf({ ...trajectory, integrity } as unknown as Trajectory)).toEqual([
    "This session log failed its append-integrity check (seal mismatch). 5 row(s) after the break are withheld and not shown below.",
  ]);
});
