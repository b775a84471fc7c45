/*
 * Runs whole turns against a scripted model service to check what a tool gets when it calls
 * runModelBacked from its own run. The outer and the nested turn draw on the same queue of
 * answers, so the order given to `answer` must be the order in which the two turns ask. The
 * events, chats and usage recorded on the way then show which turn did what. Every test gets a
 * fresh set of turns, whose service is closed afterwards.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { callsTools, says } from "../../../testing/services/modelService.ts";
import { startTurnRuns, type TurnRuns, testTool } from "../../../testing/turnRuns.ts";

let turns: TurnRuns;
beforeEach(async () => {
  turns = await startTurnRuns();
});
afterEach(() => turns.service.close());

const pool = (name: string) => [{ name, effect: "read" }];
const nested = { system: "Answer in JSON.", user: "Look.", model: "small", maxRounds: 3 };

it("answers with the tools of its pool alone, and the session shows no second one", async () => {
  let answer: unknown;
  const judge = testTool("judge", {
    async run(_, { runModelBacked }) {
      answer = await runModelBacked?.({ ...nested, toolPool: pool("look") });
      return { exitCode: 0, output: "" };
    },
  });
  // Taken in this order: the outer turn calls judge, the nested one calls look and then gives its
  // JSON, and the outer one ends with "Done." That makes the four model rounds and two tool runs
  // expected below.
  turns.service.answer(
    callsTools(["judge", {}]),
    callsTools(["look", {}]),
    says('{"ok":true}'),
    says("Done."),
  );
  const result = await turns.run({ tools: [judge, testTool("look"), testTool("other")] });
  // The nested turn asks the model twice but reports one round, so the closing answer after the
  // tool call isn't counted here.
  expect(answer).toEqual({ text: '{"ok":true}', rounds: 1, stopped: false });
  const [outer, within] = turns.events("tool_call").map(({ callId }) => String(callId));
  // A nested call's id starts with the id of the outer call it belongs to, which ties the two
  // together in the session.
  expect(within).toMatch(new RegExp(`^${outer}/call_\\d+#\\d+$`));
  // The nested turn's assistant_done is held back, so its JSON doesn't appear as an answer in the
  // session.
  expect(turns.events("assistant_done").map(({ text }) => text)).toEqual(["Done."]);
  expect(result.usage).toMatchObject({ modelRounds: 4, toolRuns: 2 });
  // The first chat is the outer turn's; the second is the nested turn's first request.
  const [, inner] = turns.service.chats();
  expect(inner).toMatchObject({ model: "small", messages: [{ content: "Answer in JSON." }, {}] });
  expect(inner?.tools?.map((spec) => spec.function.name)).toEqual(["look"]);
});

it("holds the nested turn to the rules of the outer one", async () => {
  const judge = testTool("judge", {
    async run(_, { runModelBacked }) {
      await runModelBacked?.({ ...nested, toolPool: pool("look") });
      return { exitCode: 0, output: "" };
    },
  });
  const change = vi.fn(async () => {});
  const look = testTool("look", {
    async run(_, { beforeFileMutation, commandSandboxEnabled }) {
      await beforeFileMutation?.("a.txt");
      return { exitCode: 0, output: `sandbox: ${commandSandboxEnabled}` };
    },
  });
  const asked: string[] = [];
  turns.service.answer(callsTools(["judge", {}]), callsTools(["look", {}]), says("Seen."), says("Done."));
  // Given to the outer turn alone. That look is asked about, announces its change and sees the
  // sandbox shows that the nested turn took them over.
  const rules = {
    decide({ name }: { name: string }) {
      asked.push(name);
      return "run";
    },
    commandSandboxEnabled: true,
    beforeFileMutation: change,
  };
  await turns.run({ tools: [judge, look], rules });
  expect(asked).toEqual(["judge", "look"]);
  expect(change).toHaveBeenCalledWith("a.txt");
  // The third chat is the nested turn's second request, the one that carries look's output back to
  // the model.
  expect(JSON.stringify(turns.service.chats()[2]?.messages)).toContain("sandbox: true");
});

// Each pool fails a different check of admitPoolTool. `pool` declares "read" for whatever it
// names, which is too little for the tool registered with the effect "write".
it.each([
  ["an unknown tool", pool("nothing"), "is outside the active capability contract: nothing"],
  ["a writing tool that is called a reading one", pool("write"), "understates the effect of write"],
  ["a further model", pool("judge"), "may not contain another model-backed tool: judge"],
  ["an agent", pool("delegate"), "contains an over-authority tool: delegate"],
])("refuses %s", async (_, toolPool, told) => {
  const judge = testTool("judge", {
    modelBacked: true,
    async run(_args, { runModelBacked }) {
      await runModelBacked?.({ ...nested, toolPool });
      return { exitCode: 0, output: "" };
    },
  });
  turns.service.answer(callsTools(["judge", {}]), says("No."));
  await turns.run({ tools: [judge, testTool("write", { effect: "write" }), testTool("delegate")] });
  // The refusal is thrown inside judge's run and reaches the model as that tool's output, so the
  // outer turn goes on.
  expect(turns.events("tool_result")[0]?.output).toContain(told);
  // Both chats are the outer turn's: the call of judge and the closing "No." The refusal came
  // before the nested turn could ask anything.
  expect(turns.service.chats()).toHaveLength(2);
});
