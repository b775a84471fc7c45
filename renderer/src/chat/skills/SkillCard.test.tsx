// @vitest-environment happy-dom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test, vi } from "vitest";
import type { ListedRoutine } from "../../../../common/routines/routine.ts";
import { fakeMain } from "../../../../testing/fakeMain.ts";
import { SkillCard } from "./SkillCard.tsx";
import { createSkillsPanel } from "./skillsPanel.ts";

// The card is mounted over a panel whose main process is a fake, so the boxes and the result are
// read from what React rendered.
test("a text of several lines keeps them while it is edited, and a failed run says what went wrong", async () => {
  // React's act warns unless this global says that the environment supports it.
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  // The line breaks are what makes ArgumentBox choose a textarea, which the query below looks for.
  const content = "first\nsecond\n";
  const skill = {
    id: "note",
    name: "note",
    steps: [{ id: "s1", tool: "write_file", args: { path: "a.txt", content } }],
    parameters: [{ name: "ending", description: "", required: true, example: "Yours,\nAda" }],
    derived: { tier: "prompt", effect: "write", missing: [] },
  } as unknown as ListedRoutine;
  const steps = [{ id: "s1", tool: "write_file", ok: false, error: "the disk is full" }];
  const outcome = { ok: false, steps, failedStep: "s1", check: { reason: "a step failed" } };
  const { api } = fakeMain({ attemptRoutine: () => ({ ok: true, routines: [], outcome, patches: [] }) });
  const panel = createSkillsPanel(api, async () => false);
  const root = createRoot(document.body);
  onTestFinished(() => act(() => root.unmount()));
  act(() => root.render(<SkillCard panel={panel} skill={skill} />));
  const boxes = [...document.querySelectorAll("textarea")].map((box) => [
    box.getAttribute("aria-label"),
    box.value,
  ]);
  // The parameter's box starts empty, for its example is a placeholder and not a value; the
  // literal's box starts with what the step holds.
  expect(boxes).toEqual([
    ["Parameter ending", ""],
    ["write_file content", content],
  ]);
  await act(() => panel.attempt(skill, { dryRun: false }));
  // No space stands between the two, because textContent joins the paragraph of the reason and
  // that of the step's error.
  expect(document.body.textContent).toContain("a step failedthe disk is full");
});
