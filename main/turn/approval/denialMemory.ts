/** Remembers which calls the user refused in a session, so that they aren't asked about again. */
import { elideShort } from "../../../common/text/text.ts";

export interface DeniedCall {
  tool?: string | null;
  command?: string | null;
  cwd?: string | null;
}

const oneLine = (value: unknown) => (typeof value === "string" ? value.replace(/\s+/g, " ").trim() : "");

export function approvalKey({ tool, command, cwd }: DeniedCall): string {
  return JSON.stringify([tool, command, cwd].map(oneLine));
}

const emptyKey = approvalKey({});

export class DenialMemory {
  readonly #sessions = new Map<string, Set<string>>();

  seeded(sessionId: string): boolean {
    return this.#sessions.has(sessionId);
  }

  /** Also knows each call by its shortened command, as it may be shown again. */
  seed(sessionId: string, keys: readonly string[]): void {
    const known = this.#sessions.get(sessionId) ?? new Set();
    for (const key of keys) {
      known.add(key);
      const short = shortenedKey(key);
      if (short) known.add(short);
    }
    this.#sessions.set(sessionId, known);
  }

  /** The key to store, or empty. */
  remember(sessionId: string, call: DeniedCall): string {
    const key = approvalKey(call);
    if (!sessionId || key === emptyKey) return "";
    this.seed(sessionId, [key]);
    return key;
  }

  has(sessionId: string, call: DeniedCall): boolean {
    const key = approvalKey(call);
    return key !== emptyKey && this.#sessions.get(sessionId)?.has(key) === true;
  }

  forget(sessionId: string): void {
    this.#sessions.delete(sessionId);
  }
}

function shortenedKey(key: string): string {
  try {
    const [tool, command, cwd] = JSON.parse(key) as string[];
    return approvalKey({ tool, command: elideShort(command), cwd });
  } catch {
    return "";
  }
}
