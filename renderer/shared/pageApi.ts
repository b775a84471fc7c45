/** The page's one way to the main process, put there by the bridge before the page starts. */
import type { PageApi } from "../../common/pages/channels/pageChannels.ts";

export function pageApi(): PageApi {
  return (globalThis as unknown as { mivo: PageApi }).mivo;
}
