/** Serves the program's own pages to its windows by answering their requests before they leave the browser. */
import { randomUUID } from "node:crypto";
import { readFile } from "node:fs/promises";
import { extname, join, normalize } from "node:path";
import type { Protocol } from "devtools-protocol";
import { ignoreFailure } from "./browserPages.ts";
import type { DevtoolsSession } from "./devtools.ts";

/** Resolves only to this machine, so that a request that slipped through would go nowhere else. */
export const pageOrigin = "https://morvane-mivo.localhost";

/** Texts that wait for a page to fetch them, each once and at an address that nobody else knows. */
export interface Parcels {
  store(text: string): string;
  take(address: string): string | undefined;
}

export function createParcels(): Parcels {
  const texts = new Map<string, string>();
  return {
    store(text) {
      const address = `/${randomUUID()}`;
      texts.set(address, text);
      return address;
    },
    take(address) {
      const text = texts.get(address);
      texts.delete(address);
      return text;
    },
  };
}

export interface PageServerOptions {
  /** Folder of the built pages. */
  pages: string;
  /** The program's icon. */
  icon: string;
  parcels: Parcels;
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
export async function servePages(session: DevtoolsSession, options: PageServerOptions): Promise<void> {
  session.on("Fetch.requestPaused", (event) => void answer(session, event, options));
  await session.send("Fetch.enable", { patterns: [{ urlPattern: "*" }] });
}

async function answer(
  session: DevtoolsSession,
  { requestId, request, resourceType }: Protocol.Fetch.RequestPausedEvent,
  options: PageServerOptions,
): Promise<void> {
  const url = new URL(request.url);
  if (url.origin !== pageOrigin) {
    if (resourceType === "Document") options.onLeave(request.url);
    ignoreFailure(session.send("Fetch.failRequest", { requestId, errorReason: "Aborted" }));
    return;
  }
  const parcel = options.parcels.take(url.pathname);
  const file = parcel === undefined ? fileOf(url.pathname, options) : null;
  const body =
    file && request.method === "GET" ? await readFile(file).catch(() => null) : parcel && Buffer.from(parcel);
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
