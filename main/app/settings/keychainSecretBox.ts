import type { SecretBox } from "../../core/settings/settingsStore.ts";
import type { ShellSecureStorage } from "../../platform/desktopShell.ts";

/** The system's secure storage for texts; null where there is none, or in tests. */
export function keychainSecretBox(storage: ShellSecureStorage, env: NodeJS.ProcessEnv): SecretBox | null {
  if (env.MORVANE_MIVO_TEST_NO_KEYCHAIN === "1" || !isAvailable(storage)) return null;
  return {
    available: true,
    encrypt: (text) => Buffer.from(storage.seal(text)).toString("base64"),
    decrypt: (sealed) => storage.open(Buffer.from(sealed, "base64")),
  };
}

function isAvailable(storage: ShellSecureStorage): boolean {
  try {
    return storage.available();
  } catch {
    return false;
  }
}
