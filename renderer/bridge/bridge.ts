/** Builds the `mivo` object of a page from the table of channels. It checks nothing: the main process does. */
import {
  channelOf,
  type EventName,
  type MessageName,
  type PageApi,
  pageEvents,
  pageMessages,
  pageRequests,
  type RequestName,
} from "../../common/pages/channels/pageChannels.ts";
import type { PageOperation } from "../../common/pages/channels/pageOperation.ts";
import type { BridgePort } from "./bridgePort.ts";

type AnyOperation = PageOperation<unknown[], unknown[], unknown>;

export function createPageApi(port: BridgePort): PageApi {
  const api: Record<string, unknown> = { platform: port.platform };
  for (const [name, operation] of Object.entries(pageRequests) as [RequestName, AnyOperation][]) {
    const channel = channelOf(name);
    api[name] = (...args: unknown[]) => {
      // `shape` turns the page's arguments into the list that is sent: `approve("a", true)`
      // becomes one object with `id` and `always`. Without it they go out as given.
      const reply = port.request(channel, operation.shape ? operation.shape(...args) : args);
      return operation.nullOnFailure ? reply.catch(() => null) : reply;
    };
  }
  for (const name of Object.keys(pageMessages) as MessageName[]) {
    const channel = channelOf(name);
    api[name] = (...args: unknown[]) => port.send(channel, args);
  }
  for (const name of Object.keys(pageEvents) as EventName[]) {
    const channel = channelOf(name);
    // Capitalises the first letter only: `sessionSearchResults` becomes `onSessionSearchResults`.
    // The port's function for ending the subscription is handed back to the page.
    api[`on${name[0]?.toUpperCase()}${name.slice(1)}`] = (handler: (payload: unknown) => void) =>
      port.subscribe(channel, handler);
  }
  // Frozen only once all methods are in place, since adding one afterwards would fail.
  return Object.freeze(api) as PageApi;
}

/** Gives the page its one global. */
export function installBridge(port: BridgePort): void {
  // Properties defined this way are neither writable nor configurable by default, so a script
  // can't reassign or delete the global.
  Object.defineProperty(globalThis, "mivo", { value: createPageApi(port), enumerable: true });
}
