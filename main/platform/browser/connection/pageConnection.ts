/** Joins a page of the program to the main process: its files, its bridge, and what the host draws over it. */
import type {
  FromPage,
  OverlayAnswer,
  OverlayQuestion,
  ToPage,
} from "../../../../common/pages/hostMessages.ts";
import { fromWire } from "../../../../common/pages/wire.ts";
import type { BrowserPage } from "./browserPages.ts";
import { createParcels, type PageServerOptions, servePages } from "./pageServer.ts";
import { joinScriptWorld } from "./scriptWorld.ts";

export interface PageConnection {
  /** Whether the document that the page shows now can be told things. */
  readonly isReady: boolean;
  /** Tells the page something. Throws for what can't be carried. */
  post(message: ToPage): void;
  /** Shows something over the page. */
  ask(question: OverlayQuestion): void;
}

/** The texts of the scripts that the host puts into each page. */
export interface PageScripts {
  bridge: string;
  overlays: string;
}

export interface PageConnectionOptions extends Omit<PageServerOptions, "parcels"> {
  scripts: PageScripts;
  onMessage(message: FromPage): void;
  onAnswer(answer: OverlayAnswer): void;
  /** A new document can be told things. */
  onReady(): void;
}

/** Long files come in pieces, and none of them may hold everything up. */
function readBase64(text: string): Uint8Array {
  return new Uint8Array(Buffer.from(text, "base64"));
}

/** Holds for every document that the page shows from now on. */
export async function connectPage(
  { session, targetId: frame }: BrowserPage,
  { scripts, onMessage, onAnswer, onReady, ...files }: PageConnectionOptions,
): Promise<PageConnection> {
  const parcels = createParcels();
  let isReady = () => false;
  const ready = () => {
    if (isReady()) onReady();
  };
  // Links are answered by the bridge script; this is for what a page opens past it.
  session.on("Page.windowOpen", ({ url }) => files.onLeave(url));
  // A binding is put only into documents that the protocol watches.
  const watching = session.send("Runtime.enable");
  const [bridge, overlays] = await Promise.all([
    joinScriptWorld(session, {
      frame,
      script: scripts.bridge,
      onMessage: (text) => onMessage(fromWire(text, readBase64) as FromPage),
      onReady: ready,
      store: parcels.store,
    }),
    joinScriptWorld(session, {
      frame,
      script: scripts.overlays,
      name: "Mivo",
      onMessage: (text) => onAnswer(fromWire(text) as OverlayAnswer),
      onReady: ready,
    }),
    servePages(session, { ...files, parcels }),
    watching,
  ]);
  isReady = () => bridge.isReady && overlays.isReady;
  return {
    get isReady() {
      return isReady();
    },
    post: bridge.post,
    ask: overlays.post,
  };
}
