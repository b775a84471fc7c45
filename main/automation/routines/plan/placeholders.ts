/** Places in the arguments of a routine's steps, such as `{{name}}`, that a run fills in. */
import { isRecord, textOf, type UnknownRecord } from "../../../../common/records.ts";
import type { Routine } from "../../../../common/routines/routine.ts";

const placeholders = /\{\{\s*([a-z][a-z0-9_]{0,39})\s*\}\}/g;
const wholePlaceholder = new RegExp(`^${placeholders.source}$`);

export function isParameterName(name: string): boolean {
  return /^[a-z][a-z0-9_]{0,39}$/.test(name);
}

/** The parameters that a value asks for anywhere in it. */
export function routinePlaceholders(value: unknown): Set<string> {
  if (typeof value === "string") {
    return new Set([...value.matchAll(placeholders)].map(([, name = ""]) => name));
  }
  const inner = Array.isArray(value) ? value : isRecord(value) ? Object.values(value) : [];
  return new Set(inner.flatMap((item) => [...routinePlaceholders(item)]));
}

/** The parameter's name when the value is a placeholder and nothing else. */
export function placeholderName(value: unknown): string | undefined {
  return typeof value === "string" ? wholePlaceholder.exec(value)?.[1] : undefined;
}

export function substituteParams(value: unknown, params: UnknownRecord): unknown {
  const given = (name: string) => (Object.hasOwn(params, name) ? params[name] : undefined);
  if (typeof value === "string") {
    const name = placeholderName(value);
    if (name !== undefined) return given(name);
    return value.replace(placeholders, (_, name: string) => textOf(given(name)));
  }
  if (Array.isArray(value)) return value.map((item) => substituteParams(item, params));
  return isRecord(value) ? substituteArgs(value, params) : value;
}

/** The arguments of a step as it is called. What no value was given for is left out. */
export function substituteArgs(args: UnknownRecord, params: UnknownRecord): UnknownRecord {
  return Object.fromEntries(
    Object.entries(args)
      .map(([key, value]) => [key, substituteParams(value, params)] as const)
      .filter(([, value]) => value !== undefined),
  );
}

/** The required parameters that a step needs and nobody gave. */
export function missingRequiredParams({ parameters, steps }: Routine, params: UnknownRecord): string[] {
  const used = routinePlaceholders(steps.map(({ args }) => args));
  return parameters
    .filter(({ name, required }) => required && used.has(name))
    .map(({ name }) => name)
    .filter((name) => !Object.hasOwn(params, name) || (params[name] ?? "") === "");
}

/** People and models give every parameter as a text; what once was a number becomes one again. */
export function typedParams({ parameters }: Routine, params: UnknownRecord): UnknownRecord {
  const numbers = parameters
    .filter(({ example }) => typeof example === "number")
    .map(({ name }) => [name, params[name]] as const)
    .filter(
      ([, value]) => typeof value === "string" && value.trim() !== "" && Number.isFinite(Number(value)),
    );
  return { ...params, ...Object.fromEntries(numbers.map(([name, value]) => [name, Number(value)])) };
}
