import { expect, test } from "vitest";
import { createQuitSteps } from "./quitSteps.ts";

test("ends run once, in the order of quitting, also after one that fails", () => {
  const log: string[] = [];
  const steps = createQuitSteps((step) => log.push(`${step} failed`));
  steps.add("connectors", () => log.push("connectors"));
  steps.add("approvals", () => {
    throw new Error("gone");
  });
  steps.add("turns", () => log.push("turns"));
  steps.add("turns", () => log.push("more turns"));
  steps.onBeforeQuit();
  steps.onBeforeQuit();
  expect(log).toEqual(["turns", "more turns", "approvals failed", "connectors"]);
});
