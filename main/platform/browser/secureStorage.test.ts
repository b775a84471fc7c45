/*
 * Exercises sealing and opening against an in-memory keychain: a key reused by a second storage,
 * and keychains that fail.
 */
import { expect, test } from "vitest";
import { createSecureStorage, type KeyEntry } from "./secureStorage.ts";

/**
 * Entries from one returned function share `stored`, so a later storage finds the key an earlier
 * one saved.
 */
function keychain(stored: string | null = null, keeps = true): () => KeyEntry {
  return () => ({
    getPassword: () => stored,
    setPassword(password) {
      if (keeps) stored = password;
    },
  });
}

test("a sealed text opens again in a later run, and not when changed", () => {
  const openEntry = keychain();
  const sealed = createSecureStorage({ serviceName: "t", openEntry }).seal("pässword");
  expect(Buffer.from(sealed).includes("ssword")).toBe(false);

  const later = createSecureStorage({ serviceName: "t", openEntry });
  expect(later.open(sealed)).toBe("pässword");
  // The last byte is ciphertext, behind nonce and tag, so the tag check in `final()` throws.
  sealed[sealed.length - 1]! ^= 1;
  expect(() => later.open(sealed)).toThrow();
});

// The stored eight base64 characters give at most 6 bytes, not 32, so that key is refused, not
// replaced.
test.each([
  [
    "can't be reached",
    () => {
      throw new Error("locked");
    },
  ],
  ["forgets the key", keychain(null, false)],
  ["holds something else", keychain("c2hvcnQ=")],
])("storage is unavailable when the keychain %s", (_, openEntry) => {
  const storage = createSecureStorage({ serviceName: "t", openEntry });
  expect(storage.available()).toBe(false);
  expect(() => storage.seal("x")).toThrow("keychain");
});
