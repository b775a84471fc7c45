/*
 * Runs one long call through both kinds of client, to show that progress extends the time for a
 * request only up to a total limit. The server's work is real but short, while each report of
 * progress moves the client's faked clock forward.
 */
import { afterEach, expect, test, vi } from "vitest";
import { publishedMcpServer, startWebMcpServer } from "../../../testing/services/publishedMcpServer.ts";
import { createHttpMcpClient } from "./httpClient.ts";
import type { McpClient } from "./mcpClient.ts";
import { createStdioMcpClient } from "./stdioClient.ts";

const ends: (() => Promise<void>)[] = [];

afterEach(async () => {
  vi.useRealTimers();
  // Last in, first out: the client is stopped before the web server it talks to is ended.
  for (const end of ends.splice(0).reverse()) await end();
});

test.each<[string, () => Promise<McpClient>]>([
  ["a program", async () => createStdioMcpClient({ command: process.execPath, args: [publishedMcpServer] })],
  [
    "a server on the web",
    async () => {
      const { url, end } = await startWebMcpServer();
      ends.push(end);
      return createHttpMcpClient({ url });
    },
  ],
])("%s may take long as long as it tells of progress, but not for ever", async (_, make) => {
  const client = await make();
  ends.push(() => client.stop());
  await client.start();
  // Faked only after the handshake, which needs real time.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"] });
  /** Each step takes 25 seconds of the client's time. */
  const work = (steps: number) =>
    client.callTool(
      "trigger-long-running-operation",
      { duration: steps / 100, steps },
      { onProgress: () => void vi.advanceTimersByTime(25_000) },
    );
  // Four steps make 100 seconds, more than the default 30, but no single wait exceeds 25. Thirty
  // steps would make 750 and pass the total of 600.
  expect(await work(4)).toHaveProperty("content");
  await expect(work(30)).rejects.toThrow(/timed out after 600000ms|total timeout exceeded/);
});
