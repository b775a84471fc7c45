// Builds what changed and starts the program. With --demo it runs against a stand-in of the model service, in a
// user-data folder that is thrown away.
import { spawn } from "node:child_process";
import { mkdtempSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { build } from "./build.mjs";

const root = fileURLToPath(new URL("..", import.meta.url));
await build();

const args = process.argv.slice(2);
const env = { ...process.env };
let cleanUp = async () => {};
if (args.includes("--demo")) {
  const { startDemoService } = await import(new URL("../out/main/demoService.js", import.meta.url));
  const service = await startDemoService();
  const userData = mkdtempSync(join(tmpdir(), "morvane-mivo-demo-"));
  writeFileSync(join(userData, "settings.json"), '{"onboarded": true}');
  Object.assign(env, {
    MORVANE_MIVO_USER_DATA: userData,
    MIVO_MCP_SOCKET: join(userData, "mcp.sock"),
    MORVANE_BASE_URL: service.baseUrl,
    MORVANE_MIVO_UPDATE_REPO: "",
    MORVANE_MIVO_FEEDS_URL: "",
    MORVANE_API_KEY: "demo",
    MORVANE_MODEL: "demo",
  });
  cleanUp = async () => {
    service.close();
    // The browser may still write for a moment.
    await rm(userData, { recursive: true, force: true, maxRetries: 10 });
  };
}

const program = spawn(process.execPath, [join(root, "out/main/main.js"), ...args], {
  env,
  stdio: "inherit",
});
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) {
  // On Windows the console tells the program itself, and a signal from here would end it in the middle of its work.
  process.on(signal, () => process.platform === "win32" || program.kill(signal));
}
program.on("exit", async (code) => {
  await cleanUp();
  // Without a code, a signal ended it.
  process.exit(code ?? 1);
});
