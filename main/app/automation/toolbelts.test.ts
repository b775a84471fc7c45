/*
 * Drives a started program through its page API to check how the default toolbelt follows tools
 * that are added, missing or deleted. The steps build on each other: the tool that is added first
 * is still pending when the toolbelt changes.
 */
import { expect, test } from "vitest";
import { next, programForTests } from "../../../testing/runningProgram.ts";

const program = programForTests();

test("a tool that the user adds is offered for a toolbelt; one that is only tried isn't", async () => {
  const page = await program.start();
  expect(await page.listToolbelts()).toMatchObject({
    toolbelts: [{ id: "tb_default", deletable: false, unavailableCount: 0 }],
    pendingInstallPrompt: [],
  });
  const tool = (name: string) => ({ name, description: "Says it.", command: "echo {input}" });
  await page.tryTool(tool("tried"));
  // Listens before the settings are saved, so that the prompt can't be missed.
  const offered = next(page.onToolbeltInstallPrompt);
  await page.saveSettings({ userTools: { added: [tool("kept")] } });
  expect(await offered).toEqual({ tools: ["kept"] });

  const changed = next(page.onToolbeltsChanged);
  // No tool of this name was added, so the toolbelt's unavailableCount goes from 0 to 1.
  const reply = await page.addToolbeltTool({ id: "tb_default", tool: "gone" });
  expect(reply).toMatchObject({
    ok: true,
    toolbelts: [{ unavailableCount: 1 }],
    pendingInstallPrompt: ["kept"],
  });
  expect(await changed).toMatchObject({ toolbelts: [{ unavailableCount: 1 }] });
  expect(await page.deleteToolbelt("tb_default")).toMatchObject({
    ok: false,
    error: { code: "default-toolbelt-permanent" },
  });
  expect(await page.setToolbeltAskOnInstall(false)).toMatchObject({ pendingInstallPrompt: [] });
});
