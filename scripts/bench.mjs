// Bundles and runs every *.bench.ts, or those whose path holds a given word: `npm run bench -- redaction`.
import { spawnSync } from "node:child_process";
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { rolldown } from "rolldown";
import { build, forNode } from "./build.mjs";

const root = fileURLToPath(new URL("..", import.meta.url));
const words = process.argv.slice(2);
await build();

const files = ["common", "main", "renderer", "testing", "e2e"]
  .flatMap((folder) =>
    readdirSync(join(root, folder), { recursive: true }).map(
      (file) => `${folder}/${file.replaceAll("\\", "/")}`,
    ),
  )
  .filter((file) => file.endsWith(".bench.ts") && words.every((word) => file.includes(word)));

let failed = false;
for (const file of files.sort()) {
  console.log(`\n${file}`);
  const bundle = await rolldown({ input: join(root, file), ...forNode });
  // Beside the built main process, so that workers are found where the program finds them.
  const target = join(root, "out/main", `${file.replaceAll("/", "-")}.js`);
  await bundle.write({ file: target, format: "esm", codeSplitting: false });
  await bundle.close();
  const { status } = spawnSync(process.execPath, ["--expose-gc", target], { cwd: root, stdio: "inherit" });
  failed ||= status !== 0;
}
process.exit(failed ? 1 : 0);
