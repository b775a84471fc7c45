/** Tells the main process of failures in a page. Never fails itself. */
import { textOf } from "../../../common/records.ts";
import { pageApi } from "../state/pageApi.ts";

/** Reports a failure under the name of a surface; anything else than an error becomes one with its text. */
export function reportRenderError(failure: unknown, surface: string, fallbackMessage: string): void {
  try {
    const error = failure instanceof Error ? failure : new Error(textOf(failure) || fallbackMessage);
    const { name, message, stack = "" } = error;
    pageApi()
      .reportRenderError({ name, message, stack, surface })
      .catch(() => {});
  } catch {
    // A page without its bridge can tell nobody.
  }
}
