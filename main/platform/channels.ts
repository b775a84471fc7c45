/** The page channels of a host: who answers the requests of pages, and who hears their messages. */
import type { Sender, ShellChannels } from "./desktopShell.ts";
import { Emitter } from "./emitter.ts";

export interface ChannelRegistry extends ShellChannels {
  /** What the handler of a channel answers. Fails as it does, or when there is none. */
  answer(sender: Sender, channel: string, args: readonly unknown[]): Promise<unknown>;
  tell(sender: Sender, channel: string, args: readonly unknown[]): void;
}

export function createChannels(): ChannelRegistry {
  const handlers = new Map<string, (sender: Sender, ...args: unknown[]) => unknown>();
  const listeners = new Emitter<Record<string, [sender: Sender, ...args: unknown[]]>>();
  return {
    handle(channel, handler) {
      if (handlers.has(channel)) throw new Error(`${channel} has a handler already.`);
      handlers.set(channel, handler);
      return () => {
        // By a second call, the channel may be another's.
        if (handlers.get(channel) === handler) handlers.delete(channel);
      };
    },
    listen: (channel, listener) => listeners.on(channel, listener),
    async answer(sender, channel, args) {
      const handler = handlers.get(channel);
      if (!handler) throw new Error(`Nothing answers ${channel} yet.`);
      return handler(sender, ...args);
    },
    tell: (sender, channel, args) => listeners.emit(channel, sender, ...args),
  };
}
