import { LoginError } from "./consoleRequests.ts";

/** A shorter one could be any word of an address. */
const shortestCode = 8;

/** The console's page for approving this device must be the console's. */
export function isOnOrigin(url: string, base: string): boolean {
  return URL.canParse(url) && URL.canParse(base) && new URL(url).origin === new URL(base).origin;
}

/**
 * The address without the pairing code: the user compares the code in the program with the page, so whoever only gets
 * hold of the link can't have a device approved.
 */
export function scrubVerificationUri(text: string, userCode: string): string {
  if (!URL.canParse(text)) throw new LoginError("bad_verification_uri", "Verification URL is not a URL.");
  const url = new URL(text);
  url.username = "";
  url.password = "";
  const code = plainCode(userCode);
  if (code.length < shortestCode) return url.href;
  const isCode = (piece: string) => plainCode(decoded(piece)) === code;

  if (url.pathname.split("/").some(isCode)) {
    throw new LoginError("code_in_verification_uri", "Verification URL carries the pairing code.");
  }
  removeCode(url.searchParams, isCode);
  const fragment = url.hash.slice(1);
  if (isCode(fragment)) url.hash = "";
  else {
    const pairs = new URLSearchParams(fragment.replace(/^\?/, ""));
    if (removeCode(pairs, isCode)) url.hash = pairs.toString();
  }
  return url.href;
}

/** Whether there was anything to remove. */
function removeCode(pairs: URLSearchParams, isCode: (piece: string) => boolean): boolean {
  const found = [...pairs].filter((pair) => pair.some(isCode)).map(([key]) => key);
  for (const key of found) pairs.delete(key);
  return found.length > 0;
}

function plainCode(text: string): string {
  return text.toUpperCase().replace(/[^A-Z0-9]/g, "");
}

function decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}
