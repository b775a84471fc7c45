// Makes a fresh clone ready: packages, a browser, and with --tests what the tests need besides. Runs before
// `npm start` and `npm test`, with nothing but Node installed, and costs nothing when all is there.
import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { findBrowser, findOnPath } from "./findBrowser.mjs";

const root = fileURLToPath(new URL("..", import.meta.url));
const forTests = process.argv.includes("--tests");
/** What the tests need on Linux, the parts of a desktop among them, each with its package. */
const testPrograms = {
  bwrap: "bubblewrap",
  git: "git",
  openssl: "openssl",
  pg_createcluster: "postgresql",
  Xvfb: "xvfb",
  xdotool: "xdotool",
  openbox: "openbox",
  "xfce4-panel": "xfce4-panel",
  dunst: "dunst",
  "dbus-daemon": "dbus",
};

installPackages();
compileDatabase();
installSystemPrograms();

function installPackages() {
  const lock = createHash("sha256")
    .update(readFileSync(join(root, "package-lock.json")))
    .digest("hex");
  const stamp = join(root, "node_modules", ".installed-lock");
  if (existsSync(stamp) && readFileSync(stamp, "utf8") === lock) return;
  console.log("Installing packages…");
  // npm is a script on Windows, which only a shell can start; nothing here comes from outside.
  const install = "npm ci --no-audit --no-fund --ignore-scripts";
  const { status } = spawnSync(install, { cwd: root, stdio: "inherit", shell: true });
  if (status !== 0) stop("The packages could not be installed. Is the npm registry reachable?");
  writeFileSync(stamp, lock);
}

/** Takes minutes, and is needed only by those who keep the memory in a database instead of plain files. */
function compileDatabase() {
  if (!forTests && process.env.MORVANE_MIVO_MEMORY_BACKEND !== "sqlite") return;
  // One that was compiled for another version of Node doesn't load.
  const opening = ["-e", "new (require('better-sqlite3'))(':memory:')"];
  if (spawnSync(process.execPath, opening, { cwd: root }).status === 0) return;
  console.log("Compiling the database for the memory…");
  const { status } = spawnSync("npm rebuild better-sqlite3", { cwd: root, encoding: "utf8", shell: true });
  if (status !== 0) console.warn("That failed: the memory is kept in plain files.");
}

function installSystemPrograms() {
  const missing = [];
  if (!findBrowser(process.env)) missing.push("chromium");
  if (forTests && process.platform === "linux") {
    for (const [program, name] of Object.entries(testPrograms)) if (!onPath(program)) missing.push(name);
  }
  if (missing.length === 0) return;
  const chosen = process.env.MORVANE_MIVO_BROWSER;
  if (missing.includes("chromium") && chosen) stop(`MORVANE_MIVO_BROWSER names no program: ${chosen}`);
  const names = missing.join(" ");
  if (process.platform !== "linux" || process.getuid?.() !== 0 || !onPath("apt-get")) {
    const browser = "Chromium, Chrome or Edge (or set MORVANE_MIVO_BROWSER to a browser's program file)";
    stop(`Please install ${missing.join(", ").replace("chromium", browser)}.`);
  }
  console.log(`Installing ${names}…`);
  // A system without a browser has no font for pictographs either.
  if (missing.includes("chromium")) missing.push("fonts-noto-color-emoji");
  const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" };
  // Another installation may be at work, as it often is on a machine that has just started.
  const install = ["install", "-o", "DPkg::Lock::Timeout=600", "-y", "--no-install-recommends", ...missing];
  for (const args of [["update"], install]) {
    const { status, stdout, stderr } = spawnSync("apt-get", args, { env, encoding: "utf8" });
    // An update that misses one source may still serve the install; only the install decides.
    if (status !== 0 && args[0] === "install") stop(`${stdout}${stderr}\nCould not install ${names}.`);
  }
}

function onPath(program) {
  return findOnPath(program, process.env) !== undefined;
}

function stop(text) {
  console.error(text);
  process.exit(1);
}
