/** A sign-in service that others wrote, over https with a certificate of its own, and a user who signs in there. */
import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { createServer } from "node:https";
import { tmpdir } from "node:os";
import { join } from "node:path";
// @ts-expect-error The package has no types.
import Provider from "oidc-provider";
import { Agent, fetch as fetchWithAgent } from "undici";

/**
 * Server, client and user in one: `resourceUrl` leads a client to the service, `fetch` lets it
 * connect, and `signIn` plays the person at the browser.
 */
export interface SignInService {
  /** The endpoint that the tokens are for; it answers 200 to a valid one. */
  resourceUrl: string;
  /** Trusts the service's certificate. */
  fetch: typeof globalThis.fetch;
  /** What a user does in the browser: follows the pages, signs in and agrees. */
  signIn(authorizationUrl: string): Promise<void>;
  end(): Promise<void>;
}

export async function startSignInService(): Promise<SignInService> {
  const certificate = createCertificate();
  // biome-ignore lint/suspicious/noExplicitAny: The package has no types.
  let provider: any;
  const server = createServer({ key: certificate.key, cert: certificate.cert }, async (request, response) => {
    const answer = (status: number, body: object) =>
      response.writeHead(status, { "content-type": "application/json" }).end(JSON.stringify(body));
    // Tells a client which service issues tokens for the endpoint; here both have the same origin.
    if (request.url === "/.well-known/oauth-protected-resource/mcp") {
      answer(200, { resource: `${origin}/mcp`, authorization_servers: [origin] });
    } else if (request.url === "/mcp") {
      const token = request.headers.authorization?.replace("Bearer ", "") ?? "";
      // The provider finds only tokens that it issued and that are still valid; a missing header
      // becomes an empty token and gets 401.
      answer((await provider.AccessToken.find(token)) ? 200 : 401, {});
    } else provider.callback()(request, response);
  });
  server.listen(0, "127.0.0.1");
  await once(server, "listening");
  const address = server.address();
  // The name must be localhost, as in the certificate, though the server listens on 127.0.0.1.
  const origin = `https://localhost:${typeof address === "object" && address ? address.port : 0}`;
  provider = new Provider(origin, {
    scopes: ["openid", "offline_access"],
    cookies: { keys: ["test"] },
    features: {
      registration: { enabled: true },
      revocation: { enabled: true },
      resourceIndicators: {
        enabled: true,
        // The resource agreed to at sign-in also holds for the token request, even if the client
        // doesn't name it again there.
        useGrantedResource: () => true,
        getResourceServerInfo: () => ({ scope: "openid offline_access", accessTokenTTL: 3600 }),
      },
    },
  });

  // Trust in the certificate stays within this agent; the rest of the process doesn't accept it.
  const agent = new Agent({ connect: { ca: certificate.cert } });
  const fetch = ((url: URL, init?: RequestInit) =>
    fetchWithAgent(url, { ...init, dispatcher: agent } as never)) as unknown as typeof globalThis.fetch;

  // Each step is one request, whose response gives the next: a redirect is followed with GET, a
  // page with a form is answered with POST. It ends once an address outside the service was
  // called, which is the client's redirect address.
  async function signIn(authorizationUrl: string): Promise<void> {
    const cookies = new Map<string, string>();
    let url = authorizationUrl;
    let form: URLSearchParams | null = null;
    // A bound, so that a loop of redirects fails the test rather than hanging it.
    for (let step = 0; step < 20; step++) {
      const isOurs = url.startsWith(origin);
      const response: Response = await (isOurs ? fetch : globalThis.fetch)(new URL(url), {
        redirect: "manual",
        headers: { cookie: [...cookies].map((pair) => pair.join("=")).join("; ") },
        ...(form && { method: "POST", body: form }),
      });
      const page = await response.text();
      // The client has received its redirect by now; what it answered doesn't matter.
      if (!isOurs) return;
      // Otherwise the redirect after a form would post the same form again.
      form = null;
      for (const cookie of response.headers.getSetCookie()) {
        const [name = "", value = ""] = (cookie.split(";", 1)[0] ?? "").split("=");
        // An empty value is how a cookie is cleared: "a=1; path=/" stores a, "a=; path=/" removes
        // it.
        if (value) cookies.set(name, value);
        else cookies.delete(name);
      }
      const next = response.headers.get("location");
      if (next) {
        // The location may be relative to the current address.
        url = new URL(next, url).href;
        continue;
      }
      const [, action] = /<form[^>]*action="([^"]+)"/.exec(page) ?? [];
      const [, prompt] = /name="prompt" value="(\w+)"/.exec(page) ?? [];
      if (!action || !prompt) throw new Error(`The service has no form: ${response.status} ${page}`);
      url = new URL(action, url).href;
      // The login form gets a name and a password; any other prompt, such as consent, is only
      // confirmed.
      form = new URLSearchParams({ prompt, ...(prompt === "login" && { login: "me", password: "any" }) });
    }
    throw new Error("The sign-in doesn't end.");
  }

  return {
    resourceUrl: `${origin}/mcp`,
    fetch,
    signIn,
    async end() {
      // Closes the client's side first, waiting for requests still under way.
      await agent.close();
      server.closeAllConnections();
      server.close();
      await once(server, "close");
    },
  };
}

function createCertificate(): { key: string; cert: string } {
  const folder = mkdtempSync(join(tmpdir(), "mivo-certificate-"));
  const [key, cert] = [join(folder, "key.pem"), join(folder, "cert.pem")];
  try {
    // Self-signed, so the certificate also serves as its own authority in `fetch`. The key has no
    // passphrase, and the alternative name is there because clients check it rather than the
    // common name.
    execFileSync(
      "openssl",
      [
        ...["req", "-x509", "-newkey", "rsa:2048", "-nodes", "-days", "2", "-subj", "/CN=localhost"],
        ...["-addext", "subjectAltName=DNS:localhost", "-keyout", key, "-out", cert],
      ],
      { stdio: "ignore" },
    );
    // Both files are read before `finally` removes the folder, so the key remains only in memory.
    return { key: readFileSync(key, "utf8"), cert: readFileSync(cert, "utf8") };
  } finally {
    rmSync(folder, { recursive: true });
  }
}
