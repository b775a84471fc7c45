/** The tools for figures, files, branches, skills and the desktop in a real turn, over the wire of the model service. */
import { execFileSync } from "node:child_process";
import { mkdirSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { mkdtemp } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { Transformer } from "@napi-rs/image";
import { expect, test } from "vitest";
import type { ChatMessage } from "../../../common/sessions/chatMessage.ts";
import { callsTools, says, startModelService } from "../../../testing/services/modelService.ts";
import { createTestShell } from "../../../testing/testShell.ts";
import { desktopCapabilities } from "../../app/windows/desktopCapabilities.ts";
import { ModelClient } from "../../core/model/modelClient.ts";
import { createImages } from "../../platform/images.ts";
import { runTurnAtEffort } from "../../turn/loop/effortTurn.ts";
import { ToolRequestStore } from "../requests/toolRequestStore.ts";
import { createSkillLibrary } from "../skills/skillLibrary.ts";
import { buildToolRegistry } from "./toolAssembly.ts";

test("a turn checks figures, finds files and uses what the desktop offers", async () => {
  // The system's temporary folder can be a symbolic link, as on macOS. Resolving it first keeps
  // this path equal to those that git or a tool reports after resolving.
  const folder = realpathSync(await mkdtemp(join(tmpdir(), "helper-tools-")));
  const service = await startModelService();
  // Parent folders are made first because `writeFileSync` fails when they are missing, as they are
  // for the skill below.
  const put = (path: string, content: string | Uint8Array) => {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), content);
  };
  // The claim of $4.2M is 4,180,000 rounded to two figures, and the crosscheck must accept it.
  put("sales.csv", "region,sum\nEMEA,4180000\n");
  put(".claude/skills/tidy/SKILL.md", "---\nname: tidy\n---\nSort it.");
  // 8 × 4 pixels with four bytes each make 128 bytes. Asked for a width of 4, the tool must keep
  // the proportions and give 4×2.
  put("logo.png", Transformer.fromRgbaPixels(new Uint8Array(8 * 4 * 4), 8, 4).pngSync());
  execFileSync("git", ["init", "-q", "-b", "main", folder]);
  const identity = ["-c", "user.name=a", "-c", "user.email=a@b.c"];
  // A branch can't be made before there is a commit. An empty one is enough, and the files put
  // above stay uncommitted.
  execFileSync("git", [...identity, "commit", "-q", "--allow-empty", "-m", "first"], { cwd: folder });
  // Points at the same commit as `main`, which is why the sweep can list it as merged.
  execFileSync("git", ["branch", "done"], { cwd: folder });

  const shell = createTestShell();
  const asked: string[] = [];
  const messages: ChatMessage[] = [];
  // The sweep comes twice: without `execute` it previews the branch, and with `execute` and a
  // selection it deletes it. The preview must stand first, since afterwards there is no branch
  // left to list.
  service.answer(
    callsTools(["crosscheck", { claims: [{ label: "EMEA", value: "$4.2M" }], truth_source: "sales.csv" }]),
    callsTools(["locate", { reference: "the sales sheet" }], ["use_skill", { name: "tidy" }]),
    callsTools(["sweep", { chore_type: "merged_branches" }]),
    callsTools(["sweep", { chore_type: "merged_branches", execute: true, selection: ["done"] }]),
    callsTools(["copy_text", { text: "4.18M" }]),
    callsTools(["transform_image", { path: "logo.png", width: 4 }]),
    callsTools(["request_tool", { capability_signature: "print a page" }]),
    callsTools(["greet", { input: "you & me" }]),
    says("Done."),
  );
  try {
    await runTurnAtEffort({
      client: new ModelClient({ baseUrl: service.baseUrl, apiKey: "key" }),
      messages,
      prompt: "Help.",
      registry: buildToolRegistry({
        toolRequests: new ToolRequestStore(join(folder, "requests.jsonl")),
        userTools: [
          {
            name: "greet",
            description: "",
            command: 'echo "Hello {{input}}"',
            tier: "prompt",
            manifest: { filesystem: false, network: false, domains: [] },
            enabled: true,
          },
        ],
      }),
      context: { home: folder },
      cwdHint: folder,
      capabilities: {
        ...desktopCapabilities({ ...shell, images: createImages() }, new Set()),
        skills: createSkillLibrary(join(folder, "home")),
      },
      rules: {
        // Lets every call run but notes its summary, so the test can compare what a user would
        // have been asked with what was done.
        decide: ({ summary }) => {
          asked.push(summary);
          return "run";
        },
      },
      traceModel: () => false,
    });
    const answers = messages.filter(({ role }) => role === "tool").map(({ content }) => String(content));
    // In the last answer the value `you & me` stands in single quotes of its own, after the double
    // quotes of the template are closed. The shell joins both pieces into one argument, so the `&`
    // is printed and doesn't send the command to the background.
    expect(answers).toEqual([
      expect.stringContaining('✓ "EMEA": claimed "$4.2M", actual 4,180,000'),
      expect.stringContaining("sales.csv\nbecause matches"),
      expect.stringContaining("    Sort it."),
      expect.stringContaining('☐ "done" — merged into main'),
      expect.stringContaining('deleted: "done"'),
      expect.stringContaining("[copied 5 characters to the clipboard]"),
      expect.stringContaining("logo-4w.png — 4×2 png"),
      expect.stringContaining("recorded for external authoring"),
      expect.stringMatching(/\[exit 0\] echo "Hello "'you & me'\n.*\nHello you & me\n/),
    ]);
    // The answer above merely says that five characters were copied; this reads them back from the
    // test shell's clipboard.
    expect(await shell.clipboard.readText()).toBe("4.18M");
    // Nine calls give nine questions, those that only read or preview included. The image has
    // `auto` for its height because the call names just a width.
    expect(asked).toEqual([
      "crosscheck 1 figure against sales.csv",
      'locate "the sales sheet"',
      'read the "tidy" skill',
      "sweep: preview merged_branches",
      "sweep: run merged_branches",
      'copy to the clipboard: 5 characters, 1 line starting "4.18M"',
      "transform logo.png to 4×auto",
      "request tool capability: print a page",
      `echo "Hello "'you & me'`,
    ]);
  } finally {
    // The folder also holds the repository and the request store, so removing it clears away
    // everything the test put there.
    await service.close();
    rmSync(folder, { recursive: true, force: true });
  }
});
