/** Joins a page of the program to the main process: its files, its bridge, and the messages of both sides. */
import { randomUUID } from "node:crypto";
import type { CDPSession, Protocol } from "puppeteer-core";
import type { FromPage, ToPage } from "../../../common/pages/hostMessages.ts";
import { fromWire, toWire } from "../../../common/pages/wire.ts";
import { type BrowserPage, ignoreFailure } from "./browserPages.ts";
import { type PageServerOptions, pageOrigin, servePages } from "./pageServer.ts";

export interface PageConnection {
  /** Whether the document that the page shows now can be told things. */
  readonly isReady: boolean;
  /** Tells the page something; all that is said in one go crosses together. Throws for what can't be carried. */
  post(message: ToPage): void;
}

export interface PageConnectionOptions extends PageServerOptions {
  /** The text of the script that builds the bridge in the page. */
  bridgeScript: string;
  onMessage(message: FromPage): void;
  /** A new document can be told things. */
  onReady(): void;
}

/** Holds for every document that the page shows from now on. */
export async function connectPage(
  { session, targetId: frame }: BrowserPage,
  { bridgeScript, onMessage, onReady, ...files }: PageConnectionOptions,
): Promise<PageConnection> {
  const receiverName = `mivo-${randomUUID()}`;
  /** Documents of the program's own page: no frame in it, no page in its place. */
  const ownContexts = new Set<number>();
  let receiver: string | null = null;
  let outbox: string[] = [];

  session.on("Runtime.executionContextCreated", ({ context }) => {
    if (!isOwnPage(context, frame)) return;
    ownContexts.add(context.id);
    void takeReceiver(session, context.id, receiverName).then((taken) => {
      if (!taken || !ownContexts.has(context.id)) return;
      receiver = taken;
      onReady();
    });
  });
  session.on("Runtime.executionContextDestroyed", ({ executionContextId }) =>
    ownContexts.delete(executionContextId),
  );
  session.on("Runtime.executionContextsCleared", () => {
    ownContexts.clear();
    receiver = null;
  });
  session.on("Runtime.bindingCalled", ({ payload, executionContextId }) => {
    if (ownContexts.has(executionContextId)) onMessage(fromWire(payload) as FromPage);
  });
  // Links are answered by the bridge script; this is for what a page opens past it.
  session.on("Page.windowOpen", ({ url }) => files.onLeave(url));

  const opening = `const mivoHost=${JSON.stringify({ receiver: receiverName, platform: process.platform })};`;
  await Promise.all([
    servePages(session, files),
    // In this order: a binding is put only into documents that the protocol watches.
    session.send("Runtime.enable"),
    session.send("Runtime.addBinding", { name: "mivoHostSend" }),
    session.send("Page.addScriptToEvaluateOnNewDocument", {
      source: `(()=>{${opening}\n${bridgeScript}\n})()`,
    }),
  ]);

  function sendAll(): void {
    const messages = `[${outbox.join()}]`;
    outbox = [];
    if (receiver) ignoreFailure(session.send("Runtime.callFunctionOn", callReceiver(receiver, messages)));
  }

  return {
    get isReady() {
      return receiver !== null;
    },
    post(message) {
      if (receiver && outbox.push(toWire(message)) === 1) queueMicrotask(sendAll);
    },
  };
}

/** Takes the page's way in out of its reach, so that `mivo` is all that it holds of the program. */
async function takeReceiver(session: CDPSession, contextId: number, name: string): Promise<string | null> {
  const key = JSON.stringify(name);
  const expression = `(() => { const r = globalThis[${key}]; delete globalThis[${key}]; return r; })()`;
  const answer = await session.send("Runtime.evaluate", { expression, contextId }).catch(() => null);
  return answer?.result.objectId ?? null;
}

function isOwnPage(context: Protocol.Runtime.ExecutionContextDescription, frame: string): boolean {
  const { isDefault, frameId } = (context.auxData ?? {}) as { isDefault?: boolean; frameId?: string };
  return context.origin === pageOrigin && isDefault === true && frameId === frame;
}

function callReceiver(objectId: string, messages: string): Protocol.Runtime.CallFunctionOnRequest {
  return { objectId, functionDeclaration: "function (m) { this(m); }", arguments: [{ value: messages }] };
}
