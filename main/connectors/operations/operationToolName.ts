import { createHash } from "node:crypto";

const maxCharacters = 64;

/**
 * The name of a connector's operation as a tool. Model services refuse a whole request over one name that they don't
 * like, so such a name is changed, in the same way at each start.
 */
export function operationToolName(prefix: string, operation: string): string {
  const name = `${prefix}_${operation}`;
  if (/^[A-Za-z0-9_-]{1,64}$/.test(name)) return name;
  const hash = createHash("sha256").update(name).digest("hex").slice(0, 8);
  const readable = name.replace(/[^A-Za-z0-9_-]+/g, "_").slice(0, maxCharacters - hash.length - 1);
  return `${readable}_${hash}`;
}
