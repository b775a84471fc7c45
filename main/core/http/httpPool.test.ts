import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { afterEach, expect, it } from "vitest";
import { createPooledFetch } from "./httpPool.ts";

const server = createServer((_, response) => response.end("Here."));

async function listen(): Promise<string> {
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

afterEach(() => {
  server.closeAllConnections();
  server.close();
});

it("keeps its connection between requests, but none from before the computer slept", async () => {
  let connections = 0;
  server.on("connection", () => connections++);
  const url = await listen();
  let time = 1_000_000;
  const fetch = createPooledFetch(() => time);
  const seen: number[] = [];
  // A connection is free again only a moment after its answer, so that the first requests take turns with a few.
  for (const pauseMs of [0, 0, 0, 0, 200_000, 271_000]) {
    time += pauseMs;
    expect(await (await fetch(url)).text()).toBe("Here.");
    seen.push(connections);
  }
  const [warm = 0, short, long] = seen.slice(-3);
  expect([short, long]).toEqual([warm, warm + 1]);
});

it("keeps the connections of the first requests, which begin together", async () => {
  let closed = 0;
  server.on("connection", (socket) => socket.on("close", () => closed++));
  const url = await listen();
  const fetch = createPooledFetch();
  const ask = async () => (await fetch(url)).text();
  await Promise.all([ask(), ask(), ask()]);
  // By the end of these, the server has heard of those that were closed.
  for (let count = 0; count < 5; count++) await ask();
  expect(closed).toBe(0);
});
