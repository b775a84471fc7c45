/** Receives the answer of a sign-in page through a small web server on this machine. */
import { createServer } from "node:http";
import { deferred, type SignInCallback, signInTimedOut, signInTimeoutMs } from "./signInCallback.ts";

const path = "/oauth/callback";
const answerPage = `<!doctype html><html lang="en"><head><meta charset="utf-8"><title>Morvane Mivo</title>
<style>body{font:16px system-ui,sans-serif;display:grid;place-content:center;min-height:90vh;text-align:center;color-scheme:light dark}</style>
</head><body><h1>Sign-in received</h1><p>Return to Morvane Mivo to confirm the connection.</p></body></html>`;

export function createLoopbackCallback({ timeoutMs = signInTimeoutMs } = {}): SignInCallback {
  const ready = deferred<string>();
  const result = deferred<Record<string, string>>();
  const server = createServer((request, response) => {
    const base = "http://127.0.0.1";
    // A request carries only path and query, such as "/oauth/callback?code=x", so a base is needed
    // to parse it. Checking first keeps a malformed address from throwing inside the server.
    const url = URL.canParse(request.url ?? "", base) ? new URL(request.url ?? "", base) : null;
    // Browsers also ask for things like an icon; such requests must not settle the sign-in.
    if (url?.pathname !== path) {
      response.writeHead(404).end();
      return;
    }
    response.writeHead(200, {
      "Content-Type": "text/html; charset=utf-8",
      "Cache-Control": "no-store",
      Connection: "close",
    });
    response.end(answerPage);
    // Only the first answer counts, since a promise settles once. Of a repeated parameter the last
    // value stays.
    result.resolve(Object.fromEntries(url.searchParams));
  });
  // Without unref, a sign-in left open would keep the process alive until the time is up.
  const timer = setTimeout(() => result.reject(new Error(signInTimedOut)), timeoutMs).unref();
  const close = () => {
    clearTimeout(timer);
    server.close();
  };

  server.on("error", ready.reject);
  // Port 0 lets the system choose a free one, so the address is known only once the server
  // listens.
  server.listen(0, "127.0.0.1", () => {
    const address = server.address();
    if (typeof address === "object" && address) ready.resolve(`http://127.0.0.1:${address.port}${path}`);
    else ready.reject(new Error("Connector callback server did not expose a port."));
  });
  // An answer and a timeout both free the port. Calling close directly does so too, but leaves the
  // result unsettled.
  result.promise.then(close, close);
  return { ready: ready.promise, result: result.promise, close };
}
