/*
 * Follows a routine from an ordinary chat to a tool that the model can call. The chat reads a
 * file, is made repeatable from its menu and is run three times on the settings page. The program
 * is then killed and restarted, and a new chat calls the routine by its tool name.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { callsTools, type ModelScript, says } from "../testing/services/modelService.ts";
import { programForEachTest } from "./programForEachTest.ts";
import type { StartedProgram } from "./startedProgram.ts";

let program: StartedProgram;

programForEachTest((started) => {
  program = started;
});

test("a chat made repeatable is a tool of the agent after three clean runs, also after a crash", async () => {
  const { home, service } = program;
  const project = join(home, "project");
  mkdirSync(project);
  writeFileSync(join(project, "notes.md"), "Buy milk.");
  // Takes the page from the program at each call, since the restart puts a new page in its place.
  const shows = (text: string) => program.chat.locator(`::-p-text(${text})`).wait();
  async function ask(prompt: string) {
    await program.chat.locator("textarea").fill(prompt);
    await program.chat.keyboard.press("Enter");
  }

  service.answer(callsTools(["read_file", { path: "notes.md" }]), says("It says to buy milk."));
  await ask(`Read the notes in ${project}`);
  await shows("It says to buy milk.");
  await program.chat.locator("nav[aria-label='Chats'] li button").click({ button: "right" });
  await program.chat.locator("::-p-text(Make it repeatable)").click();

  await program.chat.keyboard.down("Control");
  await program.chat.keyboard.press(",");
  await program.chat.keyboard.up("Control");
  await program.chat.locator("aria/Skills[role='button']").click();
  // Each run's result must be shown before the next is started; the third shows the graduation
  // instead of a count.
  for (const runs of ["1 clean run(s)", "2 clean run(s)", "graduated · routine_read_the_notes"]) {
    await program.chat.locator("aria/Run for real[role='button']").click();
    await shows(runs);
  }

  await program.kill();
  await program.restart();
  // The name is looked up among the tools the program really offers, by its beginning only. If the
  // routine isn't offered, the empty name calls nothing that exists.
  const callsRoutine: ModelScript = ({ tools = [] }) => {
    const names = tools.map((tool) => tool.function.name);
    return callsTools([names.find((name) => name.startsWith("routine_read_the_notes")) ?? "", {}]);
  };
  service.answer(callsRoutine, says("Still milk."));
  await ask(`And now in ${project}?`);
  await shows("Still milk.");
  const told = JSON.stringify(service.chats().at(-1)?.messages);
  // The messages are compared as JSON, where a line break is a backslash and an n, hence the
  // doubled backslash.
  expect(told).toContain("ok (every step succeeded)\\nBuy milk.");
});
