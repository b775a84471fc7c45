/** What a failed page says of itself. */
import { cleanText } from "../../../common/text/text.ts";

export interface PageFailure {
  title: string;
  message: string;
  detail: string;
}

export const fallbackDetail = "No details are known.";

export function pageFailure(error: unknown): PageFailure {
  return {
    title: "This window ran into a problem",
    message: "Nothing that you have done is lost. Reloading the window usually helps.",
    detail: errorDetailText(error),
  };
}

/** One line that names a failure, whatever was thrown. */
export function errorDetailText(failure: unknown): string {
  // Reading a thrown value can throw as well, through a getter or a missing `toString`.
  try {
    return detailOf(failure) || fallbackDetail;
  } catch {
    return fallbackDetail;
  }
}

function detailOf(failure: unknown): string {
  if (failure instanceof Error) {
    // A blank name becomes "Error"; without a message the name stands alone, with no colon after
    // it.
    const name = cleanText(failure.name, "Error");
    const message = cleanText(failure.message);
    return cleanText(message ? `${name}: ${message}` : name);
  }
  // Has to come before the next line, since taking a property from null or undefined throws.
  if (failure === null || failure === undefined) return "";
  const { message } = failure as { message?: unknown };
  // A record with a usable message is named by it; anything else is turned into text itself, so 0
  // gives "0".
  return cleanText(typeof message === "string" && message.trim() ? message : failure);
}
