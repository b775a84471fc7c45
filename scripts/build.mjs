// Builds what changed: the main process and its workers (out/main), the bridge and the pages (out/renderer),
// the icon (out/build). `--force` builds everything.
import { mkdirSync, readdirSync, readFileSync, realpathSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";

const root = fileURLToPath(new URL("..", import.meta.url));
const settings = ["package.json", "package-lock.json", "scripts", "vite.config.ts"];

/** Each part of the build, with the files and folders that it is made from. */
const parts = {
  main: { from: ["common", "main", "testing", ...settings], build: buildMain },
  pages: { from: ["common", "renderer", ...settings], build: buildPages },
  icon: { from: ["build", ...settings], build: buildIcon },
};

/** For bundles that Node runs: packages stay outside, where it finds them itself. */
export const forNode = { platform: "node", external: [/^node:/, /^[@a-z][^:]*$/] };

/** Builds every part whose sources differ from those of its last build. */
export async function build({ force = false } = {}) {
  const stampFile = join(root, "out", "sources.json");
  const built = force ? {} : readStamp(stampFile);
  const now = Object.fromEntries(Object.entries(parts).map(([name, part]) => [name, fingerprint(part.from)]));
  const stale = Object.keys(parts).filter((name) => built[name] !== now[name]);
  if (stale.length === 0) return;
  await Promise.all(stale.map((name) => parts[name].build()));
  mkdirSync(join(root, "out"), { recursive: true });
  writeFileSync(stampFile, JSON.stringify(now));
}

async function buildMain() {
  const { rolldown } = await import("rolldown");
  const workers = sources("main").filter((file) => file.endsWith("Worker.ts"));
  const bundle = await rolldown({
    input: Object.fromEntries(
      ["main/app/main.ts", "testing/services/demoService.ts", ...workers].map((file) => [
        file.replace(/^.*\//, "").replace(/\.ts$/, ""),
        join(root, file),
      ]),
    ),
    ...forNode,
  });
  rmSync(join(root, "out", "main"), { recursive: true, force: true });
  await bundle.write({
    dir: join(root, "out", "main"),
    format: "esm",
    sourcemap: true,
    entryFileNames: "[name].js",
  });
  await bundle.close();
}

async function buildPages() {
  const [{ build: buildWithVite }, { rolldown }] = await Promise.all([import("vite"), import("rolldown")]);
  await buildWithVite({ configFile: join(root, "vite.config.ts"), logLevel: "warn" });
  for (const [name, entry] of [
    ["bridge", "browserEntry"],
    ["overlays", "overlayEntry"],
  ]) {
    const script = await rolldown({
      input: join(root, `renderer/bridge/browser/${entry}.ts`),
      platform: "browser",
    });
    await script.write({ file: join(root, `out/renderer/${name}.js`), format: "iife", minify: true });
    await script.close();
  }
}

async function buildIcon() {
  const { ResizeFit, Transformer } = await import("@napi-rs/image");
  const icon = Transformer.fromSvg(readFileSync(join(root, "build/icon.svg"))).pngSync();
  mkdirSync(join(root, "out/build"), { recursive: true });
  writeFileSync(join(root, "out/build/icon.png"), icon);
  // Made here, as it would hold up the first window.
  const small = new Transformer(icon).resize({ width: 18, height: 18, fit: ResizeFit.Fill }).pngSync();
  writeFileSync(join(root, "out/build/trayIcon.png"), small);
}

function readStamp(file) {
  try {
    return JSON.parse(readFileSync(file, "utf8"));
  } catch {
    return {};
  }
}

function fingerprint(paths) {
  return paths
    .flatMap(sources)
    .map((file) => {
      const { mtimeMs, size } = statSync(join(root, file));
      return `${file} ${mtimeMs} ${size}`;
    })
    .join("\n");
}

/** All files below a path, without tests; the path itself when it is a file. */
function sources(path) {
  const stat = statSync(join(root, path), { throwIfNoEntry: false });
  if (!stat) return [];
  if (!stat.isDirectory()) return [path];
  return readdirSync(join(root, path), { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && !/\.(test|bench)\.tsx?$/.test(entry.name))
    .map((entry) => join(entry.parentPath, entry.name).slice(root.length).replaceAll("\\", "/"))
    .sort();
}

if (import.meta.url === pathToFileURL(realpathSync(process.argv[1])).href) {
  await build({ force: process.argv.includes("--force") });
}
