/** Feedback and crash reports as the makers' service gets them from the whole program. */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { next, programForTests } from "../../../testing/runningProgram.ts";
import { type ConsoleService, startConsoleService } from "../../../testing/services/consoleService.ts";
import { callsTools, says } from "../../../testing/services/modelService.ts";
import { sendFeedback } from "./sendFeedback.ts";

/**
 * Shared by the tests; each of them starts the program itself, after its settings are written.
 */
const program = programForTests();
let makers: ConsoleService;

// A fresh service for each test, so that requests of one can't be counted in the next. The id is a
// number here, and the program hands it on as the text "7".
beforeEach(async () => {
  makers = await startConsoleService();
  makers.answers["/v1/feedback"] = { body: { id: 7 } };
});
afterEach(() => makers.close());

/**
 * Past the first questions and with no sharing switched off, which is enough for reports to go
 * out.
 */
const sharing = { onboarded: true, telemetryPrompted: true };

/**
 * The settings have to be on disk before the start. Feedback, usage and statistics all go to the
 * one local service, so `sent` sees whatever leaves the program. The blanks around the feedback
 * address must not matter.
 */
function start(settings: object = sharing) {
  writeFileSync(join(program.folder, "data/settings.json"), JSON.stringify(settings));
  return program.start({
    MORVANE_MIVO_FEEDBACK_URL: ` ${makers.url}/v1/feedback `,
    MORVANE_MIVO_TELEMETRY_URL: `${makers.url}/v1/usage`,
    MORVANE_MIVO_POSTHOG_HOST: makers.url,
    MORVANE_MIVO_POSTHOG_KEY: "phc_test",
  });
}

/**
 * Keeps the order of the requests, on which the tests rely when they take the first or the last.
 */
const sent = () => makers.requests.map(({ path, body }) => [path, body as Record<string, unknown>] as const);

// The five places go to the missing notes, "broken", "3", "4" and "5". The repeated message takes
// none, and "6" is refused although it is new.
test("crashes are reported once each and five in all, without the name of the user's folder", async () => {
  const page = await start();
  const home = join(program.folder, "home");
  // Without a surface the report must name `renderer:window` as its process; the cast lets the
  // test leave it out.
  const crash = (message: string, surface?: string) =>
    page.reportRenderError({ name: "TypeError", message, stack: "", surface } as never);
  expect(await crash(`no ${home}/notes`)).toBe(true);
  expect(await crash(`no ${home}/notes`)).toBe(false);
  // The program hands over the work it wants finished before it goes. Waiting for it here makes
  // sure that the report has arrived before the requests are looked at.
  const waited: Promise<unknown>[] = [];
  program.shell.fire("uncaughtError", new Error("broken"), (work) => void waited.push(work));
  expect((await Promise.all(waited))[0]).toBe(true);
  // The statistics hear of it before the program is gone, too.
  const counted = sent().filter(([path]) => path === "/batch/");
  expect(JSON.stringify(counted)).toContain('"value":"broken"');
  // A clean exit is no crash kind. Were it reported, it would take the fifth place and "5" below
  // would be refused.
  program.shell.fire("pageProcessGone", "clean-exit", 0);
  for (const message of ["3", "4", "5"]) expect(await crash(message, "mini")).toBe(true);
  expect(await crash("6")).toBe(false);
  const crashes = sent().filter(([path]) => path === "/v1/feedback");
  expect(crashes).toHaveLength(5);
  expect(crashes[0]?.[1]).toMatchObject({
    category: "bug",
    description: "renderer:window crash: TypeError: no ~/notes",
    source: "crash",
    origin: "desktop",
    diagnostics: { appVersion: "1.2.3" },
    crash: { message: "no ~/notes", process: "renderer:window" },
  });
  expect(crashes[1]?.[1]).toMatchObject({ crash: { message: "broken", process: "main" } });
});

// Tries each way out: a failure in the page, one in the main process, a helper that crashed, and
// the end of the program.
test("whoever shares nothing sends nothing by themselves", async () => {
  const page = await start({ ...sharing, shareProductAnalytics: false, shareToolSafety: false });
  expect(await page.reportRenderError({ name: "E", message: "m", stack: "", surface: "chat" })).toBe(false);
  const waited: Promise<unknown>[] = [];
  program.shell.fire("uncaughtError", new Error("broken"), (work) => void waited.push(work));
  // "crashed" does count as a crash, so only the missing consent can hold this one back.
  program.shell.fire("helperProcessGone", "browser", "crashed", 1);
  expect((await Promise.all(waited))[0]).toBe(false);
  program.shell.app.quit();
  // What the program would send as it ends goes out at once.
  await new Promise((resolve) => setTimeout(resolve, 100));
  // Looks at all paths, so a usage or statistics request would fail the test as well as a crash
  // report.
  expect(sent()).toEqual([]);
});

test("a service that refuses a request and repeats it is quoted in the chat alone, and without the key", async () => {
  const page = await start();
  // The answer holds both things that must not spread: the service key and the user's own words.
  const text = '{"detail":"test-key may not ask:\\nIs Ann ill?"}';
  // Given three times, so that another try by the program would meet the same refusal.
  program.service.answer(...Array(3).fill({ status: 422, text }));
  // Listening starts before the chat does, or a quick failure could be missed.
  const failed = next(page.onEvent, ({ event }) => event.type === "error");
  const done = next(page.onBusy, ({ busy }) => !busy);
  await page.startChat("Is Ann ill?");
  // The chat shows the service's words to the user who wrote them, with the key alone replaced.
  expect((await failed).event).toMatchObject({ text: "[redacted:apikey] may not ask:\nIs Ann ill?" });
  await done;
  program.shell.app.quit();
  const statistics = () => JSON.stringify(sent().filter(([path]) => path === "/batch/"));
  // Polled, as the statistics arrive some time after the program is told to quit. They carry the
  // status and not the text.
  await expect.poll(statistics).toContain('"value":"morvane: 422"');
  const log = readFileSync(join(program.folder, "logs/mivo.log"), "utf8");
  // The blanks before "at" match no line break, so the stack has to be on the same line as the
  // message.
  expect(log).toMatch(/main:chat: ModelServiceError: morvane: 422 +at /);
  expect(statistics() + log).not.toMatch(/Ann|test-key/);
});

test("a report carries its files, which came in pieces, and no secrets", async () => {
  const page = await start();
  const key = (last: string) => `attachments/00000000-0000-4000-8000-00000000000${last}.png`;
  // Handed out in turn. The window picture gets the first, the text file gets the one that points
  // outside and is left out of the report, and the last remains for the second report. A file
  // refused beforehand must not ask for a key, or that one would be gone.
  const keys = [key("1"), "../outside", key("2")];
  makers.answers["/v1/feedback/attachments"] = () => ({
    body: { key: keys.shift(), url: `${makers.url}/upload` },
  });
  makers.answers["/upload"] = {};
  const text = new TextEncoder().encode("log of the day");
  const keep = (id: string, at: number, end: number) =>
    page.keepFeedbackFile({ id, size: text.length, at, data: text.subarray(at, end) });
  // The pieces come in the wrong order, bytes 5 to 14 before 0 to 5, and must still be joined
  // correctly.
  expect(await keep("a", 5, text.length)).toBe(true);
  expect(await keep("a", 0, 5)).toBe(true);
  // 14 bytes from position 13 would end at 27, beyond the announced size of 14.
  expect(await page.keepFeedbackFile({ id: "a", size: 14, at: 13, data: text })).toBe(false);
  expect(await keep("b", 0, 14)).toBe(true);
  await page.dropFeedbackFiles("b");
  const file = { id: "a", name: "C:\\logs\\day.txt", contentType: "text/plain; charset=utf-8" };
  // Claims to be a PNG, but its bytes aren't one, so the report must come without it.
  const noPng = `data:image/png;base64,${btoa("not a picture")}`;
  // Of five candidates one is attached: the false picture, the dropped file "b", the HTML type and
  // the file with the bad key all fall away without failing the report.
  const result = await page.submitFeedback({
    category: "nonsense" as never,
    description: " It fails with sk-abcdefghijklmnopqrstuvwx ",
    diagnostics: { appVersion: "1", screenshot: noPng, mivoShot: "data:image/webp;base64,AAAA" },
    uploads: [file, { ...file, id: "b" }, { ...file, contentType: "text/html" }],
  });
  expect(result).toMatchObject({ ok: true, attachments: 1, id: "7" });
  // The report is the last request, since it names the keys its files were given before.
  const report = sent().at(-1)?.[1];
  expect(report).toMatchObject({
    category: "other",
    source: "user",
    diagnostics: { appVersion: "1" },
    attachments: [{ key: key("1"), name: "mivo-window.png" }],
  });
  expect(JSON.stringify(report)).not.toContain("sk-abc");

  // Now the files get through and the report itself is refused, so the result is a failure that
  // still counts one attachment.
  makers.answers["/v1/feedback"] = { status: 503 };
  const again = await page.submitFeedback({
    category: "bug",
    description: "x",
    diagnostics: {},
    uploads: [file],
  });
  expect(again).toMatchObject({ ok: false, attachments: 1 });
  expect(
    sent()
      .filter(([path]) => path === "/upload")
      .at(-1)?.[1],
  ).toBe("log of the day");
});

// The first file's time-out stops the other seven, yet the report is still tried: two requests
// instead of nine.
test("a service that never answers is waited for once, not for each file", async () => {
  const asked: string[] = [];
  const silent = async (url: string) => {
    asked.push(url);
    throw new DOMException("The operation was aborted due to timeout", "TimeoutError");
  };
  const upload = { name: "a.txt", contentType: "text/plain", data: new Uint8Array(1) };
  const report = { description: "x", uploads: Array(8).fill(upload) };
  expect(await sendFeedback(report, silent, "https://makers.test/")).toMatchObject({ ok: false });
  expect(asked).toEqual(["https://makers.test/attachments", "https://makers.test/"]);
});

test("a message about the program opens the form, and a complaint isn't filed into the user's tracker", async () => {
  const page = await start();
  // Begins with a time, as the names of session folders do.
  const id = "2031-01-31T10-00-00-000Z-abcd";
  mkdirSync(join(program.folder, "data/sessions", id), { recursive: true });
  const row = { type: "user_prompt", text: "Tidy up" };
  writeFileSync(join(program.folder, "data/sessions", id, "events.jsonl"), `${JSON.stringify(row)}\n`);
  // Set up before the message is sent, so that the opening of the form can't be missed.
  const opened = next(page.onShowFeedback);
  expect(await page.startChat("report a bug: the composer drops my text")).toEqual({ ok: true });
  expect(await opened).toMatchObject({
    description: "the composer drops my text",
    session: { id, trail: ["you: Tidy up"] },
  });
  // The message was taken for the form and never went to the model.
  expect(program.service.chats()).toEqual([]);

  // Here the scripted model tries to file the complaint with a command, which has to be denied for
  // this request.
  const call = { command: "gh issue create -t x", cwd: program.folder };
  program.service.answer(callsTools(["run_command", call]), says("Sent it?"));
  const done = next(page.onBusy, ({ busy }) => !busy);
  const denied = next(page.onEvent, ({ event }) => event.type === "tool_result");
  await page.startChat("the stop button is broken, can you file a bug");
  expect((await denied).event).toMatchObject({ denied: true });
  await done;
  // Denying the command isn't all: the model is also told in words not to file it.
  expect(JSON.stringify(program.service.chats()[0]?.messages)).toContain("Do NOT file it");
});
