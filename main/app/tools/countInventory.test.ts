/*
 * Runs the program against a console service of the test's own, has the tools rebuilt once more
 * and quits. It then checks that a single snapshot arrived, with as many tools as the page was
 * shown.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { programForTests } from "../../../testing/runningProgram.ts";
import { startConsoleService } from "../../../testing/services/consoleService.ts";

/**
 * Made once for the file; the test writes into its folder before starting it.
 */
const program = programForTests();

test("a start is counted with the tools that there are, however often these were put together", async () => {
  const makers = await startConsoleService();
  onTestFinished(makers.close);
  makers.answers["/v1/usage"] = { body: {} };
  const settings = { onboarded: true, telemetryPrompted: true, shareToolSafety: true };
  writeFileSync(join(program.folder, "data/settings.json"), JSON.stringify(settings));
  const page = await program.start({ MORVANE_MIVO_TELEMETRY_URL: `${makers.url}/v1/usage` });
  const { length } = await page.listTools();
  // Puts the same tools together again.
  await page.refreshConnectors();
  program.shell.app.quit();
  // Events may be spread over several posts, so those of all batches are put in one list.
  const counted = () =>
    makers.requests
      .filter(({ path }) => path === "/v1/usage")
      .flatMap(({ body }) => (body as { events: { name: string; props: object }[] }).events);
  // Posts arrive in their own time; looking at once could find the list still empty.
  await expect.poll(() => counted().map(({ name }) => name)).toContain("app_open");
  // A list given to `toMatchObject` must match in length too, so a second snapshot would fail
  // here.
  expect(counted().filter(({ name }) => name === "inventory_snapshot")).toMatchObject([
    { props: { tool_count: length, connected_connector_count: 0 } },
  ]);
});
