/*
 * Pins down where a message goes (form, offer or task), what description is cut out of it, and
 * which tool calls are blocked while a complaint is answered. The tables run through the two
 * exported functions alone, so the word lists and patterns behind them can change as long as these
 * outcomes hold.
 */
import { expect, test } from "vitest";
import { isFeedbackMisfiling, routeFeedbackIntent } from "./feedbackIntent.ts";

test.each([
  ["report a bug", "form", ""],
  ["I’d like to give you some feedback, please!", "form", ""],
  ["report a bug: the composer drops my text.", "form", "the composer drops my text"],
  [
    "I want to report a problem with the chat  windows - they flicker",
    "form",
    "the chat  windows - they flicker",
  ],
  ["report a bug: Mivo’s window stays blank", "form", "Mivo’s window stays blank"],
  ["report a bug: the build fails", "task", ""],
  ["please file a bug in jira about the login page of mivo", "task", ""],
  ["open a github issue: mivo crashes", "task", ""],
  [
    "the stop button is broken, can you file a bug?",
    "offer",
    "the stop button is broken, can you file a bug",
  ],
  ["The transcript is stuck. Please report it", "offer", "The transcript is stuck. Please report it"],
  ["find out why the transcript is stuck", "task", ""],
  ["why does the bug report script fail", "task", ""],
  ["", "task", ""],
])("%s → %s", (message, route, description) => {
  expect(routeFeedbackIntent(message)).toEqual({ route, description });
});

// The leading product name makes the complaint pattern run over the whole text too. Long runs of
// one piece bring out patterns that start again at each character, whose time would grow with the
// square of the length.
test("pasted data of any size doesn't hold the program up", () => {
  for (const piece of ['{ "id": 1, "url": "https://example.com" },\n', "a, ", " ", "."]) {
    expect(routeFeedbackIntent(`Mivo ${piece.repeat(100_000)}x`).route).toBe("task");
  }
});

// Each row is also tried with the route "task", where even a filing command must pass.
test.each([
  ["mcp__github__create_issue", null, true],
  ["linear-list-issues", null, false],
  ["run_command", 'cd web && GH  issue create -t "Stop button"', true],
  ["run_command", "$(bd quick x)", true],
  ["run_command", "gh issue list", false],
  ["run_command", "git commit -m 'gh-issue create'", false],
])("while a complaint is answered, %s %s files it: %s", (name, command, expected) => {
  expect(isFeedbackMisfiling("offer", { name, command })).toBe(expected);
  expect(isFeedbackMisfiling("task", { name, command })).toBe(false);
});
