/** What the user waits for: the window after a start, and smooth frames while much is written into a long chat. */
import { join } from "node:path";
import { SessionStore } from "../main/core/sessions/sessionStore.ts";
import { report } from "../testing/bench.ts";
import { callsTools, says } from "../testing/services/modelService.ts";
import { framesDrawn, holds, reportLongestFrame } from "./frames.ts";
import { startedProgram } from "./startedProgram.ts";

const longChat = "The long chat";
const diffChat = "The pasted diff";
const letters = 50_000;

/**
 * The clock starts before the program does, and filling the store falls within that time.
 * `seededMs` records how much had passed when the store was full, so that it can be taken off.
 */
const began = performance.now();
let seededMs = 0;
const program = await startedProgram({
  // So that a reply has room for the long answer.
  bytesPerToken: 40,
  prepare(userData) {
    // Writes the chats straight into the session store, which is far quicker than holding them
    // through the window.
    const store = new SessionStore(join(userData, "sessions"));
    for (let n = 0; n < 999; n++) {
      store.append(store.create(), { type: "user_prompt", text: `Question ${n}` });
    }
    const withDiff = store.create();
    // The piece has 8 letters and is repeated 37,500 times, which gives the 300,000 letters that
    // the reply names and the measurement below waits for.
    for (const text of [diffChat, "+ a\n- b\n".repeat(300_000 / 8)]) {
      store.append(withDiff, { type: "user_prompt", text });
      store.append(withDiff, { type: "assistant_done", text: `Read ${text.length} letters.` });
    }
    const id = store.create();
    // Each of the 500 rounds adds a prompt, a tool call, its result and an answer: 2,000 rows.
    for (let n = 0; n < 500; n++) {
      const callId = `call${n}`;
      // The first prompt holds the words by which the chat is later found in the sidebar.
      store.append(id, { type: "user_prompt", text: n === 0 ? longChat : `Then ${n}` });
      const call = { callId, tool: "run_command", command: `ls ${n}` };
      store.append(id, {
        type: "tool_call",
        ...call,
        summary: `ls ${n}`,
        args: {},
        shell: true,
        cwd: null,
        cwdLabel: "",
      });
      store.append(id, { type: "tool_result", ...call, exitCode: 0, output: "a\nb\n" });
      store.append(id, {
        type: "assistant_done",
        text: `Answer **${n}** with \`code\` and a list:\n\n- one\n- two`,
      });
    }
    seededMs = performance.now() - began;
  },
});
try {
  const { chat, service, home } = program;
  await chat.waitForSelector("textarea");
  report("start to a usable composer, 1,000 sessions", performance.now() - began - seededMs, "ms");

  // Gives back a function instead of clicking at once, so that the click falls within the measured
  // time.
  const open = (title: string) => () => chat.locator(`nav ::-p-text(${title})`).click();
  await reportLongestFrame(chat, "opening a chat of 2,000 rows", open(longChat), holds("Answer 0"));
  await reportLongestFrame(
    chat,
    "opening 300 KB of a pasted diff",
    open(diffChat),
    holds("Read 300000 letters."),
  );

  await chat.locator(`aria/Search sessions[role="button"]`).click();
  const found = `document.querySelectorAll("nav li").length`;
  // One letter matches the many "Question" chats, hence more than 20 entries. "Question 77" fits
  // only 77 and 770 to 779, which is 11, so fewer than 20 tells that the list was narrowed.
  await reportLongestFrame(chat, "first letter of a search", () => chat.keyboard.type("Q"), `${found} > 20`);
  await reportLongestFrame(chat, "more letters", () => chat.keyboard.type("uestion 77"), `${found} < 20`);
  await chat.keyboard.press("Escape");

  await chat.locator("button ::-p-text(New chat)").click();
  service.answer(says("Thanks. Read."));
  const pasted = JSON.stringify(
    Array.from({ length: 1500 }, (_, id) => ({
      id,
      url: `https://example.com/${id}`,
      mail: `a${id}@b.example`,
    })),
    null,
    2,
  );
  // Puts the text on the clipboard by copying it from a text box made for this. The same box is
  // then emptied and focused for the first paste; its id makes it reachable as `bare` in later
  // scripts.
  await chat.evaluate(`{
    const copied = document.body.appendChild(document.createElement("textarea"));
    copied.value = ${JSON.stringify(pasted)};
    copied.select();
    document.execCommand("copy");
    copied.value = "";
    copied.id = "bare";
    copied.focus();
  }`);
  const size = `${Math.round(pasted.length / 1024)} KiB`;
  // The editing command is sent along with the key, so the browser really pastes instead of only
  // seeing a key go down.
  const paste = () => chat.keyboard.press("v", { commands: ["paste"] });
  // What the browser alone needs for this much text, to compare with the program's composer below.
  // The value counts as true once it is no longer empty.
  await reportLongestFrame(chat, `${size} pasted into a bare text box`, paste, "bare.value");
  await chat.evaluate("bare.remove()");
  const send = async () => {
    await chat.locator("textarea").click();
    await paste();
    await chat.keyboard.press("Enter");
  };
  await reportLongestFrame(chat, `${size} pasted and sent`, send, holds("Thanks. Read."));

  await chat.locator("button ::-p-text(New chat)").click();
  const paragraph = `Some **bold** words, \`code\` and a [link](https://example.com) to read, and $e^{i\\pi} + 1 = 0$.

\`\`\`js
const map = {
  [key]: 1,
};
\`\`\`

$$\\sum_{n=1}^{\\infty} \\frac{1}{n^2} = \\frac{\\pi^2}{6}$$

`;
  const table = `| Name | Value | Formula |\n|---|--:|---|\n${"| one | 1 | $x_1$ |\n".repeat(400)}\n`;
  // The command prints 100 lines of 500 letters with a pause of 20 ms after each, so output
  // streams in for at least two seconds. The answer then repeats the paragraph, a whole number of
  // times, up to about the same 50,000 letters.
  service.answer(
    callsTools([
      "run_command",
      {
        command: `for i in $(seq 100); do head -c ${letters / 100} /dev/zero | tr '\\0' x; echo; sleep 0.02; done`,
        cwd: home,
      },
    ]),
    says(`${paragraph.repeat(letters / paragraph.length)}${table}The end.`),
  );
  await chat.locator("textarea").fill("Write a lot");
  await chat.keyboard.press("Enter");
  // Approval is awaited before the measurement, so the frames cover only the output and the
  // answer.
  await chat.waitForSelector('article[data-ready="true"]');
  const run = () => chat.locator(`aria/Run[role="button"]`).click();
  const frames = await framesDrawn(chat, run, holds("The end."));
  report("longest frame, output and answer of 50,000 letters", Math.max(...frames), "ms");
  report("frames over 50 ms", frames.filter((ms) => ms > 50).length, `of ${frames.length}`);
} finally {
  // Also reached when a measurement fails, so that no program is left running.
  await program.end();
}
