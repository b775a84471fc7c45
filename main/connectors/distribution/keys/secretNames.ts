/** Tells by names what may be secret, so that no secret of a catalog is kept. */
import { isRecord } from "../../../../common/records.ts";

export const secretNamePattern =
  /authorization|password|passwd|secret|token|credential|private[_-]?key|api[_-]?key/i;

/** A copy without the fields whose names look secret. */
export function stripSecretFields<Value>(value: Value): Value {
  if (Array.isArray(value)) return value.map(stripSecretFields) as Value;
  if (!isRecord(value)) return value;
  const kept = Object.entries(value).filter(([name]) => !secretNamePattern.test(name));
  return Object.fromEntries(kept.map(([name, field]) => [name, stripSecretFields(field)])) as Value;
}
