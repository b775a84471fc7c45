/** A stand-in of the maker's account console: it signs a device in and tells of the account. */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { parseJson } from "../../common/records.ts";

/**
 * A missing `status` goes out as 200 and a missing `body` as an empty object. A path without an
 * entry gets 404.
 */
export interface ConsoleAnswer {
  status?: number;
  body?: unknown;
}

export interface ConsoleService {
  /** For MORVANE_CONSOLE_URL. */
  url: string;
  /** Every request, oldest first. */
  requests: { path: string; authorization: string; body: unknown }[];
  /** What each path answers; a test changes it. */
  answers: Record<string, ConsoleAnswer | (() => ConsoleAnswer | Promise<ConsoleAnswer>)>;
  close(): Promise<void>;
}

export async function startConsoleService(): Promise<ConsoleService> {
  const requests: ConsoleService["requests"] = [];
  const answers: ConsoleService["answers"] = {};
  const server = createServer(async (request, response) => {
    const chunks: Buffer[] = [];
    for await (const chunk of request) chunks.push(chunk as Buffer);
    const text = Buffer.concat(chunks).toString();
    // The path keeps its query string and the method is not looked at, so a key in `answers` must
    // match the whole of it.
    const path = request.url ?? "";
    const { authorization = "" } = request.headers;
    // Noted before the answer is worked out, so a test can already see a request whose answer it
    // still holds back. An empty body becomes null, and text that `parseJson` gives nothing for is
    // kept as it came.
    requests.push({ path, authorization, body: text ? (parseJson(text) ?? text) : null });
    const answer = answers[path] ?? { status: 404 };
    // A function is called anew for each request, so its answers can change from one to the next.
    const { status = 200, body = {} } = typeof answer === "function" ? await answer() : answer;
    response.writeHead(status, { "Content-Type": "application/json" }).end(JSON.stringify(body));
  });
  // Port 0 takes any free port, which is known only once the server listens. The device answer
  // below needs it for its addresses.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  answers["/auth/agent/device"] = {
    body: {
      deviceCode: "device-1",
      userCode: "WXYZ-2345",
      verificationUri: `${url}/device`,
      verificationUriComplete: `${url}/device?code=WXYZ-2345&from=app`,
      expiresIn: 60,
      interval: 1,
    },
  };
  answers["/auth/agent/token"] = {
    body: {
      access_token: "mv_key",
      token_type: "Bearer",
      workspace_id: "w1",
      workspace_name: "Home",
      management_token: "mvm_1",
      management_token_type: "bearer",
      management_refresh_token: "mvr_1",
    },
  };
  answers["/auth/agent/refresh"] = { body: { management_token: "mvm_2", management_token_type: "Bearer" } };
  answers["/api/agent/context"] = {
    body: {
      account: { name: "Ada", loginEmail: "ada@example.com", orgName: "Home" },
      balance: { creditBalanceCents: 1250 },
    },
  };
  return {
    url,
    requests,
    answers,
    close() {
      // Connections that are kept alive or still wait for an answer would otherwise hold up the
      // callback of `close`.
      server.closeAllConnections();
      return new Promise((resolve) => server.close(() => resolve()));
    },
  };
}
