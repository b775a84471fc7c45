/** The secrets that connectors need: found when a tool runs, given to it alone, and taken out of all that it says. */
import { isRecord, textOf, trimmed, type UnknownRecord } from "../../../common/records.ts";

export interface ConnectorSecret {
  key: string;
  description: string;
  required: boolean;
  /** The variable in which a command finds it. */
  env?: string;
}

export type SecretLookup = (key: string) => unknown;

export function parseConnectorSecrets(declared: unknown): ConnectorSecret[] {
  const secrets = new Map<string, ConnectorSecret>();
  for (const item of Array.isArray(declared) ? declared : [declared]) {
    const fields: UnknownRecord = isRecord(item) ? item : { key: item };
    const key = trimmed(fields.key) || trimmed(fields.name);
    if (!key || secrets.has(key)) continue;
    const env = trimmed(fields.env);
    secrets.set(key, {
      key,
      description: textOf(fields.description),
      required: fields.required !== false,
      ...(env && { env }),
    });
  }
  return [...secrets.values()];
}

export interface ResolvedSecrets {
  values: Record<string, string>;
  /** Required ones that nobody has set. */
  missing: string[];
}

export function resolveConnectorSecrets(
  secrets: readonly ConnectorSecret[],
  lookup: SecretLookup,
): ResolvedSecrets {
  const found = secrets.map(({ key, required }) => ({ key, required, value: secretValue(lookup, key) }));
  return {
    values: Object.fromEntries(found.filter(({ value }) => value).map(({ key, value }) => [key, value])),
    missing: found.filter(({ value, required }) => required && !value).map(({ key }) => key),
  };
}

function secretValue(lookup: SecretLookup, key: string): string {
  try {
    return textOf(lookup(key));
  } catch {
    return "";
  }
}

export function envSecretLookup(secrets: readonly ConnectorSecret[], env = process.env): SecretLookup {
  return (key) => {
    const variable = secrets.find((secret) => secret.key === key)?.env;
    return (variable && env[variable]) || env[key];
  };
}

const minSecretCharacters = 4;
const redacted = "«redacted»";

/** The values that are worth taking out, the longest first, so that no rest is left of one that begins with another. */
function secretsIn(values: Iterable<string>): string[] {
  return [...new Set(values)]
    .filter((value) => value.length >= minSecretCharacters)
    .sort((one, other) => other.length - one.length);
}

export function redactSecretValues(text: string, values: Iterable<string>): string {
  return secretsIn(values).reduce((clean, value) => clean.replaceAll(value, redacted), text);
}

/** The same for a text that comes in pieces: its end is held back as long as a secret may have begun there. */
export function createSecretFilter(values: Iterable<string>, pass: (text: string) => void) {
  const secrets = secretsIn(values);
  const heldBack = (secrets[0]?.length ?? 1) - 1;
  let held = "";

  /** Passes on what begins before `ready`. */
  function release(ready: number): void {
    let clean = "";
    let at = 0;
    while (at < ready) {
      const places = secrets.map((secret) => ({ secret, place: held.indexOf(secret, at) }));
      const found = places
        .filter(({ place }) => place >= 0 && place < ready)
        .reduce<(typeof places)[number] | null>(
          (first, next) => (first && first.place <= next.place ? first : next),
          null,
        );
      clean += held.slice(at, found?.place ?? ready) + (found ? redacted : "");
      at = found ? found.place + found.secret.length : ready;
    }
    held = held.slice(at);
    if (clean) pass(clean);
  }

  return {
    write(chunk: string): void {
      held += chunk;
      release(held.length - heldBack);
    },
    end: () => release(held.length),
  };
}
