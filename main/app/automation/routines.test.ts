/*
 * Follows routines from their making to their end in the running program, with a scripted model
 * service. The first test drafts one from a chat, runs it until it becomes a tool, makes it fail
 * and patches it. The second drafts from a sentence and sends routines through export, deletion
 * and import, watching that ids don't collide. The steps of each test build on one another, since
 * counts, ids and offers come from what ran before.
 */
import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { PageApi } from "../../../common/pages/channels/pageChannels.ts";
import { next, programForTests } from "../../../testing/runningProgram.ts";
import { callsTools, says } from "../../../testing/services/modelService.ts";

const program = programForTests();

/** Asks in a new chat of the project, and completes once it is answered. */
async function ask(page: PageApi, prompt: string): Promise<string> {
  // Relative paths such as `notes.md` are resolved in this folder, so it has to be set before the
  // chat starts.
  await page.setWorkingDirectory(join(program.folder, "project"), { forNextChat: true });
  const done = next(page.onEvent, ({ event }) => event.type === "assistant_done");
  await page.startChat(prompt);
  return (await done).sessionId;
}

/**
 * Reads the newest request that reached the model, so it has to be called after the chat it is
 * about.
 */
const toolsOffered = () =>
  program.service
    .chats()
    .at(-1)
    ?.tools?.map((tool) => tool.function.name) ?? [];

test("what a chat did runs as a tool after three clean runs, until a run fails", async () => {
  const { folder, service } = program;
  const notes = join(folder, "project/notes.md");
  writeFileSync(notes, "Buy milk.");
  let page = await program.start();
  // The second file doesn't exist, so one call succeeds and one fails. The draft must keep the
  // first and mention the other in its notes.
  service.answer(
    callsTools(["read_file", { path: "notes.md" }], ["read_file", { path: "gone.md" }]),
    says("It says to buy milk."),
  );
  const sessionId = await ask(page, "What do my notes say?");
  const source = { sessionId, name: "read_notes", description: "Read my notes" };
  const drafted = await page.draftRoutine(source);
  expect(drafted).toMatchObject({
    ok: true,
    routine: { id: "read_notes", steps: [{ id: "s1", tool: "read_file", args: { path: "notes.md" } }] },
    notes: [{ message: "skipped read_file: that call did not succeed" }],
  });
  // Reads `page` when it is called, not when it is made, so it goes on working after the restart
  // below puts a new page there.
  const run = (dryRun: boolean) => page.attemptRoutine({ id: "read_notes", dryRun });
  // A dry run does read the file, but doesn't count: the first real run after it still gives
  // `cleanRuns` 1.
  expect(await run(true)).toMatchObject({ outcome: { ok: true, output: "Buy milk." }, patches: [] });
  for (const cleanRuns of [1, 2, 3]) {
    expect(await run(false)).toMatchObject({ routine: { cleanRuns, graduated: cleanRuns === 3 } });
  }

  // It is there for the next chat, also after a restart, and reads without asking.
  program.shell.app.quit();
  page = await program.start();
  service.answer(callsTools(["routine_read_notes", {}]), says("Milk."));
  await ask(page, "Read my notes");
  expect(toolsOffered()).toContain("routine_read_notes");
  // The messages are searched as JSON, where a line break is written as a backslash and an n;
  // hence the doubled backslash.
  expect(JSON.stringify(service.chats().at(-1)?.messages)).toContain("every step succeeded)\\nBuy milk.");
  const episodes = () => readFileSync(join(folder, "data/memory/episodes.jsonl"), "utf8");
  // Polled, because the end of the answer doesn't tell whether this line has been written yet.
  await expect.poll(episodes).toContain('"skillId":"read_notes"');

  // With its file gone, the routine's one step must fail. A single failure takes the count back to
  // 0 and the routine back to a candidate.
  rmSync(notes);
  const failed = await run(false);
  expect(failed).toMatchObject({
    outcome: { ok: false, failedStep: "s1" },
    routines: [{ ladderState: "candidate", cleanRuns: 0 }],
  });
  // Tools are sent along with a request, so it takes another chat to see that this one is gone.
  await ask(page, "And now?");
  expect(toolsOffered()).not.toContain("routine_read_notes");

  const ids = failed.patches?.map(({ id }) => id);
  expect(ids).toEqual(["s1-parameterise", "s1-drop"]);
  const patch = { id: "read_notes", stepId: "s1", candidateId: "s1-parameterise" };
  // The fixed path becomes a parameter with the old value as its example. The folder of the chat
  // is written into the step, so that `notes.md` still points to the same place.
  expect(await page.patchRoutine(patch)).toMatchObject({
    routine: {
      steps: [{ args: { path: "{{path}}", cwd: join(folder, "project") } }],
      parameters: [{ name: "path", example: "notes.md" }],
    },
  });
  // Both patches were on offer after the failure, but the first one changed the step. The handler
  // looks the id up again and no longer finds it.
  expect(await page.patchRoutine({ ...patch, candidateId: "s1-drop" })).toEqual({
    ok: false,
    error: "that patch is not on offer",
  });
});

test("a sentence becomes a routine, which others can have, and none replaces another", async () => {
  const page = await program.start();
  const plan = {
    name: "look",
    steps: [{ tool: "list_dir", args: { path: program.folder } }, { tool: "nope" }],
  };
  // The first answer hides its plan between prose and a code fence, and the second holds none. One
  // must be found all the same, and the other leads to the fallback.
  program.service.answer(says(`Here it is:\n\`\`\`json\n${JSON.stringify(plan)}\n\`\`\``), says("I can't."));
  const first = await page.draftRoutineFromSentence({ sentence: "Look at the folder" });
  expect(first).toMatchObject({
    ok: true,
    source: "morvane",
    routine: { id: "look" },
    outcome: { ok: true },
  });
  expect(await page.draftRoutineFromSentence({ sentence: "Look!" })).toMatchObject({
    source: "fallback",
    routine: { id: "look_2" },
  });

  // A run keeps its place, so that a second press doesn't run its neighbour.
  expect(await page.attemptRoutine({ id: "look", dryRun: false })).toMatchObject({
    routines: [{ id: "look", lastFiredAt: expect.any(Number) }, { id: "look_2" }],
  });

  const exported = await page.exportRoutine("look");
  // A refused export would make this `false`, and the import below would then fail.
  const bundle = exported.ok && exported.bundle;
  expect(await page.deleteRoutine("look")).toMatchObject({ ok: true, routines: [{ id: "look_2" }] });
  const steps = [{ tool: "read_file" }, { tool: "far_away" }];
  // Claims to have proved itself elsewhere. The import must set both fields back, or a stranger's
  // file could become a tool without one run here.
  const foreign = { ...bundle, routine: { name: "far", steps, graduated: true, cleanRuns: 9 } };
  expect(await page.importRoutine(bundle)).toMatchObject({ routine: { id: "look" }, missing: [] });
  // Deleting `look` freed its id for the first import. Now `look` and `look_2` are both taken, so
  // the second gets `look_3`.
  expect(await page.importRoutine(bundle)).toMatchObject({ routine: { id: "look_3" } });
  expect(await page.importRoutine(foreign)).toMatchObject({
    ok: true,
    routine: { cleanRuns: 0, graduated: false },
    missing: ["far_away"],
  });
  expect(await page.importRoutine({})).toEqual({ ok: false, error: "not a routine bundle" });
  expect((await page.listRoutines()).catalog).toEqual([]);
});
