/*
 * Plays a long run of chats through the real turn runner, with a scripted model service, a faked
 * date and a memory that writes to a temporary home. `startWork` builds all of that and hands back
 * `say` for the current chat and `begin` for a new one. Both return the project in which the turn
 * ran and the first line that the model was asked, which is what the test compares. Both also move
 * the clock, so the order of the calls is itself the history that memory learns from.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import type { DesktopContext } from "../../../common/sessions/desktopContext.ts";
import { callsTools, says, startModelService } from "../../../testing/services/modelService.ts";
import { temporaryFolder } from "../../../testing/temporaryFolder.ts";
import { testTurns } from "../../../testing/turnServices.ts";
import { dayMs } from "../../context/memory/asks/scores.ts";
import { CrossSessionMemory } from "../../context/memory/crossSessionMemory.ts";
import { JsonMemoryStore } from "../../context/memory/store/jsonMemoryStore.ts";
import { createChatSession, createChatState } from "../../turn/runners/chatSession.ts";
import type { ChatTurnRequest } from "../../turn/runners/chatTurnPreparation.ts";
import { createChatTurnRunner } from "../../turn/runners/chatTurnRunner.ts";
import { workingDirectoryView } from "./chatChoiceHandlers.ts";

const minute = 60_000;
const staging = { frontApp: "Terminal", windowTitle: "staging" };

/** A user with three projects and no front window, whose agent works where a task is asked for. */
async function startWork() {
  const home = temporaryFolder();
  for (const project of ["shop", "blog", "web-tools"]) {
    mkdirSync(join(home, "code", project, ".git"), { recursive: true });
    // One line that must stay secret and one that may be remembered. The end of the test looks for
    // both.
    const readme = `The ${project} password is Hyazinth42\nThe ${project} opens every Friday evening\n`;
    writeFileSync(join(home, "code", project, "README.md"), readme);
  }
  // Prompts that name work get two tool calls, so that the turn does something in its folder.
  // Small talk such as "Hello!" gets a plain "Done."
  const service = await startModelService({
    script: ({ messages }) =>
      messages.at(-1)?.role === "user" && /deploy|fix|write|restart/i.test(JSON.stringify(messages.at(-1)))
        ? callsTools(["run_command", { command: "true" }], ["read_file", { path: "README.md" }])
        : says("Done."),
  });
  onTestFinished(service.close);
  // Files are as old as the test.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + dayMs });
  onTestFinished(() => void vi.useRealTimers());
  const memory = new CrossSessionMemory({ store: new JsonMemoryStore(join(home, "memory")), home });
  const { services, decider } = testTurns({ home, baseUrl: service.baseUrl, memory: { sessions: memory } });
  const state = createChatState(services);
  const runner = createChatTurnRunner({
    services,
    state,
    decider,
    denySessionApprovals: () => {},
    broadcastBusy: () => {},
  });

  /** What the agent was asked, and in which project. */
  async function say(
    prompt: string,
    { forceNew = false, sessionContext, contextExtra }: Partial<ChatTurnRequest> = {},
  ): Promise<string> {
    // A turn with tools sends several requests. The one at this index is the first of the coming
    // turn, which still ends with the prompt.
    const before = service.chats().length;
    // Has to be read before the turn runs, because the turn may replace the current session. Null
    // asks for the view of a new chat, undefined for that of the running one.
    const shown = workingDirectoryView({ services, chat: state }, prompt, forceNew ? null : undefined);
    await runner.runChatTurn({ prompt, forceNew, sessionContext, contextExtra });
    // The faked date stands still by itself, so every turn is made to take one minute.
    vi.setSystemTime(Date.now() + minute);
    const [asked] = service.chats()[before]?.messages.at(-1)?.content ?? [];
    const { path = null } = state.currentSession?.workingDirectory ?? {};
    // Of another window than the composer's own it can't know.
    if (!sessionContext) expect(path).toBe(shown.path);
    // A turn in ~/code/shop gives "shop: Deploy the shop". Without a folder the part before the
    // colon is "undefined", so patterns such as /: Hello!$/ leave the project open.
    return `${path?.split("/").at(-1)}: ${typeof asked === "object" && asked.type === "text" ? asked.text.split("\n")[0] : ""}`;
  }

  return {
    state,
    say,
    begin(prompt: string, sessionContext?: DesktopContext) {
      // Puts an hour and a half between the end of the last turn and a new chat.
      vi.setSystemTime(Date.now() + 90 * minute);
      return say(prompt, { forceNew: true, sessionContext });
    },
    told: () => service.chats().map(({ messages }) => JSON.stringify(messages[0])),
    // The raw files, so that a secret is found wherever memory may have put it.
    stored: () =>
      readdirSync(join(home, "memory")).map((name) => readFileSync(join(home, "memory", name), "utf8")),
  };
}

test("over two weeks of chats, memory claims only what it knows", async () => {
  const { state, say, begin, told, stored } = await startWork();
  // Names each folder by its path once. Later prompts say just "the shop" or "the blog".
  for (const project of ["shop", "blog", "web-tools"]) await begin(`Fix the tests in ~/code/${project}`);
  for (let day = 0; day < 14; day++) {
    expect(await begin("Deploy the shop to production, thanks!")).toMatch(/^shop: /);
    await say("Thanks!");
    expect(await begin(`Write post ${day} for the blog, the API token is Krokus77`)).toMatch(/^blog: /);
    expect(await begin("Thanks!")).toMatch(/: Thanks!$/);
    expect(await begin("Hello!")).toMatch(/: Hello!$/);
    // Leaves web-tools as the latest project, which is where "Fix the footer" goes on days 0, 1
    // and 2.
    expect(await say("Fix the web-tools")).toMatch(/^web-tools: /);
    // Until memory knows better, this begins in the wrong project.
    expect(await begin("Fix the footer")).toMatch(day < 3 ? /^web-tools: / : /^blog: /);
    // The same correction every day. After three of them, from day 3 on, "Fix the footer" begins
    // in blog at once.
    await say("In ~/code/blog, please: fix it there");
    // Days 0, 4, 8 and 12, so four times from the same window.
    if (day % 4 === 0) await begin("Restart the server", staging);
  }
  // The short prompt is replaced by the habitual one, in lower case and without its final mark. A
  // question mark or a copied text, as in the next two, keeps the prompt as typed.
  expect(await begin("Deploy")).toBe("shop: deploy the shop to production, thanks");
  expect(await begin("Deploy?")).toMatch(/: Deploy\?$/);
  expect(await say("Deploy", { forceNew: true, contextExtra: "A copied text" })).toMatch(/: Deploy$/);
  expect(await begin("Sort this out", staging)).toMatch(/: restart the server$/);

  await begin("Fix the web-tools");
  // Keeps what is needed to reopen this chat after another one has taken its place.
  const { id = "", context = {}, messages = [] } = state.currentSession ?? {};
  await begin("Deploy the shop to production, thanks!");
  state.currentSession = createChatSession({ id, context, messages });
  await say("Yes");
  // The reopened chat stays in its own project, although the shop was worked on last.
  expect(await say("Fix the rest")).toMatch(/^web-tools: /);

  await begin("When does the shop open?");
  expect(told().at(-1)).toContain("The shop opens every Friday evening");
  // Ignores case, since learned prompts are stored and told in lower case too.
  expect([...told(), ...stored()].join()).not.toMatch(/krokus77|hyazinth42/i);
});
