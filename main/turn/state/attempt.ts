import { errorText } from "../../../common/records.ts";

/** Does what a turn can go on without. A failure is only logged. */
export function attempt(log: (text: string) => void, failure: string, action: () => void): void;
export function attempt<Value>(
  log: (text: string) => void,
  failure: string,
  action: () => Value,
  fallback: Value,
): Value;
export function attempt<Value>(
  log: (text: string) => void,
  failure: string,
  action: () => Value,
  fallback?: Value,
): Value | undefined {
  try {
    return action();
  } catch (error) {
    log(`morvane-mivo: ${failure}: ${errorText(error)}`);
    return fallback;
  }
}
