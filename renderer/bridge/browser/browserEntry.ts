/** Runs in every window page of the browser host before the page itself and connects it to the main process. */

import { channelOf, type EventName, pageEvents } from "../../../common/pages/channels/pageChannels.ts";
import type { FromPage, KeyChord, ToPage, Zoom } from "../../../common/pages/hostMessages.ts";
import { toWire } from "../../../common/pages/wire.ts";
import { installBridge } from "../bridge.ts";
import type { BridgePort } from "../bridgePort.ts";
import { endBrowserHabits } from "./browserHabits.ts";
import { hearHost, platform } from "./hostPort.ts";
import { movesWindow, watchDrawing } from "./windowShape.ts";

declare global {
  /** The way out. */
  var mivoHostSend: ((message: string) => void) | undefined;
}

/** Channels on which a page hears what its window was opened for. That may come before the page listens. */
const firstChannels = new Set(
  (Object.keys(pageEvents) as EventName[])
    .filter((name) => pageEvents[name].onceLoaded || name === "event" || name === "busy")
    .map(channelOf),
);

const post = globalThis.mivoHostSend;
// Neither the page nor a frame inside it can speak past the bridge.
delete globalThis.mivoHostSend;
if (post && window.top === window) connect((message) => post(toWire(message)));

function connect(send: (message: FromPage) => void): void {
  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  const handlers = new Map<string, Set<(payload: unknown) => void>>();
  /** What came a moment before the page listened. */
  let early: Extract<ToPage, { type: "event" }>[] = [];
  let chords: KeyChord[] = [];
  /** Begins anywhere: an answer to the document before this one may still come, and must fit no request here. */
  let requests = Math.floor(Math.random() * 2 ** 52);

  const port: BridgePort = {
    platform,
    request: (channel, args) =>
      new Promise((resolve, reject) => {
        const id = ++requests;
        waiting.set(id, { resolve, reject });
        send({ type: "request", id, channel, args });
      }),
    send: (channel, args) => send({ type: "send", channel, args }),
    subscribe(channel, handler) {
      // Each registration is its own, also when a page registers one handler twice.
      const own = (payload: unknown) => handler(payload);
      const heard = handlers.get(channel) ?? new Set();
      handlers.set(channel, heard.add(own));
      // Once the page listens to all else, too.
      if (early.some((event) => event.channel === channel)) queueMicrotask(receiveEarly);
      return () => void heard.delete(own);
    },
  };

  /** In their order. What still nobody hears goes on waiting. */
  function receiveEarly(): void {
    const events = early;
    early = [];
    events.forEach(receive);
  }

  function receive(message: ToPage): void {
    switch (message.type) {
      case "reply":
        waiting.get(message.id)?.resolve(message.value);
        waiting.delete(message.id);
        return;
      case "failure":
        waiting.get(message.id)?.reject(new Error(message.message));
        waiting.delete(message.id);
        return;
      case "event":
        if (!handlers.has(message.channel) && firstChannels.has(message.channel)) early.push(message);
        for (const handler of [...(handlers.get(message.channel) ?? [])]) {
          // One handler's failure must not keep the event from the others.
          try {
            handler(message.payload);
          } catch (error) {
            reportError(error);
          }
        }
        return;
      case "accelerators":
        chords = message.chords;
        return;
      case "zoom":
        zoom(message.change);
        return;
      case "watchDrawing":
        watchDrawing(() => send({ type: "drawn" }));
        return;
      case "notice":
        new Notification(message.title, { body: message.body }).onclick = () =>
          send({ type: "noticeClicked", id: message.id });
        return;
    }
  }

  hearHost((messages) => (messages as ToPage[]).forEach(receive));
  installBridge(port);

  // The browser or the window manager draws a title bar with buttons; the page needs none of its own.
  document.addEventListener("readystatechange", () => {
    document.documentElement.dataset.systemTitleBar = "";
  });
  const reportWindow = () => send({ type: "window", focused: document.hasFocus() });
  for (const event of ["focus", "blur", "resize", "visibilitychange"]) addEventListener(event, reportWindow);
  watchPosition(reportWindow);
  addEventListener("keydown", (event) => {
    const chord = chords.find((chord) => matches(chord, event));
    if (!chord || event.isComposing) return;
    event.preventDefault();
    send({ type: "accelerator", accelerator: chord.accelerator });
  });
  addEventListener("mousedown", (event) => {
    if (event.button === 0 && event.isTrusted && movesWindow(event.target)) send({ type: "drag" });
  });
  endBrowserHabits({ open: (url) => send({ type: "open", url }) });
}

/** A browser tells a page nothing of a moved window. */
function watchPosition(moved: () => void): void {
  let last = "";
  setInterval(() => {
    const now = `${screenX},${screenY}`;
    if (last && now !== last) moved();
    last = now;
  }, 500);
}

function matches({ key, code, ctrl, meta, alt, shift }: KeyChord, event: KeyboardEvent): boolean {
  return (
    (event.key.toLowerCase() === key || event.code === code) &&
    event.ctrlKey === ctrl &&
    event.metaKey === meta &&
    event.altKey === alt &&
    (shift === undefined || event.shiftKey === shift)
  );
}

function zoom(change: Zoom): void {
  const { style } = document.documentElement;
  const now = Number(style.zoom || 1);
  if (change === "resetZoom") style.zoom = "1";
  else style.zoom = String(change === "zoomIn" ? Math.min(3, now * 1.1) : Math.max(0.5, now / 1.1));
}
