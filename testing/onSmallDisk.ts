/** Runs code where the disk is full after 64 KB. */
import { execFile } from "node:child_process";
import { join } from "node:path";
import { promisify } from "node:util";

const run = promisify(execFile);

/**
 * The body of an async function over the module's exports, `fs` and `folder`, which is that disk; answers what it
 * returns, as JSON carries it. Null where this machine lets nobody mount a disk.
 */
export async function onSmallDisk(folder: string, module: string, code: string): Promise<unknown> {
  const mounted = ["-rm", "sh", "-c", 'mount -t tmpfs -o size=64k none "$0" && exec "$@"', folder];
  const isPossible = await run("unshare", [...mounted, "true"]).then(
    () => true,
    () => false,
  );
  if (!isPossible) return null;
  const script = `
    import fs from "node:fs";
    import { rolldown } from "rolldown";
    const bundle = await rolldown({ input: ${JSON.stringify(module)}, platform: "node" });
    const { output } = await bundle.generate({ format: "esm", codeSplitting: false });
    const exported = await import("data:text/javascript," + encodeURIComponent(output[0].code));
    const names = { ...exported, fs, folder: ${JSON.stringify(folder)} };
    const body = new (async () => {}).constructor(...Object.keys(names), ${JSON.stringify(code)});
    process.stdout.write(JSON.stringify(await body(...Object.values(names))));`;
  const node = [process.execPath, "--input-type=module", "-e", script];
  const { stdout } = await run("unshare", [...mounted, ...node], { cwd: join(import.meta.dirname, "..") });
  return JSON.parse(stdout);
}
