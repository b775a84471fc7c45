/** Which addresses are safe to take data from: encrypted ones, and those on this machine. */

export function isLoopbackHost(host: string): boolean {
  return ["localhost", "127.0.0.1", "::1"].includes(host.replace(/^\[|\]$/g, ""));
}

/** The address, or null when it is none or goes unencrypted to another machine. */
export function secureUrl(text: string): URL | null {
  if (!URL.canParse(text)) return null;
  const url = new URL(text);
  const isSecure = url.protocol === "https:" || (url.protocol === "http:" && isLoopbackHost(url.hostname));
  return isSecure ? url : null;
}

/** The same, and without a user name or password in it. */
export function secureUrlWithoutUser(text: string): URL | null {
  const url = secureUrl(text);
  return url && !url.username && !url.password ? url : null;
}
