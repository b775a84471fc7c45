import type { SecretBox } from "../../core/settings/settingsStore.ts";
import type { ShellSecureStorage } from "../../platform/desktopShell.ts";

export interface KeychainSecretBox extends SecretBox {
  /** It was asked and hasn't answered yet. */
  readonly isLocked: boolean;
}

/** A keyring that is open answers sooner. */
export const lockedAfterMs = 500;

/** The system's secure storage for texts; null in tests. `onLock` runs when it seems to be locked, and after the answer. */
export function keychainSecretBox(
  storage: ShellSecureStorage,
  env: NodeJS.ProcessEnv,
  onLock: () => void = () => {},
): KeychainSecretBox | null {
  if (env.MORVANE_MIVO_TEST_NO_KEYCHAIN === "1") return null;
  let isLocked = false;
  let asked: Promise<boolean> | null = null;

  async function ask(): Promise<boolean> {
    isLocked = true;
    const timer = setTimeout(onLock, lockedAfterMs);
    const isAvailable = await storage.ask();
    clearTimeout(timer);
    isLocked = false;
    onLock();
    return isAvailable;
  }

  return {
    get available() {
      return storage.available;
    },
    get isLocked() {
      return isLocked;
    },
    ask() {
      asked ??= ask();
      return asked;
    },
    encrypt: (text) => Buffer.from(storage.seal(text)).toString("base64"),
    decrypt: (sealed) => storage.open(Buffer.from(sealed, "base64")),
  };
}
