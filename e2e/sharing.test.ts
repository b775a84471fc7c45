/** What leaves the program for its makers, through a whole session that ends with a crash. */
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { until } from "../testing/browserWindows.ts";
import { type ConsoleService, startConsoleService } from "../testing/services/consoleService.ts";
import { callsTools, says } from "../testing/services/modelService.ts";
import { type StartedProgram, startedProgram } from "./startedProgram.ts";

/**
 * Undefined when a start fails, and reset after each test, so that the clean-up never ends the
 * program of an earlier test a second time.
 */
let program: StartedProgram | undefined;
let makers: ConsoleService;

beforeEach(async () => {
  makers = await startConsoleService();
  // Gives each address that the program reports to an empty answer; what arrives is kept in the
  // service's list of requests.
  for (const path of ["/usage", "/batch/", "/feedback"]) makers.answers[path] = {};
});

afterEach(async ({ task }) => {
  if (task.result?.state === "fail") await program?.keepScreenshot(task.name);
  // The program ends before the service closes, so that whatever it sends while ending still finds
  // a listener.
  await program?.end();
  program = undefined;
  await makers.close();
});

/** A failure that nothing catches, at a signal. */
const crash = `process.on("SIGUSR2", () => { throw new Error("no " + process.env.HOME + "/notes"); })`;

/**
 * Runs one session that touches everything reported on: a turn with a tool call, a rating, a
 * drawing error and a crash. The caller's settings are spread last and so override the ones given
 * here. The crash handler is loaded into the program through NODE_OPTIONS, as an encoded data
 * address.
 */
async function sessionWithCrash(settings: object): Promise<void> {
  program = await startedProgram({
    settings: { onboarded: true, telemetryPrompted: true, ...settings },
    env: {
      MORVANE_MIVO_TELEMETRY_URL: `${makers.url}/usage`,
      MORVANE_MIVO_POSTHOG_HOST: makers.url,
      MORVANE_MIVO_POSTHOG_KEY: "phc_test",
      MORVANE_MIVO_FEEDBACK_URL: `${makers.url}/feedback`,
      NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(crash)}`,
    },
  });
  const { service, chat } = program;
  service.answer(
    callsTools(["update_plan", { steps: [{ step: "Look around", status: "done" }] }]),
    says("Nothing there."),
  );
  await chat.locator("textarea").fill("What is at home?");
  await chat.keyboard.press("Enter");
  // The session may only go on once the answer is drawn, as there is nothing to rate before.
  await until(
    async () => String(await chat.evaluate("document.body.innerText")).includes("Nothing there."),
    "the answer",
  );
  await chat.locator(`aria/Rate this response good[role="button"]`).click();
  await chat.evaluate(`mivo.reportRenderError({ name: "E", message: "drawn", stack: "", surface: "chat" })`);
  // The signal makes the handler throw, and kill returns only when the process is gone. So callers
  // can look at the requests without waiting: none can be added by the program afterwards.
  await program.kill("SIGUSR2");
}

test("nothing of a session is sent by whoever shares nothing", async () => {
  await sessionWithCrash({ shareProductAnalytics: false, shareToolSafety: false });
  // Compares the whole list, so a single request to any address fails the test, whatever it
  // carries.
  expect(makers.requests).toEqual([]);
});

test("the makers hear of a crash before the program is gone, and of what was used", async () => {
  await sessionWithCrash({});
  const sent = (path: string) =>
    makers.requests.filter((request) => request.path === path).map(({ body }) => body);
  const crashes = sent("/feedback") as { crash: { process: string; message: string; stack: string } }[];
  // The order counts: the window's error is sent first, the crash last. The thrown message held
  // the path of the home folder, which arrives as ~.
  expect(crashes.map(({ crash }) => [crash.process, crash.message])).toEqual([
    ["renderer:chat", "drawn"],
    ["main", "no ~/notes"],
  ]);
  // Covers the requests to all addresses, stack traces included, and not just the messages
  // compared above.
  expect(JSON.stringify(makers.requests)).not.toContain(program?.home);
  const used = JSON.stringify(sent("/usage"));
  for (const name of ["app_open", "inventory_snapshot", "turn_start", "tool_invocation", "turn_done"]) {
    expect(used).toContain(`"name":"${name}"`);
  }
  expect(JSON.stringify(sent("/batch/"))).toContain('"event":"$exception"');
});

test("a newer version is offered and downloaded", async () => {
  // The feed names a version far above any real one, so that it counts as newer, and a file that
  // this same service hands out.
  makers.answers["/feed"] = { body: { version: "99.0.0", url: `${makers.url}/mivo-99.tar.gz` } };
  makers.answers["/mivo-99.tar.gz"] = { body: "the program" };
  program = await startedProgram({ env: { MORVANE_MIVO_UPDATE_FEED: `${makers.url}/feed` } });
  const { chat, home } = program;
  await chat.locator("::-p-text(Morvane Mivo 99.0.0 is available.)").wait();
  // A page that loads later is told, too.
  await chat.reload();
  await chat.locator("::-p-text(Morvane Mivo 99.0.0 is available.)").wait();
  // Kept on success as well, unlike the pictures taken after a failure.
  await program.keepScreenshot("update");
  await chat.locator(`aria/Download[role="button"]`).click();
  const file = join(home, "Downloads/mivo-99.tar.gz");
  // The file can exist before all of it is written.
  await until(() => existsSync(file), "the file");
  expect(readFileSync(file, "utf8")).toContain("the program");
});
