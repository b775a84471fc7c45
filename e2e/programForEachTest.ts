import { afterEach, beforeEach } from "vitest";
import { type StartedProgram, startedProgram } from "./startedProgram.ts";

/** Hands each test of a file a program of its own; of a test that fails a picture of the window is left. */
export function programForEachTest(take: (program: StartedProgram) => void): void {
  let program: StartedProgram;
  beforeEach(async () => {
    program = await startedProgram();
    take(program);
  });
  afterEach(async ({ task }) => {
    if (task.result?.state === "fail") await program.keepScreenshot(task.name);
    await program.end();
  });
}
