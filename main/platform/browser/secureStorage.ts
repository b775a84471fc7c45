/** Seals secrets with a random key that the system's keychain keeps for the user. */
import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { createRequire } from "node:module";
import type { ShellSecureStorage } from "../desktopShell.ts";

/** Where the one key is kept; throws when the store can't be reached. */
export interface KeyEntry {
  getPassword(): string | null;
  setPassword(password: string): void;
}

export interface SecureStorageOptions {
  /** The name under which the key stands in the keychain. */
  serviceName: string;
  openEntry?: () => KeyEntry;
}

const cipherName = "aes-256-gcm";
const keyBytes = 32;
const nonceBytes = 12;
const tagBytes = 16;

/** `available()` is false for the whole run when the keychain didn't answer the first time. */
export function createSecureStorage({
  serviceName,
  openEntry = () => systemEntry(serviceName),
}: SecureStorageOptions): ShellSecureStorage {
  let key: Buffer | null | undefined;

  function loadKey(): Buffer | null {
    if (key === undefined) key = readOrMakeKey(openEntry);
    return key;
  }

  function requireKey(): Buffer {
    const found = loadKey();
    if (!found) throw new Error("The system's keychain is not available.");
    return found;
  }

  return {
    available: () => loadKey() !== null,
    seal(text) {
      const nonce = randomBytes(nonceBytes);
      const cipher = createCipheriv(cipherName, requireKey(), nonce);
      const body = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
      return Buffer.concat([nonce, cipher.getAuthTag(), body]);
    },
    open(sealed) {
      const decipher = createDecipheriv(cipherName, requireKey(), sealed.subarray(0, nonceBytes), {
        authTagLength: tagBytes,
      });
      decipher.setAuthTag(sealed.subarray(nonceBytes, nonceBytes + tagBytes));
      const body = sealed.subarray(nonceBytes + tagBytes);
      return Buffer.concat([decipher.update(body), decipher.final()]).toString("utf8");
    },
  };
}

function readOrMakeKey(openEntry: () => KeyEntry): Buffer | null {
  try {
    const entry = openEntry();
    const stored = entry.getPassword();
    if (stored !== null) {
      const key = Buffer.from(stored, "base64");
      return key.length === keyBytes ? key : null;
    }
    const key = randomBytes(keyBytes);
    entry.setPassword(key.toString("base64"));
    // A store that takes a key and forgets it would lose every secret sealed with it.
    return entry.getPassword() === key.toString("base64") ? key : null;
  } catch {
    return null;
  }
}

/** On Linux only the secret service: the kernel's key ring forgets at every restart. */
function systemEntry(serviceName: string): KeyEntry {
  // Native, so that loading it would hold up each start.
  const { Entry } = createRequire(import.meta.url)("@napi-rs/keyring") as typeof import("@napi-rs/keyring");
  return new Entry(serviceName, "secret-storage-key", { linux: { store: "secret-service" } });
}
