/** The way between the host and a script that it puts into a page. */
import { createWireReader } from "../../../common/pages/wire.ts";

/** Set by the host before the script: the name for the way in, and the operating system. */
declare const mivoHost: { receiver: string; platform: string };

export const { platform } = mivoHost;

/** Hears the host, delivery by delivery and in order, once it has taken the receiver from here. */
export function hearHost(receive: (messages: unknown) => void): void {
  const read = createWireReader();
  const waiting: (string | Promise<string>)[] = [];
  async function take(delivery: string): Promise<void> {
    // What is long lies ready at an address.
    const isParcel = delivery.startsWith("/");
    waiting.push(isParcel ? fetch(delivery).then((response) => response.text()) : delivery);
    if (waiting.length > 1) return;
    for (let next = waiting[0]; next !== undefined; next = waiting[0]) {
      // At once where it can be: a page may be told things while it loads.
      if (typeof next === "string") receive(read(next));
      else await next.then((text) => receive(read(text))).catch(reportError);
      waiting.shift();
    }
  }
  Object.defineProperty(globalThis, mivoHost.receiver, { value: take, configurable: true });
}
