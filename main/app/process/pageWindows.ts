/** The program's open windows by the pages that they show, and what they are told. */
import {
  channelOf,
  type EventName,
  type PayloadOf,
  pageEvents,
} from "../../../common/pages/channels/pageChannels.ts";
import type { PageEvent, WindowName } from "../../../common/pages/channels/pageOperation.ts";
import type { ShellWindow, ShellWindows } from "../../platform/desktopShell.ts";

/** Who hears an event in place of its usual windows. */
export type Audience = "all" | WindowName | ShellWindow | null;

/** The payload, where the event has one, and who hears it; an answer to the sender always names them. */
export type TellArgs<Name extends EventName> = (typeof pageEvents)[Name] extends { to: "sender" }
  ? [payload: PayloadOf<Name>, to: Audience]
  : PayloadOf<Name> extends undefined
    ? [payload?: undefined, to?: Audience]
    : [payload: PayloadOf<Name>, to?: Audience];

export type Tell = <Name extends EventName>(name: Name, ...args: TellArgs<Name>) => void;

export interface PageWindows {
  /** Null while it is closed. */
  get(name: WindowName): ShellWindow | null;
  /** Knows a window by its page until it is closed. */
  add(name: WindowName, window: ShellWindow): void;
  tell: Tell;
}

export function createPageWindows(windows: Pick<ShellWindows, "all">): PageWindows {
  const named = new Map<WindowName, ShellWindow>();

  function windowIfAlive(name: WindowName): ShellWindow | null {
    const window = named.get(name);
    return window && !window.destroyed ? window : null;
  }

  function audience(to: Audience | PageEvent<unknown>["to"]): (ShellWindow | null)[] {
    if (to === "all") return windows.all();
    if (to === null || to === "sender") return [];
    if (typeof to === "string") return [windowIfAlive(to)];
    return "send" in to ? [to] : to.map(windowIfAlive);
  }

  return {
    get: windowIfAlive,
    add(name, window) {
      named.set(name, window);
      window.on("closed", () => {
        if (named.get(name) === window) named.delete(name);
      });
    },
    tell(name, ...args) {
      const [payload, to] = args as [payload?: unknown, to?: Audience];
      const event: PageEvent<unknown> = pageEvents[name];
      for (const window of audience(to === undefined ? event.to : to)) {
        if (!window || window.destroyed) continue;
        const send = () => {
          if (!window.destroyed) window.send(channelOf(name), payload);
        };
        if (event.onceLoaded && window.pageLoading) {
          const stop = window.on("pageLoaded", () => {
            stop();
            send();
          });
        } else send();
      }
    },
  };
}
