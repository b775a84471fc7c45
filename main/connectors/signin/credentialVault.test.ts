import fs, { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createCredentialVault } from "./credentialVault.ts";

/** Seals for one user only. */
const boxOf = (user: string) => ({
  available: true,
  ask: async () => true,
  encrypt: (text: string) => Buffer.from(`${user}:${text}`).toString("base64"),
  decrypt(sealed: string) {
    const text = Buffer.from(sealed, "base64").toString();
    // Must throw, as the vault turns a failed decryption into null; a wrong text returned here
    // would be parsed as a record.
    if (!text.startsWith(`${user}:`)) throw new Error("sealed by somebody else");
    return text.slice(user.length + 1);
  },
});

let folder = "";
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "mivo-vault-"));
});
afterEach(() => rmSync(folder, { recursive: true }));

test("credentials are kept sealed in a private file", () => {
  const file = join(folder, "new", "credentials.json");
  const vault = createCredentialVault({ file, secretBox: boxOf("me") });
  // The folder "new" doesn't exist yet: a missing file counts as an empty one, and only a write
  // creates the folder.
  expect([vault.read("a"), vault.delete("a")]).toEqual([null, false]);
  vault.write("a", { tokens: { access_token: "top-secret" } });
  vault.write("b", { redirectUri: "b" });
  expect(readFileSync(file, "utf8")).not.toContain("top-secret");
  // The mask drops the file type bits and leaves the permissions. Windows doesn't keep such
  // permissions, so they aren't checked there.
  if (process.platform !== "win32") expect(statSync(file).mode & 0o777).toBe(0o600);
  expect(createCredentialVault({ file, secretBox: boxOf("me") }).read("a")).toEqual({
    tokens: { access_token: "top-secret" },
  });
  expect([vault.delete("a"), vault.read("a"), vault.read("b")]).toEqual([true, null, { redirectUri: "b" }]);
  // Sealed elsewhere, an entry is as good as none, and a new sign-in replaces it.
  const other = createCredentialVault({ file, secretBox: boxOf("you") });
  expect(other.read("b")).toBeNull();
  other.write("b", { redirectUri: "c" });
  expect(other.read("b")).toEqual({ redirectUri: "c" });
});

// The first text fails as JSON; the second parses, but its version is 2 where the vault takes only
// 1.
test.each(["not JSON", '{"version":2,"records":{"a":"sealed"}}'])(
  "a file with %s is set aside, not lost",
  (text) => {
    const file = join(folder, "credentials.json");
    writeFileSync(file, text);
    const vault = createCredentialVault({ file, secretBox: boxOf("me") });
    expect(vault.read("a")).toBeNull();
    vault.write("a", {});
    expect(vault.read("a")).toEqual({});
    const aside = readdirSync(folder).find((name) => name.includes("unreadable"));
    expect(readFileSync(join(folder, aside ?? ""), "utf8")).toBe(text);
  },
);

test("what a full disk doesn't take is known all the same, and saved with the next change", () => {
  const options = { file: join(folder, "credentials.json"), secretBox: boxOf("me") };
  const vault = createCredentialVault(options);
  vault.write("a", { redirectUri: "old" });
  vault.write("b", { redirectUri: "b" });
  // Every save fails from here on, until the spy is removed.
  const full = vi.spyOn(fs, "fsyncSync").mockImplementation(() => {
    throw new Error("no space left on device");
  });
  try {
    expect(() => vault.write("a", { redirectUri: "new" })).toThrow("no space");
    // The entry "b" is still in the file, so the delete gets as far as saving; it notes the
    // removal first and then throws.
    expect(() => vault.delete("b")).toThrow("no space");
  } finally {
    full.mockRestore();
  }
  expect([vault.read("a"), vault.read("b")]).toEqual([{ redirectUri: "new" }, null]);
  // A failed save leaves no half-written file beside the real one.
  expect(readdirSync(folder)).toEqual(["credentials.json"]);
  // This write concerns only "c", yet it carries the new "a" and the removal of "b" to the disk
  // with it.
  vault.write("c", {});
  const restarted = createCredentialVault(options);
  expect([restarted.read("a"), restarted.read("b")]).toEqual([{ redirectUri: "new" }, null]);
});

test("credentials that wait for the user's keyring are there once it is unlocked", async () => {
  const file = join(folder, "credentials.json");
  createCredentialVault({ file, secretBox: boxOf("me") }).write("a", { redirectUri: "a" });
  const secretBox = { ...boxOf("me"), available: null as boolean | null, ask: vi.fn() };
  const opened = new Promise<void>((onOpened) => {
    secretBox.ask.mockImplementation(async () => {
      // Puts the answer off until the synchronous checks below are through. Without it the storage
      // would be available as soon as it is asked, and the write of "a" would succeed instead of
      // throwing.
      await null;
      secretBox.available = true;
      return true;
    });
    const vault = createCredentialVault({ file, secretBox, onOpened });
    // Nothing is stored for "b", so there is no reason to bother the user; only the read of "a"
    // below asks.
    expect([vault.read("b"), vault.available()]).toEqual([null, true]);
    expect(secretBox.ask).not.toHaveBeenCalled();
    expect(vault.read("a")).toBeNull();
    expect(() => vault.write("a", {})).toThrow("unavailable");
  });
  // A failed check inside the promise's function rejects the promise, so it surfaces here.
  await opened;
  expect(createCredentialVault({ file, secretBox }).read("a")).toEqual({ redirectUri: "a" });
});

test("without secure storage nothing is read or written", () => {
  const vault = createCredentialVault({ file: join(folder, "credentials.json") });
  expect(vault.available()).toBe(false);
  for (const use of [() => vault.read("a"), () => vault.write("a", {}), () => vault.delete("a")]) {
    expect(use).toThrow("Secure credential storage is unavailable on this device.");
  }
  expect(readdirSync(folder)).toEqual([]);
});
