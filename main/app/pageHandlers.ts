/** Typed doors between the shell's channels and the program's own handlers. */
import {
  channelOf,
  type EventName,
  type MessageName,
  type PageEvents,
  type ReplyOf,
  type RequestName,
  type SentArgs,
} from "../../common/pageChannels.ts";
import type { Sender, ShellChannels, ShellWindow, Unsubscribe } from "../platform/desktopShell.ts";

/**
 * What a page sends is only claimed to have its type: handlers check what they rely on. The types keep the
 * program's own two sides in step.
 */
export type Handler<Name extends RequestName> = (
  sender: Sender,
  ...args: SentArgs<Name>
) => ReplyOf<Name> | Promise<ReplyOf<Name>>;

export interface PageHandlers {
  handle<Name extends RequestName>(name: Name, handler: Handler<Name>): Unsubscribe;
  listen<Name extends MessageName>(
    name: Name,
    listener: (sender: Sender, ...args: SentArgs<Name>) => void,
  ): Unsubscribe;
}

export function createPageHandlers(channels: ShellChannels): PageHandlers {
  return {
    handle: (name, handler) =>
      channels.handle(channelOf(name), handler as Parameters<ShellChannels["handle"]>[1]),
    listen: (name, listener) =>
      channels.listen(channelOf(name), listener as Parameters<ShellChannels["listen"]>[1]),
  };
}

/** Sends one event to a window; nothing where the window is gone. */
export function sendEvent<Name extends EventName>(
  window: ShellWindow | null,
  name: Name,
  ...payload: PageEvents[Name] extends undefined ? [] : [PageEvents[Name]]
): void {
  if (window && !window.destroyed) window.send(channelOf(name), payload[0]);
}
