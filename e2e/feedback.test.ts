/*
 * Rates a tool call and then an answer in the chat window, and checks what arrives at a local
 * console service. That service plays both the place for reports and the one for uploads, and
 * keeps the requests that the test reads. It refuses reports at first, so the form has to get
 * through a failed sending before the test lets the next one succeed.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { until } from "../testing/browserWindows.ts";
import { type ConsoleService, startConsoleService } from "../testing/services/consoleService.ts";
import { callsTools, says } from "../testing/services/modelService.ts";
import { type StartedProgram, startedProgram } from "./startedProgram.ts";

let program: StartedProgram;
let makers: ConsoleService;

beforeEach(async () => {
  // Started before the program, whose environment needs the service's address.
  makers = await startConsoleService();
  // The refusal is in force from the start, so the note on the tool call meets it too. For that
  // one the test checks only that a request arrived.
  makers.answers["/feedback"] = { status: 503 };
  makers.answers["/upload"] = {};
  const key = "attachments/00000000-0000-4000-8000-000000000001.webm";
  // The upload address points back at the same service, which is how the file's bytes end up in
  // `makers.requests`.
  makers.answers["/feedback/attachments"] = { body: { key, url: `${makers.url}/upload` } };
  program = await startedProgram({ env: { MORVANE_MIVO_FEEDBACK_URL: `${makers.url}/feedback` } });
});

afterEach(async ({ task }) => {
  if (task.result?.state === "fail") await program.keepScreenshot(task.name);
  await program.end();
  await makers.close();
});

test("a call and an answer are rated, and the form takes a long recording and survives a failure", async () => {
  const { service, chat } = program;
  const press = (name: string) => chat.locator(`aria/${name}[role="button"]`).click();
  const shown = async () => String(await chat.evaluate("document.body.innerText"));
  const reports = () => makers.requests.filter(({ path }) => path === "/feedback");
  service.answer(
    callsTools(["update_plan", { steps: [{ step: "Look around", status: "done" }] }]),
    says("Nothing there."),
  );
  await chat.locator("textarea").fill("What is at home?");
  await chat.keyboard.press("Enter");
  await until(async () => (await shown()).includes("Nothing there."), "the answer");

  await chat.locator("::-p-text(Called 1 tool)").click();
  await press("Rate this tool call bad");
  await chat.locator("aria/Optional note about this tool call").fill("Look in hidden folders, too");
  await program.keepScreenshot("rating");
  await press("Send");
  await until(() => reports().length === 1, "the note to be sent");

  await press("Rate this response bad");
  const details = "aria/Feedback details";
  await chat.locator(details).fill("It looked in the wrong place");
  const recording = join(program.folder, "screen.webm");
  // This makes 8,388,615 bytes, seven more than 8 MiB, so a recording cut at a whole mebibyte
  // would show. The filling is plain ASCII, one byte to a character, which lets the check at the
  // end compare a string's length with it.
  writeFileSync(recording, Buffer.alloc(8 * 1_048_576 + 7, "frame"));
  // The wait for the chooser has to be in place before the click that opens it, so the two start
  // together.
  const [chooser] = await Promise.all([chat.waitForFileChooser(), press("Attach files")]);
  await chooser.accept([recording]);
  await until(async () => (await shown()).includes("screen.webm"), "the file to be attached");
  await program.keepScreenshot("feedback");
  await chat.locator("dialog [type=submit]").click();
  await until(async () => (await shown()).includes("Couldn't send your feedback."), "the failure");

  makers.answers["/feedback"] = {};
  // Nothing is typed or attached again, so this succeeds only if the form kept its text and its
  // file through the failure.
  await chat.locator("dialog [type=submit]").click();
  await until(async () => (await shown()).includes("Thanks — your feedback was sent"), "the thanks");
  // The report has to be the very last request, after the upload. Without any request, `?? {}`
  // lets the expectation fail rather than the destructuring.
  const { body } = makers.requests.at(-1) ?? {};
  expect(body).toMatchObject({
    category: "bad_result",
    message: { role: "assistant", text: "Nothing there." },
    attachments: [{ name: "screen.webm" }],
  });
  // Both submits may have uploaded the file, so the latest upload is the one measured.
  const uploaded = makers.requests.findLast(({ path }) => path === "/upload")?.body;
  expect(String(uploaded).length).toBe(8 * 1_048_576 + 7);
});
