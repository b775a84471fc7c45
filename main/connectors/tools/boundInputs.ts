/** Arguments that the program fills in itself, so that the model neither sees nor chooses them. */
import { isRecord, type UnknownRecord } from "../../../common/records.ts";

type InputBindings = Readonly<Record<string, string>>;

const screenBinding = "capture.pngBase64";

export function stripBoundInputs(schema: unknown, bindings: InputBindings = {}): UnknownRecord {
  if (!isRecord(schema)) return { type: "object", properties: {} };
  const { properties, required } = schema;
  const isFree = (name: unknown) => typeof name !== "string" || !Object.hasOwn(bindings, name);
  if (!isRecord(properties) || Object.keys(bindings).length === 0) return schema;
  return {
    ...schema,
    properties: Object.fromEntries(Object.entries(properties).filter(([name]) => isFree(name))),
    ...(Array.isArray(required) && { required: required.filter(isFree) }),
  };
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
