/** Runs code in a process of its own and pulls the plug. */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { onTestFinished } from "vitest";

/**
 * The code can use the module's exports by their names. Its process is killed `afterMs` after it has called
 * `underWay()`.
 */
export async function killWhileRunning(module: string, code: string, afterMs: number): Promise<void> {
  const script = `
    import { createServer } from "vite";
    const vite = await createServer({ configFile: false, server: { middlewareMode: true, hmr: false, ws: false }, appType: "custom", logLevel: "error" });
    const exported = await vite.ssrLoadModule(${JSON.stringify(module)});
    const names = { ...exported, underWay: () => process.stdout.write("under way") };
    new Function(...Object.keys(names), ${JSON.stringify(code)})(...Object.values(names));`;
  const child = spawn(process.execPath, ["--input-type=module", "-e", script], {
    cwd: join(import.meta.dirname, ".."),
    stdio: ["ignore", "pipe", "inherit"],
  });
  // Also when the test runs out of time: the code would write without end.
  onTestFinished(() => void child.kill("SIGKILL"));
  await once(child.stdout, "data");
  await new Promise((resolve) => setTimeout(resolve, afterMs));
  child.kill("SIGKILL");
  await once(child, "exit");
}
