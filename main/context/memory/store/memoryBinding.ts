/** A value that memory keeps under a key, with how much it is to be trusted. */
import { isRecord } from "../../../../common/records.ts";

export interface MemoryBinding {
  readonly key: string;
  readonly value: string;
  /** Of the value's layout. */
  readonly version: number;
  readonly confidence: number;
  /** How often it was raised or lowered. */
  readonly uses: number;
  readonly created: number;
  readonly updated: number;
}

export interface PutOptions {
  version?: number;
  now?: number;
  /** Of a new or changed value. */
  confidence?: number;
}

export const defaultBindingConfidence = 1;

/** The binding with a value put into it. One that stays the same keeps its confidence. */
export function bindingWith(
  old: MemoryBinding | null,
  key: string,
  value: string,
  { version = 1, now = Date.now(), confidence = defaultBindingConfidence }: PutOptions,
): MemoryBinding {
  const stays = old !== null && old.value === value && old.version === version;
  return {
    key,
    value,
    version,
    confidence: stays ? old.confidence : confidence,
    uses: old?.uses ?? 0,
    created: old?.created ?? now,
    updated: now,
  };
}

export function bumpedBinding(old: MemoryBinding, delta: number, now = Date.now()): MemoryBinding {
  return { ...old, confidence: old.confidence + delta, uses: old.uses + 1, updated: now };
}

export function normalizeBinding(key: unknown, stored: unknown): MemoryBinding | null {
  if (typeof key !== "string" || !isRecord(stored) || typeof stored.value !== "string") return null;
  const { value, version, confidence, uses, created, updated } = stored;
  const numbers = [version, confidence, uses, created, updated];
  if (!numbers.every((number) => typeof number === "number")) return null;
  return { key, value, version, confidence, uses, created, updated } as MemoryBinding;
}
