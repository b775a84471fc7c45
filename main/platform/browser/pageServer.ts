/** Serves the program's own pages to its windows by answering their requests before they leave the browser. */
import { readFile } from "node:fs/promises";
import { extname, join, normalize } from "node:path";
import type { CDPSession, Protocol } from "puppeteer-core";
import { ignoreFailure } from "./browserPages.ts";

/** Resolves only to this machine, so that a request that slipped through would go nowhere else. */
export const pageOrigin = "https://morvane-mivo.localhost";

export interface PageServerOptions {
  /** Folder of the built pages. */
  pages: string;
  /** The program's icon. */
  icon: string;
  /** Hears addresses that a page tried to go to. */
  onLeave(url: string): void;
}

const contentTypes: Record<string, string> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".svg": "image/svg+xml",
  ".png": "image/png",
  ".woff2": "font/woff2",
  ".woff": "font/woff",
  ".ttf": "font/ttf",
  ".json": "application/json",
};

export function pageAddress(name: string): string {
  return `${pageOrigin}/${encodeURIComponent(name)}.html`;
}

/** From now on the page gets the program's files and nothing else from anywhere. */
export async function servePages(session: CDPSession, options: PageServerOptions): Promise<void> {
  session.on("Fetch.requestPaused", (event) => void answer(session, event, options));
  await session.send("Fetch.enable", { patterns: [{ urlPattern: "*" }] });
}

async function answer(
  session: CDPSession,
  { requestId, request, resourceType }: Protocol.Fetch.RequestPausedEvent,
  options: PageServerOptions,
): Promise<void> {
  const url = new URL(request.url);
  if (url.origin !== pageOrigin) {
    if (resourceType === "Document") options.onLeave(request.url);
    ignoreFailure(session.send("Fetch.failRequest", { requestId, errorReason: "Aborted" }));
    return;
  }
  const file = fileOf(url.pathname, options);
  const body = file && request.method === "GET" ? await readFile(file).catch(() => null) : null;
  // A link into nowhere must not put an error in the place of the page.
  if (!body && resourceType === "Document") {
    ignoreFailure(session.send("Fetch.failRequest", { requestId, errorReason: "Aborted" }));
    return;
  }
  ignoreFailure(
    session.send("Fetch.fulfillRequest", {
      requestId,
      responseCode: body ? 200 : 404,
      responseHeaders: [
        { name: "Content-Type", value: contentTypes[extname(file ?? "")] ?? "application/octet-stream" },
        { name: "X-Content-Type-Options", value: "nosniff" },
        { name: "Cache-Control", value: "no-store" },
      ],
      ...(body && { body: body.toString("base64") }),
    }),
  );
}

function fileOf(pathname: string, { pages, icon }: PageServerOptions): string | null {
  if (pathname === "/icon.png" || pathname === "/favicon.ico") return icon;
  try {
    // A normalised path that begins at the root can't climb above it.
    const path = normalize(decodeURIComponent(pathname));
    return path.includes("\0") ? null : join(pages, path);
  } catch {
    return null;
  }
}
