/** What may be kept of an envelope or a record for tracing: no images, no secrets, no endless texts. */

import { parseJson } from "../../../../common/records.ts";
import { contentPartType, imagePartReference } from "../../../../common/sessions/chatMessage.ts";
import { Redacted, redactValue } from "../../../../common/text/redactValue.ts";

const maxArgumentCharacters = 16_000;
const maxValueCharacters = 64_000;

/**
 * Two passes: `copy` replaces images and redacts function arguments under their own limit, then
 * `redactValue` goes over the whole. The arguments are wrapped in `Redacted` because they have
 * been through it already.
 */
export function sanitizeTraceValue(value: unknown): unknown {
  return redactValue(
    copy(value, [], (text) => new Redacted(text)),
    maxValueCharacters,
  );
}

/** A copy with references in place of images, and function arguments without secrets. */
export function sanitizeEnvelope(value: unknown): unknown {
  // The same walk, but the arguments stay plain text and no second pass follows, so the envelope
  // keeps its shape.
  return copy(value, [], (text) => text);
}

function copy(value: unknown, path: readonly object[], argumentsText: (text: string) => unknown): unknown {
  if (typeof value !== "object" || value === null) return value;
  // The path holds only the ancestors of a value. An object that appears twice side by side is
  // copied twice; one that contains itself ends here instead of recursing forever.
  if (path.includes(value)) return "[circular]";
  const here = [...path, value];
  if (Array.isArray(value)) return value.map((item) => copy(item, here, argumentsText));
  if (contentPartType(value) === "image_url") return imagePartReference(value);
  const { name, arguments: args } = value as { name?: unknown; arguments?: unknown };
  // Only an object with a text `name` and text `arguments` counts as a function call.
  const parsed = typeof name === "string" && typeof args === "string" ? parseObject(args) : null;
  return Object.fromEntries(
    Object.entries(value).map(([key, field]) => {
      if (!parsed || key !== "arguments") return [key, copy(field, here, argumentsText)];
      // Redacted as an object and then turned back into JSON, as the field held text before.
      return [key, argumentsText(JSON.stringify(redactValue(parsed, maxArgumentCharacters)))];
    }),
  );
}

function parseObject(text: string): object | null {
  const value = parseJson(text);
  // The JSON text `null` also has the type "object" and comes out as null; arrays pass.
  return typeof value === "object" ? value : null;
}
