/*
 * Checks sealing and opening against a keychain held in memory, which openEntry puts in place of
 * the system's. Each storage has to be asked before it can seal or open, since asking fetches or
 * makes the key. The cases cover a key that outlives one storage, a keychain that answers late or
 * never, and one that gives no usable key.
 */
import { expect, test } from "vitest";
import { createSecureStorage, type KeyEntry } from "./secureStorage.ts";

function keychain(stored: string | null = null, keeps = true): () => KeyEntry {
  // Entries from one opener share the stored password, so a second storage finds the first one's
  // key. Without keeps, a write succeeds but leaves nothing behind.
  return () => ({
    getPassword: async () => stored,
    async setPassword(password) {
      if (keeps) stored = password;
    },
  });
}

test("a sealed text opens again in a later run, and not when changed", async () => {
  const openEntry = keychain();
  const first = createSecureStorage({ serviceName: "t", openEntry });
  expect(first.available).toBeNull();
  expect(await first.ask()).toBe(true);
  const sealed = first.seal("pässword");
  expect(Buffer.from(sealed).includes("ssword")).toBe(false);

  const later = createSecureStorage({ serviceName: "t", openEntry });
  await later.ask();
  expect(later.open(sealed)).toBe("pässword");
  // One flipped bit in the encrypted text no longer fits the authentication tag, so opening
  // throws.
  sealed[sealed.length - 1]! ^= 1;
  expect(() => later.open(sealed)).toThrow();
});

test("the keychain is opened only once it can answer, and not at all where there is none", async () => {
  const opened: string[] = [];
  const storageOf = (name: string, keychainReady: () => Promise<void>) =>
    createSecureStorage({
      serviceName: "t",
      keychainReady,
      openEntry() {
        opened.push(name);
        return keychain()();
      },
    });
  let answer = () => {};
  const slow = storageOf("slow", () => new Promise((resolve) => (answer = resolve)));
  const asked = slow.ask();
  const missing = storageOf("missing", () => Promise.reject(new Error("No such service")));
  expect(await missing.ask()).toBe(false);
  // The slow keychain hasn't answered yet, so its availability is still null rather than false.
  expect([opened, slow.available]).toEqual([[], null]);
  answer();
  expect([await asked, opened]).toEqual([true, ["slow"]]);
});

test.each([
  [
    "can't be reached",
    () => {
      throw new Error("locked");
    },
  ],
  ["forgets the key", keychain(null, false)],
  ["holds something else", keychain("c2hvcnQ=")],
])("storage is unavailable when the keychain %s", async (_, openEntry) => {
  const storage = createSecureStorage({ serviceName: "t", openEntry });
  expect([await storage.ask(), storage.available]).toEqual([false, false]);
  expect(() => storage.seal("x")).toThrow("keychain");
});
