/** Reading back, writing and looking at long answers in a chat of 10,000 rows. */
import { join } from "node:path";
import { SessionStore } from "../main/core/sessions/sessionStore.ts";
import { report } from "../testing/bench.ts";
import { framesDrawn, holds, reportLongestFrame } from "./frames.ts";
import { startedProgram } from "./startedProgram.ts";

/**
 * Each turn is stored as four rows: prompt, tool call, tool result and answer. So 2,500 turns make
 * the 10,000 rows.
 */
const turns = 2500;
const longAnswers = {
  "a table of 1,000 rows": `| Name | Value |\n|---|--:|\n${"| one | 1 |\n".repeat(1000)}`,
  "a list of 1,000 items": "- Some **words** to read\n".repeat(1000),
};

const program = await startedProgram({
  // Writes the chats straight into the program's sessions folder, since holding 2,500 turns
  // through the window would take far too long.
  prepare(userData) {
    const store = new SessionStore(join(userData, "sessions"));
    for (const [title, text] of Object.entries(longAnswers)) {
      const id = store.create();
      store.append(id, { type: "user_prompt", text: title });
      // The closing line marks the end of the long text, so finding it in the page means the whole
      // answer is there.
      store.append(id, { type: "assistant_done", text: `${text}\nEnd of ${title}.` });
    }
    const id = store.create();
    for (let n = 0; n < turns; n++) {
      const call = { callId: `call${n}`, tool: "run_command", command: `ls ${n}` };
      const shown = { summary: `ls ${n}`, args: {}, shell: true, cwd: null, cwdLabel: "" };
      // The first prompt doubles as the chat's title, by which it is later found in the
      // navigation.
      store.append(id, { type: "user_prompt", text: n === 0 ? "The very long chat" : `Then ${n}` });
      store.append(id, { type: "tool_call", ...call, ...shown });
      store.append(id, { type: "tool_result", ...call, exitCode: 0, output: "a\nb\n" });
      store.append(id, { type: "assistant_done", text: `Answer **${n}** with a list:\n\n- one\n- two` });
    }
  },
});
try {
  const { chat } = program;
  // Gives back a function instead of clicking at once, so that the click falls after the frame
  // counter has started.
  const open = (title: string) => () => chat.locator(`nav ::-p-text(${title})`).click();
  for (const title of Object.keys(longAnswers)) {
    await reportLongestFrame(chat, title, open(title), holds(`End of ${title}.`));
  }

  // Opens the chat without reporting its frames. The last answer is number 2499, because counting
  // starts at 0.
  await framesDrawn(chat, open("The very long chat"), holds(`Answer ${turns - 1}`));
  const began = performance.now();
  const goUp = `document.querySelector("main [class*=scroller]").scrollTop = 0`;
  const isAtStart = `document.querySelector("main article").textContent.startsWith("The very long chat")`;
  // The condition itself does the scrolling: on each frame it jumps to the top, then asks whether
  // the first article is the first prompt. Earlier rows that are added on the way are thus
  // followed by another jump, and `act` has nothing to do.
  await reportLongestFrame(chat, "reading back", async () => {}, `(${goUp}, ${isAtStart})`);
  // The time includes the 31 frames that `framesDrawn` still waits for once the start is reached,
  // about half a second at 60 frames a second.
  report(`reading back ${turns * 4} rows`, (performance.now() - began) / 1000, "s");

  await chat.locator("textarea").click();
  const write = () => chat.keyboard.type("Words that are written below all of it, to the end", { delay: 20 });
  // "end" occurs in the typed text only as its last word, so the condition can't hold before the
  // typing is done.
  await reportLongestFrame(
    chat,
    "typing below them",
    write,
    `document.querySelector("textarea").value.endsWith("end")`,
  );
} finally {
  // Runs even when a measurement throws, so no program is left behind.
  await program.end();
}
