/*
 * Checks the three steps behind the suggestions: the starters for a situation, the feed that ranks
 * and joins the sources, and the help offered after a failed command. They are tried apart, on
 * plain values, with no files or network. For the failures, a list of session events is first
 * reduced to the outcome of the last turn, and the suggestions are made from that.
 */
import { expect, test } from "vitest";
import type { MachineShape } from "../../../common/settings/machineShape.ts";
import { starterSuggestions } from "./starterSuggestions.ts";
import { buildSuggestionFeed, makeFeedItem, speculationOutcome } from "./suggestionFeed.ts";
import { lastTurnOutcome, unblockSuggestions } from "./unblockSuggestions.ts";

/**
 * The shape opens the rows for git, gh and node, but at weight 3 they stay below the general ones
 * and don't show in a list of four.
 */
const developer: MachineShape = { tools: ["git", "gh", "node"], apps: [], frontier: [], shape: "developer" };

// The terminal row weighs 6 and leads, and general rows of weight 5 follow by alphabet. The
// engineer's row then replaces the fourth, "Summarize this into a status update". In the second
// case no role does so, and that row stays. "Search" contains "arc" but must not pass for the
// browser, while the title alone is enough for Xcode.
test.each([
  [
    "a developer in a terminal",
    { scan: developer, role: "Engineer", context: { frontApp: "iTerm2" } },
    [
      "Explain the last command's output",
      "Catch me up on this thread",
      "Grab the text on my screen as a table",
      "Review my uncommitted changes",
    ],
  ],
  [
    "nobody in particular",
    { context: { frontApp: "Search", windowTitle: "Xcode" } },
    [
      "Build and run the current Xcode scheme",
      "Catch me up on this thread",
      "Grab the text on my screen as a table",
      "Summarize this into a status update",
    ],
  ],
])("starters for %s", (_, situation, intents) => {
  expect(starterSuggestions(situation).map(({ intent }) => intent)).toEqual(intents);
});

test("the window in front gives a suggestion its reason", () => {
  // The same ask is also among the general rows with another reason. The window's row outweighs
  // it, and comes before the Slack reply by alphabet.
  const [first] = starterSuggestions({ context: { frontApp: "Slack" } });
  expect(first).toEqual({
    intent: "Catch me up on this thread",
    reason: "You're in Slack",
    tools: ["read_file"],
    action: "capture",
  });
});

test("the feed holds each ask once: by where it comes from, by what the user took before, by confidence", () => {
  // "a" stays as speculation because that source ranks before starters, and it precedes "b" by 0.9
  // to 0.5. "Known?" was taken before, which beats the full confidence of "sure". The blank ask
  // vanishes, which leaves exactly five.
  const feed = buildSuggestionFeed(
    {
      unblock: [{ intent: "z" }],
      speculation: [{ intent: "b", confidence: 0.5 }, { intent: "a", confidence: 0.9 }, { intent: " " }],
      starters: [{ intent: "a" }, { intent: "sure", confidence: 1 }, { intent: "Known?" }],
      learnedPreferenceLabels: ["known"],
    },
    { max: 5 },
  );
  expect(feed.map(({ id }) => id)).toEqual([
    "unblock:z",
    "speculation:a",
    "speculation:b",
    "starter:Known?",
    "starter:sure",
  ]);
  // One field of each kind that is dropped: a tool that isn't text, a label of blanks, and a
  // confidence given as text.
  const raw = {
    intent: " a ",
    tools: ["x", " x", 1],
    destination: { locator: "~/p", label: " " },
    confidence: "1",
  };
  expect(makeFeedItem("starter", raw)).toEqual({
    id: "starter:a",
    source: "starter",
    intent: "a",
    tools: ["x"],
    destination: { locator: "~/p" },
  });
  expect(speculationOutcome(feed, " b ")).toEqual({ predicted: true, accepted: true });
});

test.each([
  ["zsh: command not found: rg", "Install rg"],
  ["bash: line 1: docker-compose: command not found", "Install docker-compose"],
  ["Error: listen EADDRINUSE: address already in use :::3000", "Find and stop the process using port 3000"],
  ["bind: address already in use 127.0.0.1:8080", "Find and stop the process using port 8080"],
  ["Address already in use\n  at line 1817", "Find and stop the process using that port"],
  ["error during connect: is docker up?", "Start the Docker daemon"],
  ["all is well", undefined],
])("%s: %s", (output, intent) => {
  // The exit code stays at 1, so only the output decides between the cases.
  const result = { output, exitCode: 1 };
  expect(unblockSuggestions({ assistantText: "", result })[0]?.intent).toBe(intent);
});

test("only a command that ran and failed last needs help, and no more than three ways of it", () => {
  // Four different failures in one output, so that the limit of three has something to cut.
  const output = "permission denied; cannot find module x; not a git repository; gh auth login";
  // The fields are spread last and so override the failing result. The success before it and the
  // closing text after it must not change the outcome.
  const after = (fields: object) =>
    unblockSuggestions(
      lastTurnOutcome([
        { type: "tool_result", exitCode: 0 },
        { type: "tool_result", exitCode: 1, output, ...fields },
        { type: "assistant_done", text: "It failed." },
      ]),
    ).length;
  expect([after({}), after({ denied: true }), after({ aborted: true }), after({ exitCode: 0 })]).toEqual([
    3, 0, 0, 0,
  ]);
  // Once the user has written again, the earlier failure no longer calls for help.
  const thanked = { type: "user_prompt", text: "Thanks" };
  const failed = { type: "tool_result", exitCode: 1, output };
  expect(unblockSuggestions(lastTurnOutcome([failed, thanked]))).toEqual([]);
});
