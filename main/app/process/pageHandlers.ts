/** Typed doors between the shell's channels and the program's own handlers. */
import {
  channelOf,
  type HandledName,
  type HeardName,
  type ReplyOf,
  type SentArgs,
} from "../../../common/pages/channels/pageChannels.ts";
import type { Sender, ShellChannels, Unsubscribe } from "../../platform/desktopShell.ts";

/**
 * What a page sends is only claimed to have its type: handlers check what they rely on. The types keep the
 * program's own two sides in step.
 */
export type Handler<Name extends HandledName> = (
  sender: Sender,
  ...args: SentArgs<Name>
) => ReplyOf<Name> | Promise<ReplyOf<Name>>;

export interface PageHandlers {
  /** Asks what a page would ask, for callers that aren't pages. Fails as the handler does, or when there is none. */
  ask<Name extends HandledName>(name: Name, ...args: SentArgs<Name>): Promise<ReplyOf<Name>>;
  handle<Name extends HandledName>(name: Name, handler: Handler<Name>): Unsubscribe;
  listen<Name extends HeardName>(
    name: Name,
    listener: (sender: Sender, ...args: SentArgs<Name>) => void,
  ): Unsubscribe;
}

export function createPageHandlers(channels: ShellChannels): PageHandlers {
  const handlers = new Map<HandledName, unknown>();
  let asked = 0;
  return {
    async ask<Name extends HandledName>(name: Name, ...args: SentArgs<Name>) {
      const handler = handlers.get(name) as Handler<Name> | undefined;
      if (!handler) throw new Error(`${name} isn't available.`);
      // Each time with the id of another window, none of which exists: what a window asks for may end what it asked for
      // before.
      return handler({ windowId: -++asked }, ...args);
    },
    handle(name, handler) {
      const stop = channels.handle(channelOf(name), handler as Parameters<ShellChannels["handle"]>[1]);
      handlers.set(name, handler);
      return () => {
        stop();
        if (handlers.get(name) === handler) handlers.delete(name);
      };
    },
    listen: (name, listener) =>
      channels.listen(channelOf(name), listener as Parameters<ShellChannels["listen"]>[1]),
  };
}
