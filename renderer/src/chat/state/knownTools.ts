/*
 * Reads the tools at the start, when connectors change and when the settings close, and puts them
 * in the store.
 */
import { oneAtATime } from "../../../shared/state/oneAtATime.ts";
import type { RootContext } from "./rootContext.ts";

/** Keeps the list of tools, which changes with the connectors and in the settings. */
export function followTools({ api, store }: Pick<RootContext, "api" | "store">): () => void {
  const read = oneAtATime(async () => {
    // A failed read gives null, and the list stays as it was.
    const tools = await api.listTools().catch(() => null);
    if (tools) store.set({ tools });
  });
  let isInSettings = false;
  const ends = [
    api.onConnectorsChanged(() => void read()),
    store.subscribe(() => {
      // Storing the tools is a state change too; reading only on the step from open to closed
      // keeps that from asking again.
      const wasInSettings = isInSettings;
      isInSettings = store.get().settingsOpening !== null;
      if (wasInSettings && !isInSettings) void read();
    }),
  ];
  void read();
  return () => {
    for (const end of ends) end();
  };
}
