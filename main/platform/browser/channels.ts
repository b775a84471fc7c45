/** The page channels of the host: who answers a page's messages. */
import type { FromPage, ToPage } from "../../../common/hostMessages.ts";
import type { Sender, ShellChannels } from "../desktopShell.ts";

export interface BrowserChannels extends ShellChannels {
  /** Has a page's request answered; `post` carries the answer back and throws where it can't. */
  answer(
    sender: Sender,
    request: Extract<FromPage, { type: "request" }>,
    post: (message: ToPage) => void,
  ): Promise<void>;
  tell(sender: Sender, message: Extract<FromPage, { type: "send" }>): void;
}

/**
 * A request gets its answer from one handler per channel, while a message that is only sent may
 * reach several listeners or none.
 */
export function createChannels(): BrowserChannels {
  const handlers = new Map<string, (sender: Sender, ...args: unknown[]) => unknown>();
  const listeners = new Map<string, Set<(sender: Sender, ...args: unknown[]) => void>>();
  return {
    handle(channel, handler) {
      // Removal goes by the channel's name alone, so after a silent replacement the first owner's
      // undo would take away the second's handler.
      if (handlers.has(channel)) throw new Error(`${channel} has a handler already.`);
      handlers.set(channel, handler);
      return () => void handlers.delete(channel);
    },
    listen(channel, listener) {
      const heard = listeners.get(channel) ?? new Set();
      // A set, so the same function added twice hears a message once.
      listeners.set(channel, heard.add(listener));
      return () => void heard.delete(listener);
    },
    async answer(sender, { id, channel, args }, post) {
      try {
        const handler = handlers.get(channel);
        if (!handler) throw new Error(`Nothing answers ${channel} yet.`);
        const value = await handler(sender, ...args);
        // Inside the `try`, because `post` throws for a value that it can't carry: the page then
        // gets a failure instead of waiting for a reply.
        post({ type: "reply", id, value });
      } catch (error) {
        post({ type: "failure", id, message: error instanceof Error ? error.message : String(error) });
      }
    },
    tell(sender, { channel, args }) {
      // Goes through a copy, so that a listener added or removed meanwhile doesn't change who
      // hears this message.
      for (const listener of [...(listeners.get(channel) ?? [])]) listener(sender, ...args);
    },
  };
}
