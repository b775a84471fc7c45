/** What macOS asks the user to allow before a capture; elsewhere all is allowed. A refusal opens its settings. */

export interface ScreenPermissionOptions {
  platform: NodeJS.Platform;
  getStatus?: () => string;
  openSettings(): Promise<unknown>;
}

export async function ensureScreenPermission({ platform, getStatus, openSettings }: ScreenPermissionOptions) {
  const status = platform === "darwin" && getStatus ? getStatus() : "granted";
  const ok = status !== "denied" && status !== "restricted";
  if (!ok) await attempt(openSettings);
  return { ok, status };
}

export interface AccessibilityOptions {
  platform: NodeJS.Platform;
  isTrusted?: () => boolean;
  openSettings(): Promise<unknown>;
}

export async function ensureAccessibility({ platform, isTrusted, openSettings }: AccessibilityOptions) {
  const trusted = platform === "darwin" && isTrusted ? isTrusted() : true;
  if (!trusted) await attempt(openSettings);
  return { ok: trusted, trusted };
}

async function attempt(open: () => Promise<unknown>): Promise<void> {
  try {
    await open();
  } catch {
    // The caller explains the way there in its own words.
  }
}
