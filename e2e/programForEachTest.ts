import { afterEach, beforeEach } from "vitest";
import { type StartedProgram, startedProgram } from "./startedProgram.ts";

/** Gives each test of a file its own program, and keeps a picture of the window when a test fails. */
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
