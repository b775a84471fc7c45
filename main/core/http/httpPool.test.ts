import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { afterEach, expect, it } from "vitest";
import { createPooledFetch } from "./httpPool.ts";

const server = createServer((_, response) => response.end("Here."));
afterEach(() => {
  server.closeAllConnections();
  server.close();
});

it("keeps its connection between requests, but none from before the computer slept", async () => {
  let connections = 0;
  server.on("connection", () => connections++);
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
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
