/** Reading back, writing and looking at long answers in a chat of 10,000 rows. */
import { join } from "node:path";
import { SessionStore } from "../main/core/sessions/sessionStore.ts";
import { report } from "../testing/bench.ts";
import { framesUntil, holds } from "./frames.ts";
import { startedProgram } from "./startedProgram.ts";

const turns = 2500;
const longAnswers = {
  "a table of 1,000 rows": `| Name | Value |\n|---|--:|\n${"| one | 1 |\n".repeat(1000)}`,
  "a list of 1,000 items": "- Some **words** to read\n".repeat(1000),
};

const program = await startedProgram({
  prepare(userData) {
    const store = new SessionStore(join(userData, "sessions"));
    for (const [title, text] of Object.entries(longAnswers)) {
      const id = store.create();
      store.append(id, { type: "user_prompt", text: title });
      store.append(id, { type: "assistant_done", text: `${text}\nEnd of ${title}.` });
    }
    const id = store.create();
    for (let n = 0; n < turns; n++) {
      const call = { callId: `call${n}`, tool: "run_command", command: `ls ${n}` };
      const shown = { summary: `ls ${n}`, args: {}, shell: true, cwd: null, cwdLabel: "" };
      store.append(id, { type: "user_prompt", text: n === 0 ? "The very long chat" : `Then ${n}` });
      store.append(id, { type: "tool_call", ...call, ...shown });
      store.append(id, { type: "tool_result", ...call, exitCode: 0, output: "a\nb\n" });
      store.append(id, { type: "assistant_done", text: `Answer **${n}** with a list:\n\n- one\n- two` });
    }
  },
});
try {
  const { chat } = program;
  for (const title of Object.keys(longAnswers)) {
    const drawn = framesUntil(chat, holds(`End of ${title}.`));
    await chat.locator(`nav ::-p-text(${title})`).click();
    report(`longest frame, ${title}`, Math.max(...(await drawn)), "ms");
  }

  await chat.locator("nav ::-p-text(The very long chat)").click();
  await framesUntil(chat, holds(`Answer ${turns - 1}`));
  const began = performance.now();
  const frames = await framesUntil(
    chat,
    `(document.querySelector("main [class*=scroller]").scrollTop = 0,
      document.querySelector("main article").textContent.startsWith("The very long chat"))`,
  );
  report(`reading back ${turns * 4} rows`, (performance.now() - began) / 1000, "s");
  report("longest frame meanwhile", Math.max(...frames), "ms");

  await chat.locator("textarea").click();
  const written = framesUntil(chat, `document.querySelector("textarea").value.endsWith("end")`);
  await chat.keyboard.type("Words that are written below all of it, to the end", { delay: 20 });
  report("longest frame, typing below them", Math.max(...(await written)), "ms");
} finally {
  await program.end();
}
