import { setTimeout as wait } from "node:timers/promises";

interface Ends {
  exit(code: number): void;
  kill(): void;
}

const maxAnswerMs = 1000;
const ownProcess: Ends = {
  exit: (code) => process.exit(code),
  kill: () => process.kill(process.pid, "SIGKILL"),
};

/** At its end, a process waits for its threads: one that asks a disk which doesn't answer would keep it for ever. */
export async function endProcess(code: number, { exit, kill } = ownProcess): Promise<void> {
  const begun = performance.now();
  while (isAskingDisk()) {
    if (performance.now() - begun > maxAnswerMs) return kill();
    await wait(20);
  }
  exit(code);
}

function isAskingDisk(): boolean {
  return process.getActiveResourcesInfo().some((kind) => kind.startsWith("FSReq"));
}
