import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { expect, test, vi } from "vitest";
import { signalWithin } from "./signalWithin.ts";

test("time is up also after garbage was collected", async () => {
  setFlagsFromString("--expose-gc");
  const collect: () => void = runInNewContext("gc");
  const ended = vi.fn();
  signalWithin(300, new AbortController().signal).addEventListener("abort", ended);
  await new Promise((resolve) => setTimeout(resolve, 50));
  collect();
  await vi.waitFor(() => expect(ended).toHaveBeenCalledOnce());
});
