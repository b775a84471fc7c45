/*
 * Runs the learned preferences from label cleaning up to sync, with real files in temporary
 * folders and a console that lives in memory. The pure functions are tried first, each on
 * documents built by recording asks with small made-up times. The sync tests then build stores
 * over a fake fetch function, which hands out one fixed state and collects the writes it accepts.
 * What a store learned reaches the next one only through the file at the path they share. The last
 * test does the same for the counts of predicted tools.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../../testing/temporaryFolder.ts";
import { readJsonFile } from "../../core/files/jsonFile.ts";
import {
  cleanPreferenceLabel,
  learnedPreferenceLabels,
  mergeLearnedPreferences,
  normalizeLearnedPreferences,
  recordLearnedPreference,
} from "./learnedPreferences.ts";
import { createPreferenceStore } from "./preferenceStore.ts";
import { createPredictionStore } from "./toolPredictions.ts";

// Closing marks go, and a text of nothing but marks leaves nothing to keep. Paths, drive letters
// and words such as password refuse the whole text. "tokenise" passes because the pattern wants
// "token" as a whole word, and 81 characters are one over the limit.
test.each([
  ["Fix the tests…", "Fix the tests"],
  ["What changed?!", "What changed"],
  ["read ~/notes", null],
  ["open C: now", null],
  ["Reset my password", null],
  ["use mvm_abcd", null],
  ["use sk_live1", null],
  ["tokenise this text", "tokenise this text"],
  ["x".repeat(81), null],
  ["...", null],
])("%s is kept as %s", (text, label) => {
  expect(cleanPreferenceLabel(text)).toBe(label);
});

test("a suggestion counts each time it is taken; the least taken make room", () => {
  // Every plain object inherits a property named constructor, so this label shows that entries are
  // looked up among the document's own keys only.
  let document = recordLearnedPreference(null, "Constructor", 1);
  document = recordLearnedPreference(document, "constructor?", 2);
  // A record lists the key "2" before "constructor", whatever the order of insertion. The labels
  // come out right only because they are sorted again when read.
  expect(learnedPreferenceLabels(recordLearnedPreference(document, "2", 3))).toEqual(["constructor", "2"]);
  expect(document.entries.constructor).toMatchObject({ label: "constructor", count: 2, version: 2, last: 2 });
  // Each ask is taken once, at times 10 to 79, so the later ones rank higher. Next to
  // "constructor" with its two uses there is room for 59: "ask 69" down to "ask 11". "ask 10" is
  // the first one left out.
  for (let n = 0; n < 70; n++) document = recordLearnedPreference(document, `ask ${n}`, 10 + n);
  const keys = Object.keys(document.entries);
  expect([keys.length, keys[0], keys[1], keys.includes("ask 10")]).toEqual([
    60,
    "constructor",
    "ask 69",
    false,
  ]);
});

test("machines agree on what was learned, whoever merges", () => {
  // Here "a" reaches version 2 at time 2, while the other machine has version 1 at time 9. The
  // version decides before the time does, so the merged count is 2: neither the later 1 nor the
  // sum 3.
  const ours = recordLearnedPreference(recordLearnedPreference(null, "a", 1), "a", 2);
  const theirs = recordLearnedPreference(recordLearnedPreference(null, "A", 9), "b", 9);
  const merged = mergeLearnedPreferences(ours, theirs);
  expect(merged).toEqual(mergeLearnedPreferences(theirs, ours));
  expect(merged.entries.a?.count).toBe(2);
  expect(normalizeLearnedPreferences({ ...merged, schemaVersion: 2 }).entries).toEqual({});
});

/** A console that keeps one state, and answers writes as told. */
function fakeConsole({ etag = '"1"', learned = {}, answers = [] as number[] } = {}) {
  const state = {
    settings: { theme: "dark", learnedPreferences: learned },
    tools: {},
    connectors: {},
    triggers: {},
  };
  // Holds only the bodies of accepted writes. The state itself stays as it was, so a second fetch
  // after a conflict finds the same one.
  const written: unknown[] = [];
  const fetchFn = async (_: string, { method, body, headers }: RequestInit = {}) => {
    // A refused token makes the fetch come back without a state, which the sync reports as
    // unavailable; that is what sets off the renewal.
    if (new Headers(headers).get("authorization") !== "Bearer good")
      return new Response(null, { status: 401 });
    if (method !== "PUT") return Response.json({ state }, { headers: { etag } });
    // Only writes use up an answer, so [409] means one conflict and then success.
    const status = answers.shift() ?? 200;
    if (status === 200) written.push(JSON.parse(String(body)));
    return new Response(null, { status });
  };
  return { fetchFn, written };
}

function newStore(service: ReturnType<typeof fakeConsole>, { token = "good" } = {}) {
  const path = join(temporaryFolder(), "learned-preferences.json");
  const store = createPreferenceStore({
    path,
    now: () => 5,
    consoleUrl: () => "https://console.example/",
    managementToken: () => token,
    renewToken: async () => "good",
    fetchFn: service.fetchFn,
  });
  return { store, path };
}

/**
 * Taken at time 1, so at equal counts it ranks behind what the stores here learn at time 5.
 */
const remote = recordLearnedPreference(null, "from afar", 1);

// The sync makes two attempts in all: one conflict still ends in a write, two use them up. A weak
// tag is turned down at the fetch, before anything is sent.
test.each([
  ["both sides know something", {}, "synced", 1],
  ["another machine was faster once", { answers: [409] }, "synced", 1],
  ["another machine was faster twice", { answers: [409, 409] }, "unavailable", 0],
  ["the state's version isn't certain", { etag: 'W/"1"' }, "unavailable", 0],
])("sync when %s", async (_, how, status, writes) => {
  const service = fakeConsole({ learned: remote, ...how });
  // With no token, learning writes the file but starts no sync in the background, which would
  // otherwise use up the answers meant for the sync below.
  const { store, path } = newStore(service, { token: "" });
  store.learnPreference("from here");
  // Reads the same file afresh, and has no way to renew its token, so an unavailable result is
  // final.
  const signedIn = createPreferenceStore({
    path,
    consoleUrl: () => "https://console.example/",
    managementToken: () => "good",
    fetchFn: service.fetchFn,
  });
  expect((await signedIn.syncPreferencesWithConsole()).status).toBe(status);
  expect(service.written).toHaveLength(writes);
  if (writes === 0) return;
  expect(signedIn.labels()).toEqual(["from here", "from afar"]);
  // The whole state is replaced by a write, so settings that the sync doesn't know must be sent
  // back with it.
  expect(service.written[0]).toMatchObject({ state: { settings: { theme: "dark" }, tools: {} } });
  expect(readJsonFile(path)).toMatchObject({ entries: { "from afar": { count: 1 } } });
});

test("an expired token is renewed once; a console that knows more leaves nothing to send", async () => {
  // The first try gets 401, the second uses the renewed token. Nothing was learned here, so the
  // merge equals what the console has and no write follows.
  const service = fakeConsole({ learned: remote });
  const { store } = newStore(service, { token: "expired" });
  expect((await store.syncPreferencesWithConsole()).status).toBe("unchanged");
  expect([store.labels(), service.written]).toEqual([["from afar"], []]);
});

test("a tool counts once for each suggestion that names it, also after a restart", () => {
  const path = join(temporaryFolder(), "predictions.json");
  writeFileSync(path, '{"grep":2.5,"bad":"x","none":0}');
  // The repeated name within one suggestion is expected to count once despite its blank. The
  // second store, opened on the same path, stands for the restart.
  createPredictionStore(path).mergePredictions([
    { tools: ["read_file", " read_file", ""] },
    { tools: ["grep"] },
    {},
  ]);
  expect(createPredictionStore(path).counts()).toEqual({ grep: 3, read_file: 1 });
});
