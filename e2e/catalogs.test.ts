/*
 * Adds a tool registry, run by the test itself, as a catalog in the settings, installs a bundle
 * from it and opens the details of the result. Registry and program are started anew before a test
 * and ended after it, the program first, so that the registry outlasts its client.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import {
  publishedBundle,
  startToolRegistryService,
  type ToolRegistryService,
} from "../testing/services/toolRegistryService.ts";
import { type StartedProgram, startedProgram } from "./startedProgram.ts";

let program: StartedProgram;
let registry: ToolRegistryService;

beforeEach(async () => {
  registry = await startToolRegistryService();
  program = await startedProgram();
});
afterEach(async ({ task }) => {
  // Has to come before the program ends, while there is still a window to picture.
  if (task.result?.state === "fail") await program.keepScreenshot(task.name);
  await program.end();
  await registry.end();
});

test("a catalog is added, one of its tools reviewed and installed, and its page tells what runs it", async () => {
  const { chat } = program;
  // Offered before the catalog is added, so that the first listing already contains it.
  registry.offer("example/everything", await publishedBundle());
  const press = (name: string) => chat.locator(`aria/${name}[role='button']`).click();
  await chat.waitForSelector("textarea");
  await chat.keyboard.down("Control");
  await chat.keyboard.press(",");
  await chat.keyboard.up("Control");
  await press("Catalogs");
  await chat.locator("input[type='url']").fill(registry.url);
  await press("Add");
  await press("Review example/everything");
  await press("Install pinned bundle");
  // The button to remove it shows that the installation is done; only then does the test leave the
  // page.
  await chat.locator("aria/Remove example/everything[role='button']").wait();
  await press("Connectors");
  await press("Open example/everything details");
  expect(await chat.locator("::-p-text(Confined by)").wait()).toBeTruthy();
});
