/** The page's one way to the main process, put there by the bridge before the page starts. */
import { createContext, useContext } from "react";
import type { PageApi } from "../../../common/pages/channels/pageChannels.ts";

export function pageApi(): PageApi {
  return (globalThis as unknown as { mivo: PageApi }).mivo;
}

const PageApiContext = createContext<PageApi | null>(null);

/** Lets a screen hand its own way to the main process to all that it draws. */
export const PageApiProvider = PageApiContext.Provider;

export function usePageApi(): PageApi {
  return useContext(PageApiContext) ?? pageApi();
}
