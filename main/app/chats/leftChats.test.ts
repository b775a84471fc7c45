/*
 * Checks what remains of a chat when the user turns to another: what the model is told on coming
 * back, whether a summary is made twice, and which files still hold its text. The chats run one
 * after the other through the page API, against a model service whose answers are queued and whose
 * requests are looked at afterwards. Because talk waits for the end of a turn, the newest request
 * belongs to the chat just used.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { PageApi } from "../../../common/pages/channels/pageChannels.ts";
import { next, programForTests } from "../../../testing/runningProgram.ts";
import { callsTools, says } from "../../../testing/services/modelService.ts";

const program = programForTests();
const lastSent = () => JSON.stringify(program.service.chats().at(-1)?.messages);

/** Waits for the end of the turn; answers the chat's id. */
async function talk(page: PageApi, say: () => Promise<unknown>): Promise<string> {
  // Listens before anything is said, since a quick turn could be over before a later listener was
  // in place.
  const done = next(page.onBusy, ({ busy }) => !busy);
  await say();
  return (await done).sessionId ?? "";
}

test("two chats used in turn both know what they read, and what was undone meanwhile", async () => {
  const page = await program.start();
  const { service, folder } = program;
  const path = join(folder, "home/shop/prices.txt");
  mkdirSync(join(folder, "home/shop"));
  writeFileSync(path, "A loaf is 4.20.");
  const changed = next(page.onEvent, ({ event }) => event.type === "file_changes");
  // Approves from the side while talk waits. The write needs the approval, so without it the turn
  // wouldn't end.
  const asked = next(page.onApproval).then(({ id }) => page.approve(id));
  // The first chat's turn uses up all three answers: a read, a write beside the file, and the
  // closing text.
  service.answer(
    callsTools(["read_file", { path }]),
    callsTools(["write_file", { path: `${path}.new`, content: "4.50" }]),
    says("Raised."),
  );
  const reading = await talk(page, () => page.startChat(`Raise the price in ${path}`));
  await asked;
  const picture = "data:image/png;base64,iVBORw0KGgo=";
  const looking = await talk(page, () =>
    page.startChat("What is this?", undefined, undefined, [{ dataUrl: picture }]),
  );
  const { event } = await changed;
  // Undone while the other chat is the current one, which is the case this test is about.
  await page.rewindFileChanges(reading, event.type === "file_changes" ? event.turnId : "");

  await talk(page, () => page.followUpSession(reading, "What was it before?"));
  // JSON escapes line breaks, so .* reaches across messages. The pattern also holds the order:
  // what was read, the undoing, the new question.
  expect(lastSent()).toMatch(/A loaf is 4\.20\..*The user undid the changes.*What was it before/);
  await talk(page, () => page.followUpSession(looking, "And its colour?"));
  expect(lastSent()).toContain(picture);
  // The undoing is news for the first chat only.
  expect(lastSent()).not.toContain("undid");
});

test("a very long chat isn't summarised again when the user comes back to it", async () => {
  const page = await program.start();
  // Requests without tools are taken to be the summaries.
  const summaries = () => program.service.chats().filter(({ tools }) => !tools);
  const long = await talk(page, () => page.startChat(`0 ${"x".repeat(85_000)}`));
  // With the opening message these are five of a good 85,000 characters, over 425,000 in all,
  // which brings about exactly one summary.
  for (let n = 1; n < 5; n++) await talk(page, () => page.followUp(`${n} ${"x".repeat(85_000)}`, long));
  expect(summaries()).toHaveLength(1);
  await talk(page, () => page.startChat("Something else"));
  await talk(page, () => page.followUpSession(long, "Go on"));
  expect(summaries()).toHaveLength(1);
  expect(lastSent()).toContain("Go on");
});

test("nothing of private chats stands on the disk once they are left, and after quitting", async () => {
  const { folder, service } = program;
  // Written before the start, so that the program finds the retention of 0 days when it loads its
  // settings.
  writeFileSync(join(folder, "data/settings.json"), '{"onboarded": true, "sessionRetentionDays": 0}');
  const page = await program.start();
  const path = join(folder, "home/notes.txt");
  /** Files of the program that tell of the chats. */
  const traces = () =>
    readdirSync(join(folder, "data"), { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map((entry) => join(entry.parentPath, entry.name))
      .filter((file) => readFileSync(file, "utf8").includes("heirloom"));
  const chat = async () => {
    // Written anew each time, because the chat before has overwritten the file. 9 characters
    // 20,000 times make 180,000.
    writeFileSync(path, "heirloom\n".repeat(20_000));
    service.answer(callsTools(["read_file", { path }]), callsTools(["write_file", { path, content: "" }]));
    const asked = next(page.onApproval).then(({ id }) => page.approve(id));
    await talk(page, () => page.startChat(`Sort the heirlooms in ${path}`));
    await asked;
  };
  await chat();
  const ofFirst = traces();
  // The first chat must leave traces while it is open; otherwise the checks below would pass
  // without proving anything.
  expect(ofFirst).not.toEqual([]);
  await chat();
  // The second chat is still open and may have files of its own, so only those of the first must
  // be gone.
  expect(traces().filter((file) => ofFirst.includes(file))).toEqual([]);
  program.shell.app.quit();
  // Nothing is awaited after quit, so the files have to be gone by the time it returns.
  expect(traces()).toEqual([]);
});
