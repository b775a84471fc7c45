/*
 * These tests drive the delegation panel together with a real settings panel over a fake main
 * process, and check two ends: the selection in the panel's store, and the patch that reaches
 * saveSettings. Each panel test goes through opened, which starts both panels and waits for their
 * first answers before it hands out the handlers. The last test needs no panel and calls the
 * functions behind it directly, with detections that are absent, empty or mixed.
 */
import { expect, test } from "vitest";
import type { SettingsSnapshot } from "../../../../../common/settings/settingsSnapshot.ts";
import { fakeMain } from "../../../../../testing/fakeMain.ts";
import { delegationHarnessRows, effectiveDelegationModel } from "./delegation.ts";
import { createDelegationPanel } from "./delegationPanel.ts";
import { createSettingsPanel } from "./settingsPanel.ts";

/**
 * The order counts: under the smart strategy a selection is sorted to c1, c2, x1, however it was
 * ticked.
 */
const catalog = {
  claude: [
    { id: "c1", label: "C1" },
    { id: "c2", label: "C2" },
  ],
  codex: [{ id: "x1", label: "X1" }],
};
const agent = (key: string, found: boolean, error: string | null = null) => ({
  ...{ key, label: key.toUpperCase(), found, path: null, version: null, error },
});
/**
 * A timer fires only after the promise callbacks that are already queued, so the fake's answers
 * are in the stores by then.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve));

/** The page as it opens on these settings, with only codex installed. */
async function opened(settings: Partial<SettingsSnapshot>) {
  const main = fakeMain({
    getSettings: () => ({
      ...{ delegationModels: [], delegationStrategy: "fixed", frontier: "off", frontierEffort: "medium" },
      ...{
        frontierModelByHarness: {},
        frontierModels: catalog,
        settingsSources: {},
        allowlist: [],
        models: [],
      },
      ...settings,
    }),
    // The agent that isn't installed comes first, so a test that ends with codex shows that the
    // detection decided and not mere order.
    detectHarnesses: () => [agent("claude", false), agent("codex", true)],
  });
  // The scheduler drops what it is given, so nothing that the settings panel puts off by it ever
  // runs here.
  const panel = createSettingsPanel({ api: main.api, schedule: () => () => {}, ask: async () => true });
  const delegation = createDelegationPanel(main.api, panel);
  panel.start();
  delegation.start();
  await settled();
  return {
    delegation,
    picked: () => delegation.store.get().selection.map(({ model, effort }) => `${model} ${effort}`),
    // The argument of the latest save, or undefined when nothing was saved.
    saved: () => main.called("saveSettings").at(-1)?.[0],
  };
}

test("one model is picked at a time, or several, of which the first installed one runs", async () => {
  const { delegation, picked, saved } = await opened({});
  expect(picked()).toEqual([]);
  delegation.onToggleDelegationModel("codex", "x1", true);
  delegation.onToggleDelegationModel("claude", "c2", true);
  // Under the fixed strategy the second tick replaces the first, so x1 is gone.
  expect(picked()).toEqual(["c2 medium"]);
  delegation.onSetDelegationStrategy("smart");
  delegation.onToggleDelegationModel("codex", "x1", true);
  delegation.onToggleDelegationModel("claude", "c1", true);
  delegation.onSetDelegationEffort("codex", "x1", "high");
  expect(picked()).toEqual(["c1 medium", "c2 medium", "x1 high"]);
  // Two agents give "auto". The effort is that of x1, since codex is the installed one, while
  // claude is stored with c1, its first model in the sorted selection.
  expect(saved()).toMatchObject({
    delegationStrategy: "smart",
    frontier: "auto",
    frontierEffort: "high",
    frontierModelByHarness: { claude: "c1", codex: "x1" },
  });
  delegation.onSetDelegationStrategy("fixed");
  // c1 stands first, but claude is missing, so x1 is the one that remains.
  expect(picked()).toEqual(["x1 high"]);
  expect(saved()).toMatchObject({ frontier: "codex", delegationModels: [{ model: "x1" }] });
  delegation.onToggleDelegationModel("codex", "x1", false);
  // With nothing picked the patch has no effort and no models by agent, hence the exact
  // comparison.
  expect(saved()).toEqual({ delegationStrategy: "fixed", delegationModels: [], frontier: "off" });
});

test("what older versions stored is taken over, and nothing is saved by looking", async () => {
  const older = {
    frontier: "auto",
    frontierEffort: "high",
    frontierModelByHarness: { claude: "c1", codex: "x1" },
  };
  const { picked, saved } = await opened(older);
  // Before the detection answers this would be c1, the first of the two; the answer turns it into
  // x1.
  expect(picked()).toEqual(["x1 high"]);
  expect((await opened({ ...older, delegationStrategy: "smart" })).picked()).toEqual(["c1 high", "x1 high"]);
  expect(saved()).toBeUndefined();
});

test.each([
  ["nothing has answered", null, "", ["pending", "pending"]],
  ["the check failed", [], "No.", ["unknown", "unknown"]],
  [
    "one can't be run",
    [agent("claude", false, "Broken."), agent("other", true)],
    "",
    ["unknown", "missing", "installed"],
  ],
])("agents while %s", (_, detections, error, states) => {
  // No detections at all means pending, an empty list with an error means unknown. In the last
  // case codex was not reported and counts as missing, and "other", which the catalog lacks, gets
  // a row at the end.
  const rows = delegationHarnessRows(catalog as never, detections, error, []);
  expect(rows.map(({ state }) => state)).toEqual(states);
  expect(
    effectiveDelegationModel([{ harness: "codex", model: "x1", effort: "low" }], detections),
  ).toBeUndefined();
});
