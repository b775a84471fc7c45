/** Recognises the same missing capability however it is written. */
import { createHash } from "node:crypto";
import { isRecord, textOf } from "../../../common/records.ts";
import { normalizeText } from "../../../common/text/text.ts";

/** A value that JSON can hold, with tidy texts and with its keys in order. */
export function canonicalSignature(
  value: unknown,
  { lowerStrings = false }: { lowerStrings?: boolean } = {},
): unknown {
  if (value === null || typeof value === "boolean" || typeof value === "number") return value;
  const canonical = (inner: unknown) => canonicalSignature(inner, { lowerStrings });
  if (Array.isArray(value)) return value.map((entry) => canonical(entry ?? null));
  if (isRecord(value)) {
    const keys = Object.keys(value).sort();
    return Object.fromEntries(
      keys.flatMap((key) => (value[key] === undefined ? [] : [[key, canonical(value[key])]])),
    );
  }
  return lowerStrings ? normalizeText(value) : textOf(value).trim().replace(/\s+/g, " ");
}

export function normalizedSignature(value: unknown): unknown {
  return canonicalSignature(value ?? "", { lowerStrings: true });
}

export function isEmptySignature(signature: unknown): boolean {
  return signature === "" || (typeof signature === "object" && Object.keys(signature ?? {}).length === 0);
}

/** In an order of their own, each once. */
export function normalizedResources(value: unknown): unknown[] {
  const given = Array.isArray(value) ? value : [value];
  const resources = given.map((entry) => canonicalSignature(entry ?? "")).filter((entry) => entry !== "");
  const texts = new Set(resources.map((entry) => JSON.stringify(entry)));
  return [...texts].sort().map((text) => JSON.parse(text));
}

/** Of a normalised signature and normalised resources. */
export function gapHash(signature: unknown, resources: readonly unknown[]): string {
  const gap = { capability_signature: signature, touched_resources: resources };
  return createHash("sha256").update(JSON.stringify(gap)).digest("hex");
}
