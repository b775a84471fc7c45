/*
 * Takes a new user from the greeting to a first answer. The greeting window connects an account at
 * a local console service and then gives way to the chat window, where a question goes to the
 * local model service. The last check ties the two together, as the model request must carry the
 * key from the account.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { until } from "../testing/browserWindows.ts";
import { type ConsoleService, startConsoleService } from "../testing/services/consoleService.ts";
import { says } from "../testing/services/modelService.ts";
import { type StartedProgram, startedProgram } from "./startedProgram.ts";

let account: ConsoleService;
let program: StartedProgram;

beforeEach(async () => {
  account = await startConsoleService();
  const env = { MORVANE_API_KEY: "", MORVANE_CONSOLE_URL: account.url };
  program = await startedProgram({ settings: {}, env });
});
afterEach(async () => {
  await program.end();
  await account.close();
});

test("a new user connects an account and asks a first question", async () => {
  const greeting = await program.window("onboarding");
  await greeting.locator("label ::-p-text(Engineering)").click();
  await greeting.locator("button ::-p-text(Connect Morvane account)").click();
  await greeting.waitForSelector("::-p-text(WXYZ-2345)");
  await greeting.waitForSelector("::-p-text(ready to run tasks)");
  await greeting.locator("button ::-p-text(Explore Mivo)").click();
  const chat = await program.window("chat");
  await until(() => greeting.isClosed(), "the greeting to close");
  // The answer is lined up before the question is sent, so the model service has it when the
  // request comes.
  program.service.answer(says("Welcome aboard."));
  await chat.locator("textarea").fill("Hello");
  await chat.keyboard.press("Enter");
  await chat.waitForSelector("::-p-text(Welcome aboard.)");
  // The test sets this key nowhere itself, so it can only have come through connecting the
  // account.
  expect(program.service.requests.at(-1)?.headers.authorization).toBe("Bearer mv_key");
});
