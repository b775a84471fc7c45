/** What programs outside can call, as they are told of it. */
import type { UnknownRecord } from "../../../common/records.ts";
import type { McpOperations } from "./mcpOperations.ts";

export interface McpToolEntry {
  name: string;
  description: string;
  inputSchema: InputSchema;
  /** The arguments have passed `checkToolArguments`. */
  call(operations: McpOperations, args: UnknownRecord): unknown;
}

export interface InputSchema {
  type: "object";
  properties: Readonly<Record<string, ArgumentSchema>>;
  required?: readonly string[];
  additionalProperties: false;
}

export interface ArgumentSchema {
  type: "string" | "number" | "boolean" | "object";
  description: string;
}

/** Says what is wrong with the arguments of a call, if anything is. Null stands for an argument that isn't given. */
export function checkToolArguments(
  { inputSchema: { properties, required = [] } }: Pick<McpToolEntry, "inputSchema">,
  args: UnknownRecord,
): string | null {
  const given = new Map(Object.entries(args).filter(([, value]) => value !== null));
  const missing = required.find((name) => !given.has(name));
  if (missing !== undefined) return `missing required argument "${missing}"`;
  for (const name of Object.keys(args)) {
    const known = Object.hasOwn(properties, name) ? properties[name] : undefined;
    if (!known) return `unknown argument "${name}"`;
    const value = given.get(name);
    const kind = Array.isArray(value) ? "array" : typeof value;
    if (given.has(name) && kind !== known.type) return `argument "${name}" must be a ${known.type}`;
  }
  return null;
}
