/** Arguments that the program fills in itself, so that the model neither sees nor chooses them. */
import { isRecord, type UnknownRecord } from "../../../common/records.ts";

type InputBindings = Readonly<Record<string, string>>;

const screenBinding = "capture.pngBase64";

export function stripBoundInputs(given: unknown, bindings: InputBindings = {}): UnknownRecord {
  const schema = objectSchema(given);
  const { properties, required } = schema;
  const isFree = (name: unknown) => typeof name !== "string" || !Object.hasOwn(bindings, name);
  if (Object.keys(bindings).length === 0) return schema;
  return {
    ...schema,
    properties: Object.fromEntries(Object.entries(properties).filter(([name]) => isFree(name))),
    ...(Array.isArray(required) && { required: required.filter(isFree) }),
  };
}

/**
 * Model services take only objects with properties as arguments, and refuse the whole request over one tool that asks
 * for something else. Of alternatives the model sees all that any of them knows; the server checks what it gets.
 */
function objectSchema(given: unknown): UnknownRecord & { properties: UnknownRecord } {
  const { oneOf, anyOf, allOf, not: _, enum: __, ...schema } = isRecord(given) ? given : {};
  const known = [oneOf, anyOf, allOf].flat().concat(schema).filter(isRecord);
  const properties = known.map((part) => part.properties).filter(isRecord);
  return { ...schema, type: "object", properties: Object.assign({}, ...properties) };
}

export function fillBoundInputs(
  args: unknown,
  bindings: InputBindings = {},
  { capturePngDataUrl = "" }: { capturePngDataUrl?: string },
): { args: UnknownRecord } | { error: string } {
  const filled: UnknownRecord = isRecord(args) ? { ...args } : {};
  for (const [name, source] of Object.entries(bindings)) {
    if (source !== screenBinding) continue;
    const [, png] = /^data:image\/png;base64,([a-z0-9+/]+=*)$/i.exec(capturePngDataUrl) ?? [];
    if (!png) {
      return {
        error: "A captured PNG is required for this tool. Capture the screen and try again.",
      };
    }
    filled[name] = png;
  }
  return { args: filled };
}
