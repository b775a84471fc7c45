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
  handle<Name extends HandledName>(name: Name, handler: Handler<Name>): Unsubscribe;
  listen<Name extends HeardName>(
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
