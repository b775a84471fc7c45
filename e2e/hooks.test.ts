/*
 * Makes a hook by hand in the settings, then drops files into the folder it watches. The program
 * is killed during the first run and started again, so the test sees both how a broken run is
 * recorded and whether the hook still works. What happened is read from the window's list of runs
 * and from the chats that the model service received.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { until } from "../testing/browserWindows.ts";
import { says } from "../testing/services/modelService.ts";
import { programForEachTest } from "./programForEachTest.ts";
import type { StartedProgram } from "./startedProgram.ts";

let program: StartedProgram;

programForEachTest((started) => {
  program = started;
});

test("a hook made in the settings runs for a new file; a run that a crash breaks off is over, and the next file runs", async () => {
  const { home, service } = program;
  const inbox = join(home, "inbox");
  // The folder is there before the hook is made. The form is later given "~/inbox", which stands
  // for this folder because `home` is the program's home.
  mkdirSync(inbox);
  const press = (name: string) => program.chat.locator(`aria/${name}[role='button']`).click();
  const fill = (name: string, text: string) =>
    program.chat.locator(`aria/${name}[role='textbox']`).fill(text);
  /** The hook's runs as the window shows them, newest first, once `count` of them are over. */
  async function endedRuns(count: number) {
    // Kept outside the wait so that the rows returned are the very ones that passed the check, not
    // a later reading.
    let rows: (string | null)[] = [];
    await until(async () => {
      rows = await program.chat.$$eval("section[aria-label='Inbox'] li", (items) =>
        items.map((item) => item.textContent),
      );
      return rows.length === count && !/Queued|Running/.test(rows.join());
    }, `${count} runs to be over`);
    return rows;
  }

  await program.chat.waitForSelector("textarea");
  await program.chat.keyboard.down("Control");
  await program.chat.keyboard.press(",");
  await program.chat.keyboard.up("Control");
  await press("Hooks");
  await press("Create your first hook");
  await fill("Name", "Inbox");
  await program.chat.locator("aria/File created Run when a file appears in a folder.").click();
  await press("Next");
  await fill("Folder", "~/inbox");
  await press("Next");
  await fill("Instruction", "Say what the file is about.");
  await press("Next");
  await press("Enable hook");
  await program.chat.locator("::-p-text(Hook created and enabled.)").wait();

  // This answer never comes, which holds the run open until the kill.
  service.answer(() => new Promise(() => {}));
  writeFileSync(join(inbox, "bill.txt"), "To pay: 12");
  // Once the model has the request, the run has surely begun. A kill before that could hit a file
  // that was not yet noticed.
  await until(() => service.chats().length === 1, "the model to hear of the file");
  await program.kill();
  await program.restart();

  await program.chat.locator("nav[aria-label='Chats'] li button").click();
  // The broken run must be closed as Discarded after the restart. If it stayed Queued or Running,
  // `endedRuns` would wait in vain.
  expect(await endedRuns(1)).toEqual([expect.stringMatching(/bill\.txt.*Discarded/)]);
  service.answer(says("It is a letter."));
  writeFileSync(join(inbox, "letter.txt"), "Dear all");
  expect(await endedRuns(2)).toEqual([
    expect.stringMatching(/letter\.txt.*Completed/),
    expect.stringMatching(/bill\.txt.*Discarded/),
  ]);
  // One chat for each file: the run for `bill.txt` was not tried again after the restart.
  expect(service.chats()).toHaveLength(2);
});
