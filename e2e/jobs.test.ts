/*
 * Follows background jobs, a watch and a delegated agent, through a crash and on to their end. The
 * agent's library is replaced by a small script through Node's module hooks, and the model's
 * answers are lined up by the test. The tests' helpers work through the window but read jobs and
 * notifications from the program's files on disk. The order of steps matters, because the watch
 * and the chat draw on the same line of model answers.
 */
import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { until } from "../testing/browserWindows.ts";
import { callsTools, says } from "../testing/services/modelService.ts";
import { temporaryFolder } from "../testing/temporaryFolder.ts";
import { type StartedProgram, startedProgram } from "./startedProgram.ts";

/** Stands where the agents' library would: an agent that asks one question and tells what it heard. */
const library = `export async function* query({ options: { permissionMode, canUseTool } }) {
  if (permissionMode !== "default") throw new Error("In this mode, nobody is asked.");
  const option = (label) => ({ label, description: "Use the " + label + " one" });
  const questions = [{ header: "Login", question: "Which login?", options: [option("old"), option("new")] }];
  const { signal } = new AbortController();
  const { updatedInput } = await canUseTool("AskUserQuestion", { questions }, { signal, toolUseID: "1" });
  yield { type: "result", subtype: "success", result: "Mended the " + updatedInput.answers["Which login?"] + " login." };
}`;

let program: StartedProgram;
let project: string;

beforeEach(async () => {
  project = temporaryFolder();
  const bin = join(project, "bin");
  mkdirSync(bin);
  // A `claude` command that just prints a version. Its folder goes first in PATH, so it is found
  // before an installed one.
  writeFileSync(join(bin, "claude"), "#!/bin/sh\necho 1.0\n");
  chmodSync(join(bin, "claude"), 0o755);
  writeFileSync(join(bin, "library.mjs"), library);
  // Redirects any import whose name ends in "/claude-agent-sdk" to the script and passes the
  // others on. `shortCircuit` is required by Node when a hook answers without calling `next`.
  const resolve = `export const resolve = (name, context, next) =>
    name.endsWith("/claude-agent-sdk")
      ? { url: ${JSON.stringify(`file://${bin}/library.mjs`)}, shortCircuit: true }
      : next(name, context);`;
  // Encoded because the source holds spaces, quotes and line breaks, which would not survive in a
  // URL.
  const hooks = `data:text/javascript,${encodeURIComponent(resolve)}`;
  // A watch would first look after half a minute. On a slow machine that is while the agent begins, whose answers it
  // would get. So it looks a second after a start that finds what it waits for, and never before.
  const looks = `import { existsSync } from "node:fs";
    const wait = setTimeout;
    const pause = () => existsSync(${JSON.stringify(join(project, "release.md"))}) ? 1000 : 2 ** 31 - 1;
    globalThis.setTimeout = (run, ms, ...rest) => wait(run, String(run).includes("poll(") ? pause() : ms, ...rest);`;
  // The wrapped `setTimeout` knows the watch's timer by the text "poll(" in its callback. It
  // checks for the file when the timer is set, not when it fires. Without the file the delay is
  // 2,147,483,647 ms, nearly 25 days and the longest Node accepts; one more would fire almost at
  // once.
  writeFileSync(
    join(bin, "hooks.mjs"),
    `import { register } from "node:module"; register(${JSON.stringify(hooks)}); ${looks}`,
  );
  // `--import` loads the hooks before the program's own modules, which is the only time they can
  // still redirect an import.
  program = await startedProgram({
    settings: { onboarded: true, frontier: "claude" },
    env: {
      PATH: `${bin}${delimiter}${process.env.PATH}`,
      NODE_OPTIONS: `--import=file://${bin}/hooks.mjs`,
      MORVANE_MIVO_FRONTIER_RUNTIME: "claude-sdk",
    },
  });
});
afterEach(async ({ task }) => {
  if (task.result?.state === "fail") await program.keepScreenshot(task.name);
  await program.end();
});

interface StoredJob {
  kind: string;
  status: string;
  resultText?: string;
}

const jobsFile = () => join(program.folder, "data/jobs.json");
/**
 * No file yet counts as no jobs, so the waits can begin before the first one is saved.
 */
const jobs = (): StoredJob[] =>
  existsSync(jobsFile()) ? JSON.parse(readFileSync(jobsFile(), "utf8")).jobs : [];
const shows = (text: string) =>
  until(
    async () => String(await program.chat.evaluate("document.body.innerText")).includes(text),
    `the window to show "${text}"`,
  );
const press = (name: string) => program.chat.locator(`::-p-aria(${name}[role="button"])`).click();

async function ask(text: string): Promise<void> {
  await program.chat.locator("textarea").fill(text);
  await program.chat.keyboard.press("Enter");
}

/**
 * Gets an agent started through the chat: the model proposes it, the user presses Run on the card,
 * and the model's closing words show that the turn is over. The card must be ready before Run is
 * pressed.
 */
async function delegate(): Promise<void> {
  const contract = {
    version: 1,
    operations: ["process.execute", "filesystem.write"],
    destinations: ["."],
    credentials: ["frontier:claude"],
    network: true,
    delegationDepth: 0,
  };
  program.service.answer(
    callsTools(["dispatch_agent", { task: "Mend the login", label: "Login", contract }]),
    says("An agent is on it."),
  );
  await ask(`Have the login in ${project} mended`);
  await program.chat.waitForSelector('article[data-ready="true"]');
  await press("Run");
  await shows("An agent is on it.");
}

/** What the user was told of jobs, the newest first. */
function told(): string[] {
  const file = join(program.folder, "data/notifications.json");
  const { items = [] } = existsSync(file) ? JSON.parse(readFileSync(file, "utf8")) : {};
  return items
    .map(({ kind }: { kind: string }) => kind)
    .filter((kind: string) => /^(?:AGENT|WATCH)/.test(kind));
}

/** The newest job of a kind, once it has this status. */
async function jobThat(kind: string, status: string): Promise<StoredJob | undefined> {
  // Jobs are stored oldest first. After the second `delegate` there are two of kind "agent", and
  // this finds the later one.
  const newest = () => jobs().findLast((job) => job.kind === kind);
  await until(() => newest()?.status === status, `the ${kind} to be ${status}`);
  return newest();
}

test("after a crash a watch goes on, an agent's work reads as interrupted, and the next one is answered in the window", async () => {
  program.service.answer(callsTools(["watch", { condition: "release.md is there" }]), says("I'll tell you."));
  await ask(`Tell me when there is a release.md in ${project}`);
  await shows("I'll tell you.");
  await delegate();
  // The crash has to meet the agent in the middle of its question, so the test waits until the
  // user has been told of it.
  await until(() => told().includes("AGENT_WAITING"), "the user to be told of the agent's question");
  await program.kill();

  // Written while the program is down, so the watch's timer finds it at the restart and is set to
  // one second.
  writeFileSync(join(project, "release.md"), "Out.");
  // These two answers serve the watch's look: it reads the file, then gives its verdict. The words
  // after the dash become the job's result, "release.md is there".
  program.service.answer(
    callsTools(["read_file", { path: "release.md" }]),
    says("VERDICT: met — release.md is there"),
  );
  await program.restart();
  expect(await jobThat("agent", "stopped")).toMatchObject({ resultText: "interrupted by restart" });
  // The watch must be done before the next `delegate`, or its look could take answers meant for
  // the chat.
  expect(await jobThat("watch", "done")).toMatchObject({ resultText: "release.md is there" });

  await delegate();
  await jobThat("agent", "waiting");
  await program.chat.locator("button[aria-label^=Notifications]").click();
  await program.chat.locator("::-p-text(Agent waiting: Login)").click();
  // The choice travels back to the waiting agent, whose script puts it in its result: "new" gives
  // "Mended the new login."
  await program.chat.locator("::-p-text(Use the new one)").click();
  await press("Answer agent");
  expect(await jobThat("agent", "done")).toMatchObject({ resultText: "Mended the new login." });
  await program.restart();
  // Read from the end: the first agent asked, the watch was met, the second agent asked and
  // finished. The interruption added no entry, and the last restart neither repeats nor loses any.
  expect(told()).toEqual(["AGENT_DONE", "AGENT_WAITING", "WATCH_MET", "AGENT_WAITING"]);
}, 180_000);
