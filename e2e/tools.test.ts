/*
 * Installs a tool from the settings page, opens its page and runs it from there in a chat. The
 * test passes when the tool's output turns up in the first request to the model.
 */
import { expect, test } from "vitest";
import { until } from "../testing/browserWindows.ts";
import { programForEachTest } from "./programForEachTest.ts";
import type { StartedProgram } from "./startedProgram.ts";

let program: StartedProgram;

programForEachTest((started) => {
  program = started;
});

test("a tool is added with one click, and a chat runs it from its page", async () => {
  const { chat, service } = program;
  const press = (name: string) => chat.locator(`aria/${name}[role='button']`).click();
  await chat.waitForSelector("textarea");
  await chat.keyboard.down("Control");
  await chat.keyboard.press(",");
  await chat.keyboard.up("Control");
  await press("Add tools");
  await chat.locator("input[aria-label='Search tools']").fill("disk_free");
  await press("Install");
  await chat.locator("aria/Disable disk_free[role='switch']").wait();
  await press("Open Check disk space details");
  await press("Run Check disk space");
  // The tool's page is ready only after loading, and pressing Run earlier could be lost.
  await chat.waitForSelector('article[data-ready="true"]');
  await press("Run");
  await until(() => service.chats().length > 0, "the model to hear of it");
  // In JSON the output's line breaks are escaped, so the dot can match across what were several
  // lines.
  expect(JSON.stringify(service.chats()[0]?.messages)).toMatch(/Filesystem.*Use%/);
});
