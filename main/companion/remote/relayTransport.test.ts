/*
 * Drives the transport against a relay service that is started anew for each test, and looks from
 * both ends: `relay.frames` and `relay.tokens` show what arrived there, `heard` what came back.
 * Each test calls `connect`, which sets the shared `transport` that `afterEach` closes. Pauses are
 * noted in `slept` instead of waited for, so the backoff can be checked as numbers. Tests that
 * need a faulty network wrap `fetch` and let the other requests through.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type RelayService, startRelayService } from "../../../testing/services/relayService.ts";
import { makeFrame, type RelayFrame } from "./protocol/frames.ts";
import { createRelayTransport, type RelayTransport, type RelayTransportOptions } from "./relayTransport.ts";

let relay: RelayService;
let transport: RelayTransport;
let heard: RelayFrame[];
let slept: number[];

beforeEach(async () => {
  relay = await startRelayService();
  heard = [];
  slept = [];
});
afterEach(async () => {
  vi.useRealTimers();
  // The transport goes first: its pauses end at once here, so it would ask a closed relay again
  // and again without rest.
  transport.close();
  await relay.close();
});

function connect(options: Partial<RelayTransportOptions> = {}): void {
  transport = createRelayTransport({
    url: `${relay.url}/`,
    token: "mvm_1",
    hello: () => makeFrame("hello"),
    onFrame: (frame) => heard.push(frame),
    onSendError: () => {},
    sleep: async (ms) => void slept.push(ms),
    ...options,
  });
}

const sent = () => relay.frames.map(({ t }) => t);
const isConnected = () => vi.waitFor(() => expect(transport.connectionState().status).toBe("connected"));

test("frames wait for the greeting, in their order, and long ones come whole", async () => {
  connect();
  // Sent before the stream is open, so both frames wait in the queue. 5000 times ü is 10,000 bytes
  // in UTF-8, far over the 512 from which a body is compressed.
  transport.send(makeFrame("brief.update", { brief: "ü".repeat(5000) }));
  transport.send(makeFrame("ping"));
  await vi.waitFor(() => expect(sent()).toEqual(["hello", "brief.update", "ping"]));
  expect(relay.frames[1]?.brief).toBe("ü".repeat(5000));
});

test("a lost stream comes back, and a bad frame harms no other", async () => {
  connect();
  await isConnected();
  relay.send({ t: "unknown" });
  relay.send({ t: "pong", text: "é" });
  await vi.waitFor(() => expect(heard).toMatchObject([{ t: "pong", text: "é" }]));
  relay.drop();
  await vi.waitFor(() => expect(sent()).toEqual(["hello", "hello"]));
  await isConnected();
  // An accepted connection sets the count of failures back to 0, so the pause is 1000 * 2 ** 0 =
  // 1000 ms.
  expect(slept).toEqual([1000]);
});

test("a refused token is told, and another one connects", async () => {
  relay.isOpen = (token) => token === "mvm_2";
  const onAuthenticationFailed = vi.fn(() => transport.updateToken("mvm_2"));
  connect({ onAuthenticationFailed });
  await isConnected();
  expect(relay.tokens).toEqual(["mvm_1", "mvm_2"]);
  expect(() => transport.updateToken("secret")).toThrow("invalid management token");
});

test("what can't be delivered is given up after its retries and holds nothing back", async () => {
  const onSendError = vi.fn();
  connect({
    onSendError,
    // String() of a Uint8Array lists its bytes as decimals with commas between them. A ping is
    // under 512 bytes and goes uncompressed, without which the match would fail.
    fetch: async (url, init) =>
      String(init?.body ?? "").includes("112,105,110,103")
        ? new Response(null, { status: 500 })
        : fetch(url, init),
  });
  await isConnected();
  transport.send(makeFrame("ping"));
  transport.send(makeFrame("jobs.update"));
  await vi.waitFor(() => expect(sent()).toEqual(["hello", "jobs.update"]));
  // Attempts 0, 1 and 2 are each followed by a pause of 300 * 2 ** attempt ms; the fourth failure
  // ends it without one.
  expect(slept).toEqual([300, 600, 1200]);
  expect(onSendError).toHaveBeenCalledWith({
    code: "send_failed",
    status: 500,
    frame: expect.objectContaining({ t: "ping" }),
  });
});

test("a relay that doesn't answer, and one that falls silent, are asked anew", async () => {
  // What isn't named here, such as setImmediate, stays real, so that requests to the relay can
  // still go on.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "setInterval", "clearInterval", "Date"] });
  let asked = 0;
  connect({
    fetch: (url, init) =>
      url.endsWith("/stream") && ++asked === 1
        ? new Promise((_, reject) => init?.signal?.addEventListener("abort", reject))
        : fetch(url, init),
  });
  await vi.advanceTimersByTimeAsync(15_000);
  await isConnected();
  expect(asked).toBe(2);
  await vi.advanceTimersByTimeAsync(60_000);
  await vi.waitFor(() => expect(sent()).toEqual(["hello", "ping"]));
  // Silence is looked at once a minute. While nothing comes, 60 s and 120 s each bring a ping, and
  // at 180 s the limit of 150 s is passed and the stream given up.
  await vi.advanceTimersByTimeAsync(120_000);
  await vi.waitFor(() => expect(asked).toBe(3));
});

test("a frame that comes with a token that ran out waits for the new one", async () => {
  let isOut = false;
  const onAuthenticationFailed = vi.fn(async () => transport.updateToken("mvm_2"));
  connect({
    onAuthenticationFailed,
    fetch: async (url, init) =>
      isOut && new Headers(init?.headers).get("Authorization") === "Bearer mvm_1"
        ? new Response(null, { status: 401 })
        : fetch(url, init),
  });
  await isConnected();
  isOut = true;
  transport.send(makeFrame("brief.update"));
  // The delivery ends as disconnected, which leaves the frame at the head of the queue. It goes
  // out after the second hello, with the new token.
  await vi.waitFor(() => expect(sent()).toEqual(["hello", "hello", "brief.update"]));
  expect(onAuthenticationFailed).toHaveBeenCalledTimes(1);
});

test("a frame beyond all measure is passed over, and holds nothing up", async () => {
  connect();
  await isConnected();
  // The limit for a line is 16 * 1024 * 1024 = 16,777,216 characters, so this one is passed over
  // and the next, with 8,000,000, fits.
  relay.send({ t: "pong", text: "a".repeat(20_000_000) });
  relay.send({ t: "pong", text: "b".repeat(8_000_000) });
  await vi.waitFor(() => expect(heard).toHaveLength(1));
  expect(heard[0]?.text).toMatch(/^b/);
});
