/*
 * Runs the whole program against a relay service of its own and plays the other device over that
 * relay. One turn is begun from there, and the chat's page must see it at work, be refused a
 * follow-up, stop it, and then be able to write again.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { next, programForTests } from "../../../testing/runningProgram.ts";
import { type RelayService, startRelayService } from "../../../testing/services/relayService.ts";

const program = programForTests();
let relay: RelayService;
beforeEach(async () => {
  relay = await startRelayService();
});
afterEach(async () => {
  program.shell.app.quit();
  await relay.close();
});

test("a chat in which another device has something done shows it, takes no message meanwhile and can stop it", async () => {
  const settings = { onboarded: true, managementToken: "mvm_1" };
  writeFileSync(join(program.folder, "data/settings.json"), JSON.stringify(settings));
  const page = await program.start({ MORVANE_MIVO_RELAY_URL: relay.url });
  await page.setRemote({ remoteEnabled: true });
  await vi.waitFor(() => expect(relay.frames.at(-1)).toMatchObject({ t: "hello", role: "both" }));
  // The answer never comes, so the turn stays at work until `stopJob` ends it.
  program.service.answer(() => new Promise(() => {}));

  // Both waits begin before the request is sent, or the first change could pass unseen.
  const [begun, ended] = [true, false].map((working) =>
    next(page.onSessionsChanged, ({ sessions }) => sessions[0]?.working === working),
  );
  const request = { model: "m", messages: [{ role: "user", content: "Look" }] };
  relay.send({ t: "session.start", sid: "s", from: "p", request });
  const id = (await begun)?.sessions[0]?.id ?? "";
  expect(await page.followUpSession(id, "And this")).toBe(false);
  await page.stopJob(id);
  expect((await ended)?.sessions[0]?.id).toBe(id);
  expect(await page.followUpSession(id, "And this")).toBe(true);
});
