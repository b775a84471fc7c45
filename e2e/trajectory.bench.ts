/** How long the user waits for the trajectory of a long chat: from the press on its tab until its steps are drawn. */
import { join } from "node:path";
import { SessionStore } from "../main/core/sessions/sessionStore.ts";
import { traceModelRequestRow, traceModelResponseRow } from "../main/core/sessions/trace/traceRows.ts";
import { report } from "../testing/bench.ts";
import { startedProgram } from "./startedProgram.ts";

/**
 * The number of rows aimed at for each chat, whatever kinds of rows it is made of.
 */
const rows = 5000;
const output = "a line → of output with a path like /src/main.ts:12\n".repeat(150);

const program = await startedProgram({
  prepare(userData) {
    const store = new SessionStore(join(userData, "sessions"));
    for (const title of ["With short prompts", "With model traces"]) {
      const id = store.create();
      const isTraced = title === "With model traces";
      // A turn has four rows, or six with its traced request and response. That makes 1250 turns
      // for 5000 rows, and 834 for 5004 in the traced chat, since 5000 / 6 is rounded up by the
      // loop.
      for (let n = 0; n < rows / (isTraced ? 6 : 4); n++) {
        const text = n === 0 ? title : `Then ${n}`;
        store.append(id, { type: "user_prompt", text });
        const message = { role: "assistant", content: `Answer ${n}` };
        if (isTraced) {
          const messages = [{ role: "user", content: text }, message];
          // Each turn adds two messages, so turn 3 starts at index 6 and only the new messages are
          // stored with it.
          store.append(id, traceModelRequestRow({ round: n, fromIndex: 2 * n, messages }));
          store.append(id, traceModelResponseRow({ round: n, message }));
        }
        const call = { callId: `call${n}`, tool: "run_command", command: `ls ${n}` };
        const shown = { summary: `ls ${n}`, args: {}, shell: true, cwd: null, cwdLabel: "" };
        store.append(id, { type: "tool_call", ...call, ...shown });
        store.append(id, { type: "tool_result", ...call, exitCode: 0, output });
        store.append(id, { type: "assistant_done", text: message.content });
      }
    }
  },
});
try {
  const { chat } = program;
  for (const title of ["With short prompts", "With model traces"]) {
    await chat.locator(`nav ::-p-text(${title})`).click();
    await chat.waitForSelector("[role=tab]");
    // Lets the page finish drawing the chat, so that this work isn't counted in the measured time.
    await chat.evaluate("new Promise((idle) => requestIdleCallback(idle))");
    // The clock starts right before the click. Once a step is found in a frame, the timeout lets
    // that frame be painted before the time is taken.
    const waitedMs = await chat.evaluate(`new Promise((resolve) => {
      const began = performance.now();
      document.querySelector("[role=tab]:last-child").click();
      requestAnimationFrame(function look() {
        if (document.querySelector("main ol li")) setTimeout(() => resolve(performance.now() - began));
        else requestAnimationFrame(look);
      });
    })`);
    report(`${title.toLowerCase()}, ${rows} rows`, Number(waitedMs), "ms");
  }
} finally {
  // Also runs when a measurement fails, so that no program or temporary folder is left behind.
  await program.end();
}
