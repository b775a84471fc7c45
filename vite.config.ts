import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import react from "@vitejs/plugin-react";
import { defineConfig } from "vite";

const pages = fileURLToPath(new URL("renderer", import.meta.url));

/**
 * What the windows' pages have in common: their security policy, to which a page may add, and their ground from the
 * first moment on.
 */
const commonHead = {
  name: "common-head",
  transformIndexHtml: {
    order: "pre" as const,
    handler: (page: string) =>
      page.replace(/<!-- head(.*) -->/, (_, more: string) =>
        readFileSync(join(pages, "shared/shell/head.html"), "utf8")
          .replace("font-src 'self' data:", (policy) => policy + more)
          .trim(),
      ),
  },
};

/** Each HTML file in renderer/ is a page of the program. */
export default defineConfig({
  root: pages,
  base: "./",
  plugins: [react(), commonHead],
  build: {
    outDir: "../out/renderer/dist",
    emptyOutDir: true,
    target: "chrome120",
    // The pages' security policy has no data: scripts or styles, only images and fonts.
    assetsInlineLimit: 0,
    // They come from the disk.
    chunkSizeWarningLimit: 2000,
    rollupOptions: {
      input: readdirSync(pages)
        .filter((file) => file.endsWith(".html"))
        .map((file) => join(pages, file)),
    },
  },
});
