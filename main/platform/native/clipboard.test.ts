import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { createClipboard } from "./clipboard.ts";

test.skipIf(process.platform === "win32")(
  "KDE's own clipboard is read where no program for Wayland is installed",
  async () => {
    const folder = mkdtempSync(join(tmpdir(), "mivo-clipboard-"));
    onTestFinished(() => {
      vi.unstubAllEnvs();
      rmSync(folder, { recursive: true });
    });
    // As the real one, it ends the text with a line break.
    writeFileSync(join(folder, "qdbus6"), "#!/bin/sh\nprintf 'Two\\nlines\\n\\n'\n", { mode: 0o755 });
    vi.stubEnv("PATH", folder);
    const written: string[] = [];
    const page = { runFocused: async (expression: string) => written.push(expression) };
    const clipboard = createClipboard({ platform: "linux", window: () => page });
    expect(await clipboard.readText()).toBe("Two\nlines\n");
    await clipboard.writeText("Back");
    expect(written).toEqual(['navigator.clipboard.writeText("Back")']);
  },
);
