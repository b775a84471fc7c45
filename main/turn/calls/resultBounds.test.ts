import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it } from "vitest";
import { callsTools, says } from "../../../testing/services/modelService.ts";
import { startTurnRuns, testTool } from "../../../testing/turnRuns.ts";

it("cuts the results that would fill the window, the failed ones most, and keeps them whole in files", async () => {
  const turns = await startTurnRuns();
  const workspaceDir = mkdtempSync(join(tmpdir(), "mivo-bounds-"));
  const print = testTool("print", {
    run: ({ length, exitCode }) => ({ exitCode: Number(exitCode), output: "x".repeat(Number(length)) }),
    render: ({ output }) => String(output),
  });
  turns.service.answer(
    callsTools(
      ["print", { length: 50_000, exitCode: 1 }],
      ["print", { length: 100, exitCode: 0 }],
      ["print", { length: 100_000, exitCode: 0 }],
    ),
    says("Read."),
  );
  await turns.run({ tools: [print], workspaceDir });
  await turns.service.close();

  const [event] = turns.events("round_results_bounded");
  const bounded = event?.bounded as { fromChars: number; toChars: number; spillPath: string }[];
  expect(event).toMatchObject({ round: 0, results: 3 });
  expect(bounded.map(({ fromChars }) => fromChars)).toEqual([100_000, 50_000]);
  expect(bounded[1]?.toChars).toBeLessThanOrEqual(2000);
  expect(bounded.map(({ spillPath }) => readFileSync(spillPath, "utf8").length)).toEqual([100_000, 50_000]);
  rmSync(workspaceDir, { recursive: true });

  const read = (turns.service.chats()[1]?.messages ?? []).filter(({ role }) => role === "tool");
  const lengths = read.map(({ content }) => String(content).match(/x/g)?.length ?? 0);
  expect(lengths[0]).toBeLessThan(2000);
  expect(lengths[1]).toBeGreaterThanOrEqual(100);
  expect((lengths[0] ?? 0) + (lengths[2] ?? 0)).toBeLessThan(131_072 / 2);
  expect(read[2]?.content).toContain(`full output saved to ${bounded[0]?.spillPath}`);
  expect(read[2]?.content).toMatch(/^\[UNTRUSTED[\s\S]*\[\/UNTRUSTED/);
});
