/** Seals secrets with a random key that the system's keychain keeps for the user. */
import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { createRequire } from "node:module";
import type { ShellSecureStorage } from "../desktopShell.ts";

/** Where the one key is kept. An answer may wait for the user, and fails when the store can't be reached. */
export interface KeyEntry {
  getPassword(): Promise<string | null>;
  setPassword(password: string): Promise<void>;
}

export interface SecureStorageOptions {
  /** The name under which the key stands in the keychain. */
  serviceName: string;
  /** Waited for before the entry is opened, which would stop the whole program until the keychain answers. */
  keychainReady?: () => Promise<void>;
  openEntry?: () => KeyEntry;
}

const cipherName = "aes-256-gcm";
const keyBytes = 32;
const nonceBytes = 12;
const tagBytes = 16;

/** What the keychain answers the first time holds for the whole run. */
export function createSecureStorage({
  serviceName,
  keychainReady = async () => {},
  openEntry = () => systemEntry(serviceName),
}: SecureStorageOptions): ShellSecureStorage {
  let key: Buffer | null = null;
  let available: boolean | null = null;
  let asked: Promise<boolean> | null = null;

  async function ask(): Promise<boolean> {
    key = await keychainReady().then(
      () => readOrMakeKey(openEntry),
      () => null,
    );
    available = key !== null;
    return available;
  }

  function requireKey(): Buffer {
    if (!key) throw new Error("The system's keychain is not available.");
    return key;
  }

  return {
    get available() {
      return available;
    },
    ask() {
      asked ??= ask();
      return asked;
    },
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

async function readOrMakeKey(openEntry: () => KeyEntry): Promise<Buffer | null> {
  try {
    const entry = openEntry();
    const stored = await entry.getPassword();
    if (stored !== null) {
      const key = Buffer.from(stored, "base64");
      return key.length === keyBytes ? key : null;
    }
    const key = randomBytes(keyBytes);
    await entry.setPassword(key.toString("base64"));
    // A store that takes a key and forgets it would lose every secret sealed with it.
    return (await entry.getPassword()) === key.toString("base64") ? key : null;
  } catch {
    return null;
  }
}

/** On Linux only the secret service: the kernel's key ring forgets at every restart. */
function systemEntry(serviceName: string): KeyEntry {
  // Native, so that loading it would hold up each start.
  const { AsyncEntry } = createRequire(import.meta.url)(
    "@napi-rs/keyring",
  ) as typeof import("@napi-rs/keyring");
  const entry = new AsyncEntry(serviceName, "secret-storage-key", { linux: { store: "secret-service" } });
  return {
    getPassword: () => endingWithProcess(entry.getPassword()),
    setPassword: (password) => endingWithProcess(entry.setPassword(password)),
  };
}

/** At its end, a process waits for its threads: one that waits for the user would keep it alive. */
async function endingWithProcess<Answer>(answer: Promise<Answer>): Promise<Answer> {
  const end = () => void process.kill(process.pid, "SIGKILL");
  process.once("exit", end);
  try {
    return await answer;
  } finally {
    process.off("exit", end);
  }
}
