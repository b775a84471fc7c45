/** The agent's everyday tools in a real turn: over the wire of the model service, in a repository, in the sandbox. */
import { execFileSync } from "node:child_process";
import { existsSync, rmSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { ChatMessage } from "../../../common/sessions/chatMessage.ts";
import { callsTools, says, startModelService } from "../../../testing/services/modelService.ts";
import { unsharedFolder } from "../../../testing/unsharedFolder.ts";
import { ModelClient } from "../../core/model/modelClient.ts";
import { runTurnAtEffort } from "../../turn/loop/effortTurn.ts";
import { buildToolRegistry } from "./toolAssembly.ts";

/**
 * The scripted commands run under bubblewrap, looked up at this one path, so on a machine without
 * it the test is skipped instead of failing.
 */
const hasSandbox = process.platform === "linux" && existsSync("/usr/bin/bwrap");

// The scripted replies build on each other. The file first holds `a - b`, so the script prints 2 -
// 2 = 0. After the edit the commit, the search and the read all see `a + b`. Changing one step
// changes what the later ones must answer.
test.runIf(hasSandbox)("a turn writes, edits, tries and commits a file", async () => {
  const folder = unsharedFolder("mivo-turn");
  // The scripted `git add` and `git commit` need a repository in this folder.
  execFileSync("git", ["init", "--quiet"], { cwd: folder });
  const service = await startModelService();
  const messages: ChatMessage[] = [];
  const changed: string[] = [];
  // Git refuses a commit without a name and an address. Passing both on the command line keeps the
  // test independent of the machine's git settings.
  const identity = "-c user.name=Test -c user.email=test@example.org";
  service.answer(
    callsTools(["write_file", { path: "lib/sum.js", content: "export const sum = (a, b) => a - b;\n" }]),
    callsTools(["run_js", { code: 'import { sum } from "./lib/sum.js";\nconsole.log(sum(2, 2));' }]),
    callsTools(["edit_file", { path: "lib/sum.js", old_string: "a - b", new_string: "a + b" }]),
    callsTools(["run_command", { command: `git add . && git ${identity} commit -qm sum && git ls-files` }]),
    callsTools(
      ["glob", { pattern: "**/*.js" }],
      ["grep", { pattern: "sum = \\(" }],
      ["list_dir", { path: "lib" }],
      ["read_file", { path: "lib/sum.js" }],
    ),
    callsTools(["run_command", { command: "touch ../outside" }]),
    says("Done."),
  );
  try {
    await runTurnAtEffort({
      client: new ModelClient({ baseUrl: service.baseUrl, apiKey: "key" }),
      messages,
      prompt: "Add a sum.",
      registry: buildToolRegistry(),
      context: { home: homedir() },
      cwdHint: folder,
      rules: {
        // No call waits for an approval, so the refusal of the last `touch` comes from the sandbox
        // and not from these rules.
        decide: () => "run",
        commandSandboxEnabled: true,
        // `void` drops the new length that `push` returns, so the promise resolves to nothing.
        beforeFileMutation: async (path) => void changed.push(path),
      },
      traceModel: () => false,
    });
    // Without the fence around each.
    const answers = messages
      .filter(({ role }) => role === "tool")
      .map(({ content }) => String(content).split("\n").slice(2, -1).join("\n"));
    // Nine tool calls give nine answers in the order of the calls, the four of the fifth reply
    // included. The 36 bytes are the 35 characters of the line of code and its line break.
    expect(answers).toEqual([
      `[wrote ${folder}/lib/sum.js (36 bytes)]`,
      expect.stringMatching(/^\[exit 0\] run_js\n.*\n0\n$/),
      expect.stringMatching(/^\[edited .*sum\.js \(1 replacement\)\]\n.*\n@@ .* @@\n- a - b\n\+ a \+ b$/),
      expect.stringMatching(/^\[exit 0\] git add .*\n.*\nlib\/sum\.js\n$/),
      expect.stringMatching(/^\[glob .* \(1\)\]\n.*\nlib\/sum\.js$/),
      expect.stringMatching(/^\[grep .* \(1 matches\)\]\n.*\nlib\/sum\.js:1: export const sum = .* a \+ b;$/),
      expect.stringMatching(/^\[list .*\/lib\]\n.*\nsum\.js$/),
      expect.stringMatching(/^\[read .*sum\.js\]\n.*\nexport const sum = .* a \+ b;\n$/),
      expect.stringMatching(
        /^\[exit 1\] touch .*\nThe sandbox blocked .*\n.*\ntouch: .*Read-only file system/,
      ),
    ]);
    // The path comes twice, once for `write_file` and once for `edit_file`. What the commands and
    // the script do is not reported through this hook.
    expect(changed).toEqual([join(folder, "lib/sum.js"), join(folder, "lib/sum.js")]);
  } finally {
    // Runs after a failed expectation too, so that neither the server nor the folder outlives the
    // test.
    await service.close();
    rmSync(folder, { recursive: true, force: true });
  }
});
