// @vitest-environment happy-dom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { afterEach, expect, test, vi } from "vitest";
import type { QuestionRequest } from "../../../../common/jobs/agentQuestion.ts";
import type { JobRecord } from "../../../../common/jobs/jobRecord.ts";
import { fakeMain } from "../../../../testing/fakeMain.ts";
import { AgentQuestionDialog } from "./AgentQuestionDialog.tsx";
import { createAgentQuestions } from "./agentQuestions.ts";

/**
 * Both questions share these options, so each label is on the page twice: the first match belongs
 * to "Which?", the second to "What all?".
 */
const options = ["One", "Two"].map((label) => ({ label, description: `It is ${label}` }));
const questions = [
  { header: "A", question: "Which?", options, multiSelect: false },
  { header: "B", question: "What all?", options, multiSelect: true },
];
/**
 * The cast allows a record with just the fields that this test needs.
 */
const job = {
  id: "j",
  label: "Mend the login",
  kind: "agent",
  status: "waiting",
  questionRequest: { requestId: "r", source: "structured", questions },
} as JobRecord;

/**
 * Matches the beginning only, because an option's button holds its description too, as in "OneIt
 * is One".
 */
const buttons = (name: string) =>
  [...document.querySelectorAll("button")].filter(({ textContent }) => textContent?.startsWith(name));
/**
 * The async act lets the promises started by the click settle before the next check. A button that
 * isn't there is passed over silently, so the expectations after it have to notice.
 */
const press = (name: string, nth = 0) => act(async () => buttons(name)[nth]?.click());

afterEach(() => void vi.unstubAllGlobals());

test("an agent's questions are answered together, or left for later", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  // The fake hands out this very array, so replacing its entry later changes what the next opening
  // finds.
  const listed = [job];
  // Called through an arrow function below, so that each new assignment decides how the next
  // answer is received.
  let take = () => Promise.resolve(true);
  const main = fakeMain({ listJobs: () => listed, answerAgentQuestion: () => take() });
  const asked = createAgentQuestions(main.api, () => {});
  const end = asked.follow();
  document.body.innerHTML = "<main></main>";
  const root = createRoot(document.querySelector("main") as HTMLElement);
  await act(async () => root.render(<AgentQuestionDialog questions={asked} />));
  const open = () => act(() => asked.openAgentQuestion("j"));
  const text = () => document.body.textContent ?? "";

  await open();
  expect(text()).toContain("Mend the login");
  // In the single choice, "Two" replaces "One". In the multiple choice, "Two" is pressed on and
  // off again, which leaves an empty list, so the form is still incomplete.
  await press("One");
  await press("Two");
  await press("Two", 1);
  await press("Two", 1);
  expect(buttons("Answer agent")[0]?.disabled).toBe(true);
  await press("One", 1);
  take = () => Promise.reject(new Error("gone"));
  await press("Answer agent");
  expect(text()).toContain("The answer couldn't be sent. Try again.");
  take = () => Promise.resolve(true);
  // Sends again without choosing anew, which shows that the choices outlive a failed attempt.
  await press("Answer agent");
  // A single choice is sent as a plain text, a multiple choice as a list, even with one entry.
  const answers = { "Which?": "Two", "What all?": ["One"] };
  expect(main.called("answerAgentQuestion").at(-1)).toEqual([
    { jobId: "j", requestId: "r", answer: { answers } },
  ]);
  expect(text()).toBe("");

  await open();
  expect(text()).toContain("Which?");
  await press("One");
  await press("One", 1);
  expect(buttons("Answer agent")[0]?.disabled).toBe(false);
  // The questions are the same and only the request id differs, yet the choices made before must
  // be gone.
  const newRequest: QuestionRequest = { requestId: "r2", source: "structured", questions };
  act(() => main.send("onJobs", { running: [], jobs: [{ ...job, questionRequest: newRequest }] }));
  expect(buttons("Answer agent")[0]?.disabled).toBe(true);
  // A job that no longer waits closes the dialog by itself.
  act(() => main.send("onJobs", { running: [], jobs: [{ ...job, status: "stopped" }] }));
  expect(text()).toBe("");
  // Waiting alone isn't enough: a request whose source isn't "structured" never opens the dialog.
  listed[0] = { ...job, questionRequest: { requestId: "r", source: "inferred", questions } };
  await open();
  expect(text()).toBe("");
  act(() => root.unmount());
  end();
});
