// Runs a worker from its TypeScript source: bundled as the build would do it, but never older than the source.
import { fileURLToPath } from "node:url";
import { rolldown } from "rolldown";

const bundle = await rolldown({ input: fileURLToPath(process.argv[2]), platform: "node" });
const { output } = await bundle.generate({ format: "esm", codeSplitting: false });
await bundle.close();
await import(`data:text/javascript,${encodeURIComponent(output[0].code)}`);
