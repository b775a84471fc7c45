/*
 * Runs prompts against a small made-up catalog and checks which connector is offered, which gap is
 * reported and how the notes are worded. The order of the catalog matters, because the first entry
 * that fits wins: three entries share the phrase "excel", and platform, programs and registered
 * tools decide between them. Most offers go through a helper that reduces them to an id; tests
 * that need other surroundings call `connectorOffer` directly. The last table checks the prefixes
 * of tool names, by which the code tells whether a connector is present.
 */
import { describe, expect, test } from "vitest";
import { connectorToolPrefix } from "../../tools/registry/connectorToolPrefix.ts";
import {
  connectorOffer,
  gapNoteForModel,
  gapNoteForUser,
  type OfferedConnector,
  offerNoteForModel,
  offerNoteForUser,
  routeGap,
} from "./connectorOffers.ts";

const catalog: OfferedConnector[] = [
  { id: "mac-sheets", title: "Mac Sheets", offerWhen: ["excel"], requires: { platforms: ["darwin"] } },
  { id: "sheet-cli", title: "Sheet CLI", offerWhen: ["excel", "csv"], requires: { bins: ["sheets"] } },
  {
    id: "office-mcp",
    title: "Office",
    unlocks: "Live edits.",
    offerWhen: ["excel", "spreadsheet", "pivot table", ".docx", "my calendar"],
    install: { command: "get office" },
  },
  {
    id: "jira-mcp",
    title: "Jira",
    offerWhen: ["jira"],
    routeGaps: [{ capability: "list issues", when: ["list", "my issues"], servedBy: ["search"] }],
    install: { unavailable: "No release yet." },
  },
];

/**
 * Every program is found here, so "sheet-cli" counts as installed and is never the answer; on
 * Linux "mac-sheets" drops out too.
 */
function offered(prompt: string, registered: string[] = [], platform = "linux") {
  const registeredTools = new Set(registered);
  return connectorOffer(prompt, { platform, hasBin: () => true, registeredTools, catalog })?.id ?? null;
}

describe("a connector is offered", () => {
  // Work on a subject gives an offer, a question about it gives null. The calendar row is a
  // question as well, but its phrase holds "my". "excellent" and "excelé" fail because a letter
  // follows the phrase.
  test.each([
    ["Sort my spreadsheet by date", "office-mcp"],
    ["What is a pivot table?", null],
    ["Could you please explain how to sort a pivot table", null],
    ["Can you sort the pivot table?", "office-mcp"],
    ["What is on my calendar?", "office-mcp"],
    ["What is a pivot table, and how do I read one", null],
    ["Explain the pivot table, then sort it", "office-mcp"],
    ["What does report.docx read like?", null],
    ["Fix the typos in report.DOCX", "office-mcp"],
    ["Make excellent coffee", null],
    ["Übersetze das: read excelé", null],
    // The second line goes on in the question of the first.
    ["What is a pivot table\nsort order", null],
    ["What is a pivot table without\nsort order", "office-mcp"],
    ["What is a pivot table\n\nsort order", "office-mcp"],
    ["  ", null],
  ])("for %j: %s", (prompt, id) => {
    expect(offered(prompt)).toBe(id);
  });

  test("only where it can run and isn't there yet", () => {
    expect(offered("Sort the excel file", [], "darwin")).toBe("mac-sheets");
    expect(offered("Sort the excel file", ["office_open"])).toBeNull();
    // The underscore belongs to the prefix: "officer_open" doesn't begin with "office_".
    expect(offered("Sort the excel file", ["officer_open"])).toBe("office-mcp");
    const registeredTools = new Set<string>();
    // With its program missing, "sheet-cli" is no longer taken for installed and can be offered.
    const withoutPrograms = { platform: "linux", hasBin: () => false, registeredTools, catalog };
    expect(connectorOffer("Sort the csv", withoutPrograms)?.id).toBe("sheet-cli");
    expect(offered("Sort the csv")).toBeNull();
    expect(offered("Sort the excel file", [], "ios")).toBeNull();
    // No tool is registered, so being signed in is all that holds the offer back.
    const signedIn = catalog.map((entry) => ({ ...entry, isSignedIn: () => entry.id === "office-mcp" }));
    expect(connectorOffer("Sort my spreadsheet", { ...withoutPrograms, catalog: signedIn })).toBeNull();
  });
});

test("a connected connector tells what it can't do, until a tool does it", () => {
  const gap = (prompt: string, ...names: string[]) =>
    routeGap(prompt, { registeredTools: new Set(names), catalog });
  // `matched` comes from the connector's own phrases, `triggers` from those of the gap; a gap
  // needs both.
  expect(gap("List my issues in jira", "jira_get")).toEqual({
    id: "jira-mcp",
    title: "Jira",
    capability: "list issues",
    matched: ["jira"],
    triggers: ["list", "my issues"],
  });
  // "jira_search" is the prefix with the operation in `servedBy`, which closes the gap. Without
  // any Jira tool the connector isn't present, and the last prompt has no phrase of the gap.
  expect(gap("List my issues in jira", "jira_get", "jira_search")).toBeNull();
  expect(gap("List my issues in jira")).toBeNull();
  expect(gap("Move the jira ticket", "jira_get")).toBeNull();
});

test("notes name the way to get a connector, or that there is none", () => {
  const offer = (prompt: string) =>
    connectorOffer(prompt, { platform: "linux", registeredTools: new Set(), catalog });
  const office = offer("Sort my spreadsheet");
  const jira = offer("Move the jira ticket");
  const gap = routeGap("List jira", { registeredTools: new Set(["jira_get"]), catalog });
  if (!office || !jira || !gap) throw new Error("nothing was found");
  expect(offerNoteForUser(office)).toBe(
    'I could have done this for you directly — Mivo has a connector for it, "Office", and it is not installed here. It adds: Live edits. Install it with `get office`, or open Tools to see it.',
  );
  expect(offerNoteForUser(jira)).toMatch(/not installed here\. No release yet\.$/);
  // With neither a command nor a reason, the note falls back to pointing at Tools.
  expect(offerNoteForUser({ ...jira, installUnavailable: "" })).toMatch(/here\. Open Tools to connect it\.$/);
  expect(offerNoteForModel(office)).toMatch(/were the only way\.$/);
  expect(offerNoteForModel(jira)).toMatch(/do not invent a command: No release yet\.$/);
  expect(gapNoteForUser(gap)).toContain('"Jira" connector is connected here, but it cannot list issues — ');
  expect(gapNoteForModel(gap)).toContain("(jira-mcp) is connected, but it cannot list issues. No tool");
});

// An explicit prefix wins over the id, and "mcp" stays when nothing else would be left.
test.each([
  [{ id: "google-drive" }, "google_drive"],
  [{ id: "slack-team-bot-mcp" }, "slack_team_bot"],
  [{ id: "x", prefix: "amp" }, "amp"],
  [{ id: "mcp" }, "mcp"],
  [{ id: "mcpb-abc" }, "b_abc"],
])("the tools of %j begin with %s", (connector, prefix) => {
  expect(connectorToolPrefix(connector)).toBe(prefix);
});
