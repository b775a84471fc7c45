/** The program works for another device, which a test steers as the program itself would. */
import { afterEach, beforeEach, expect, test } from "vitest";
import { createRemoteService, type RemoteService } from "../main/companion/remote/remoteService.ts";
import type { ControllerHandlers } from "../main/companion/remote/sessions/controller.ts";
import { until } from "../testing/browserWindows.ts";
import { callsTools, says } from "../testing/services/modelService.ts";
import { type RelayService, startRelayService } from "../testing/services/relayService.ts";
import { testTurns } from "../testing/turnServices.ts";
import { type StartedProgram, startedProgram } from "./startedProgram.ts";

/**
 * Set again before each test and read by the helpers below, so `connectDevice` and `ask` work only
 * once `beforeEach` has got that far.
 */
let relay: RelayService;
let program: StartedProgram;
let phone: RemoteService;

// The relay comes first because its address goes into the program's environment. The phone comes
// last, since `connectDevice` needs the running program's folder and model address as well as the
// relay.
beforeEach(async () => {
  relay = await startRelayService();
  program = await startedProgram({
    settings: {
      onboarded: true,
      managementToken: "mvm_1",
      remoteEnabled: true,
      deviceId: "desk",
      deviceName: "Desk",
    },
    env: { MORVANE_MIVO_RELAY_URL: relay.url },
  });
  await program.chat.waitForSelector("textarea");
  phone = connectDevice("phone");
  // The tests address the computer as "desk" and count executors, so none begins before the phone
  // lists exactly one.
  await until(() => phone.status().executors.length === 1, "the phone to see the computer");
});
afterEach(async ({ task }) => {
  // The screenshot has to be taken while the window is still there, so it comes before `end`.
  if (task.result?.state === "fail") await program.keepScreenshot(task.name);
  // The first test closes the phone itself and the last one closes the relay, so these closes can
  // run a second time on the same object.
  phone.close();
  await program.end();
  await relay.close();
});

/** A device that only steers others. */
function connectDevice(id: string): RemoteService {
  const { services } = testTurns({ home: program.folder, baseUrl: program.service.baseUrl });
  // A handler that is meant for a device that does work throws here, so an unexpected call shows
  // up as an error instead of passing unnoticed.
  const unused = () => {
    throw new Error("This device works for nobody.");
  };
  const device = createRemoteService({
    services,
    platform: "phone",
    // The token is the one in the program's settings, while the id differs from "desk". With
    // `isSharing` false the phone offers no work of its own.
    getConfig: () => ({
      relayUrl: relay.url,
      managementToken: "mvm_1",
      deviceId: id,
      deviceName: id,
      isSharing: false,
    }),
    saveAllowlist: unused,
    renewToken: async () => null,
    onPresence() {},
    onError() {},
    onJobAnswer: unused,
    onInvalidFrame: unused,
    destinationClearsBar: unused,
    liveAudio: { unavailableReason: () => "no-key", busy: unused, makeStt: unused, synthesize: unused },
  });
  device.sync();
  return device;
}

/** Has the computer do something, up to the first question whether it may. */
async function ask(prompt: string) {
  // Outcomes are collected rather than awaited, so a test can check that there was exactly one, or
  // none at all.
  const results: Parameters<ControllerHandlers["onDone"]>[0][] = [];
  let callId = "";
  const task = phone.control({
    to: "desk",
    prompt,
    handlers: {
      onApproval(question) {
        callId = question.callId;
      },
      onDone: (result) => results.push(result),
    },
  });
  // Returning only after the question means that two calls of `ask` never overlap: the first task
  // already stands at its question when the second begins.
  await until(() => callId !== "", "the question whether it may run");
  return { ...task, callId, results };
}

/**
 * Writing a file needs approval, which keeps a task open for as long as a test wants.
 */
const writes = callsTools(["write_file", { path: "a.txt", content: "a" }]);

/**
 * Counts the Stop buttons in the chat window, one for each task of another device that is shown.
 */
const banners = (): Promise<number> =>
  program.chat.$$("aria/Stop[role='button']").then(({ length }) => length);

test("a task of another device stands in the window while it runs, whatever is lost meanwhile, and can be stopped", async () => {
  const { service, chat } = program;
  // The two calls go to the two asks, one after the other. The text is left for the task that is
  // approved, which is the first.
  service.answer(writes, writes, says("Written."));
  const first = await ask("Write a file");
  const second = await ask("Write it again");
  await until(async () => (await banners()) === 2, "both tasks to be shown");
  relay.drop("desk");
  // Waiting for zero before waiting for one matters: right after the drop the phone may still list
  // the computer, and the second wait alone would pass at once.
  await until(() => phone.status().executors.length === 0, "the computer to be gone");
  await until(() => phone.status().executors.length === 1, "the computer to be back");
  first.approve(first.callId, "run");
  await until(() => first.results.length > 0, "the answer");
  expect(first.results).toMatchObject([{ text: "Written." }]);

  // The first task is over by now, so the single banner after the reload belongs to the second,
  // which outlives both its phone and the page.
  phone.close();
  await chat.reload();
  await until(async () => (await banners()) === 1, "the task that still runs");
  await chat.locator("aria/Stop[role='button']").click();
  await until(async () => (await banners()) === 0, "the task to end");
  // The phone was closed before Stop was pressed, so no outcome of the second task has reached it.
  expect(second.results).toEqual([]);
});

test("whoever asked is told when the computer dies", async () => {
  program.service.answer(writes);
  const { sid, results } = await ask("Write a file");
  await program.kill();
  // A killed program can't report anything itself, so the relay sends the error, with the task's
  // `sid` to tie it to what the phone asked.
  relay.send({ t: "error", sid, message: "The device went away." }, "phone");
  await until(() => results.length > 0, "the end of the task");
  expect(results).toEqual([{ text: "The device went away.", stopped: true, error: true }]);
  await program.restart();
  expect(await banners()).toBe(0);
});

test("the settings show the user's devices, and keep a new name while other pages are looked at", async () => {
  const { chat } = program;
  await chat.keyboard.down("Control");
  await chat.keyboard.press(",");
  await chat.keyboard.up("Control");
  await chat.locator("aria/Remote[role='button']").click();
  // The device's name and id are both "phone", because `connectDevice` uses its argument for the
  // two.
  await chat.waitForSelector('::-p-text("phone" · "phone")');
  await chat.locator("#setting-deviceName").fill("Study");
  // The page is left right after typing, so the phone can see "Study" only if leaving doesn't lose
  // the name.
  await chat.locator("aria/Voice[role='button']").click();
  await until(() => phone.status().executors[0]?.name === "Study", "the new name at the phone");
  await chat.locator("aria/Remote[role='button']").click();
  await chat.waitForSelector("#setting-deviceName[value='Study']");
  await chat.waitForSelector("aria/Connected to relay.morvane.example, where your devices find each other.");
  await relay.close();
  await chat.waitForSelector("aria/Connecting to relay.morvane.example, where your devices find each other.");
});
