/** Runs in every window page of the browser host before the page itself and connects it to the main process. */
import type { EditAction, FromPage, KeyChord, ToPage } from "../../../common/pages/hostMessages.ts";
import { fromWire, toWire } from "../../../common/pages/wire.ts";
import { installBridge } from "../bridge.ts";
import type { BridgePort } from "../bridgePort.ts";
import { showOverlay } from "./hostOverlay.ts";
import { movesWindow, watchDrawing } from "./windowShape.ts";

/** Set by the host before this script: the way out, the name for the way in, and the operating system. */
declare const mivoHost: { receiver: string; platform: string };
declare global {
  var mivoHostSend: ((message: string) => void) | undefined;
}

const post = globalThis.mivoHostSend;
// Neither the page nor a frame inside it can speak past the bridge.
delete globalThis.mivoHostSend;
if (post && window.top === window) connect((message) => post(toWire(message)));

function connect(send: (message: FromPage) => void): void {
  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  const handlers = new Map<string, Set<(payload: unknown) => void>>();
  let chords: KeyChord[] = [];
  let requests = 0;

  const port: BridgePort = {
    platform: mivoHost.platform,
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
      return () => void heard.delete(own);
    },
  };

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
      case "overlay":
        void showOverlay(message.overlay).then((answer) => send({ type: "answer", id: message.id, answer }));
        return;
      case "edit":
        edit(message.action);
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

  Object.defineProperty(globalThis, mivoHost.receiver, {
    value: (messages: string) => (fromWire(messages) as ToPage[]).forEach(receive),
    configurable: true,
  });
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
  // Left to itself, the browser would show a window of its own before the host can close it.
  window.open = (url) => {
    if (url) send({ type: "open", url: new URL(url, location.href).href });
    return null;
  };
  addEventListener("click", (event) => openOutside(event, send));
  addEventListener("auxclick", (event) => openOutside(event, send));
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

/**
 * Links to the web open in the user's browser, before this one would open a window for them. Others lead nowhere,
 * but to a place in the page itself.
 */
function openOutside(event: MouseEvent, send: (message: FromPage) => void): void {
  const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement);
  if (!link || event.defaultPrevented || link.download) return;
  const isInPage = link.hash && !link.target && link.href.startsWith(`${location.href.split("#")[0]}#`);
  if (isInPage) return;
  event.preventDefault();
  if (link.origin !== location.origin) send({ type: "open", url: link.href });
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

function edit(action: EditAction): void {
  const { style } = document.documentElement;
  const zoom = Number(style.zoom || 1);
  if (action === "resetZoom") style.zoom = "1";
  else if (action === "zoomIn") style.zoom = String(Math.min(3, zoom * 1.1));
  else if (action === "zoomOut") style.zoom = String(Math.max(0.5, zoom / 1.1));
  else if (action === "paste") {
    void navigator.clipboard.readText().then((text) => document.execCommand("insertText", false, text));
  } else document.execCommand(action);
}
