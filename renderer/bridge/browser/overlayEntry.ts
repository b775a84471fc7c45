/** Draws what the host asks over each page, in a script world of its own: no page can answer in the user's place. */
import type { OverlayQuestion } from "../../../common/pages/hostMessages.ts";
import { toWire } from "../../../common/pages/wire.ts";
import { showOverlay } from "./hostOverlay.ts";
import { hearHost } from "./hostPort.ts";

declare global {
  var mivoHostAnswer: ((message: string) => void) | undefined;
}

const post = globalThis.mivoHostAnswer;
if (post && window.top === window) {
  hearHost((messages) => {
    for (const { id, overlay } of messages as OverlayQuestion[]) {
      void showOverlay(overlay).then((answer) => post(toWire({ id, answer })));
    }
  });
}
