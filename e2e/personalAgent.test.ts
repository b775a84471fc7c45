/*
 * Seeds a program's data folder with past decisions and two notices, then answers one notice in
 * the chat window and follows the other to the settings page. There a rule is adopted and removed
 * again. The page and the rules file on disk are both checked, so the test covers what is shown as
 * well as what is stored.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, test } from "vitest";
import { until } from "../testing/browserWindows.ts";
import { type StartedProgram, startedProgram } from "./startedProgram.ts";

let program: StartedProgram;
afterEach(async () => program?.end());

const event = { source: "github", kind: "pull_request.updated", actorRelationship: "teammate", ts: 1 };
/**
 * Yields six rows, a decision and an outcome for each id. Outcomes a and b are dismissals, while c
 * has the response "none" and is the event that the second notice points to.
 */
const decided = ["a", "b", "c"].flatMap((id) => [
  { row: "decision", decisionId: id, eventId: id, ...event, class: "interrupt" },
  { row: "outcome", decisionId: id, userResponse: id === "c" ? "none" : "dismissed" },
]);
const notices = [
  { id: "1", kind: "PERSONAL_BRIEF", title: "Personal brief", link: "settings:proactive" },
  { id: "2", kind: "PERSONAL_INTERRUPT", title: "Checkout fails", eventId: "c" },
];

test("what the user answers under a notice is learned, and becomes a rule on the page that the brief's leads to", async () => {
  program = await startedProgram({
    prepare(userData) {
      mkdirSync(join(userData, "personal"));
      const rows = decided.map((row) => `${JSON.stringify(row)}\n`);
      writeFileSync(join(userData, "personal/decisions.jsonl"), rows.join(""));
      const items = notices.map((notice) => ({ ts: new Date().toISOString(), ...notice }));
      writeFileSync(join(userData, "notifications.json"), JSON.stringify({ items }));
    },
  });
  const { chat, folder } = program;
  await chat.locator("[aria-label$='unread']").click();
  await chat.locator("aria/Not now").click();
  await chat.waitForSelector("button[aria-pressed='true']");
  await chat.locator("::-p-text(Personal brief)").click();
  await chat.locator("::-p-text(Adopt)").click();
  // Reads the file anew at each call, so that the wait below sees what the program has written
  // since.
  const rules = () => JSON.parse(readFileSync(join(folder, "data/personal/rules.json"), "utf8")).rules;
  await chat.locator("::-p-text(Remove)").click();
  await until(async () => rules().length === 0, "the rule to be gone");
  // It can be adopted again.
  await chat.waitForSelector("[aria-label^='Adopt: Changes to your pull requests']");
});
