/** A script of the program's own that runs in each document of a window, and what both sides say to each other. */
import { randomUUID } from "node:crypto";
import type { Protocol } from "devtools-protocol";
import { createWireWriter } from "../../../../common/pages/wire.ts";
import { ignoreFailure } from "./browserPages.ts";
import type { DevtoolsSession } from "./devtools.ts";
import { pageOrigin } from "./pageServer.ts";

export interface ScriptWorldOptions {
  /** The page's own frame: frames in it aren't spoken to. */
  frame: string;
  script: string;
  /** Left out, it is the page's own world; one with a name is out of the page's reach. */
  name?: string;
  onMessage(text: string): void;
  /** The script of a new document can be told things. */
  onReady(): void;
  /** Keeps what is too long for a command, and answers the address at which the page gets it, once. */
  store?(text: string): string;
}

export interface ScriptWorld {
  /** Whether the document that the page shows now can be told things. */
  readonly isReady: boolean;
  /** Tells the script something; all that is said in one go crosses together. Throws for what can't be carried. */
  post(message: unknown): void;
}

/** From here on a request that the page makes is faster than a command that the browser takes apart. */
const maxCommandLength = 100_000;

/** Holds for every document that the page shows from now on. */
export async function joinScriptWorld(
  session: DevtoolsSession,
  { frame, script, name, onMessage, onReady, store }: ScriptWorldOptions,
): Promise<ScriptWorld> {
  const receiverName = `mivo-${randomUUID()}`;
  const contexts = new Set<number>();
  let receiver: string | null = null;
  let write = createWireWriter();
  /** What the present document is still to be told: it may ask for something before its receiver is known. */
  let outbox: string[] = [];

  session.on("Runtime.executionContextCreated", async ({ context }) => {
    if (!isOurs(context, frame, name)) return;
    contexts.add(context.id);
    receiver = null;
    write = createWireWriter();
    outbox = [];
    const taken = await takeReceiver(session, context.id, receiverName);
    if (!taken || !contexts.has(context.id)) return;
    receiver = taken;
    sendAll();
    onReady();
  });
  session.on("Runtime.executionContextDestroyed", ({ executionContextId }) =>
    contexts.delete(executionContextId),
  );
  session.on("Runtime.executionContextsCleared", () => {
    contexts.clear();
    receiver = null;
  });
  session.on("Runtime.bindingCalled", ({ payload, executionContextId }) => {
    if (contexts.has(executionContextId)) onMessage(payload);
  });

  const host = JSON.stringify({ receiver: receiverName, platform: process.platform });
  const world = name ? { executionContextName: name } : {};
  await Promise.all([
    session.send("Runtime.addBinding", { name: name ? "mivoHostAnswer" : "mivoHostSend", ...world }),
    session.send("Page.addScriptToEvaluateOnNewDocument", {
      source: `(()=>{const mivoHost=${host};\n${script}\n})()`,
      ...(name && { worldName: name }),
    }),
  ]);

  function sendAll(): void {
    if (!receiver || outbox.length === 0) return;
    const messages = `[${outbox.join()}]`;
    outbox = [];
    const value = store && messages.length > maxCommandLength ? store(messages) : messages;
    ignoreFailure(
      session.send("Runtime.callFunctionOn", {
        objectId: receiver,
        functionDeclaration: "function (m) { this(m); }",
        arguments: [{ value }],
      }),
    );
  }

  return {
    get isReady() {
      return receiver !== null;
    },
    post(message) {
      if (contexts.size > 0 && outbox.push(write(message)) === 1) queueMicrotask(sendAll);
    },
  };
}

/** Takes the way in out of the page's reach, so that `mivo` is all that it holds of the program. */
async function takeReceiver(
  session: DevtoolsSession,
  contextId: number,
  name: string,
): Promise<string | null> {
  const key = JSON.stringify(name);
  const expression = `(() => { const r = globalThis[${key}]; delete globalThis[${key}]; return r; })()`;
  // The program speaks and signals when it has something to say: its pages count as clicked from the start.
  const command = { expression, contextId, userGesture: true };
  const answer = await session.send("Runtime.evaluate", command).catch(() => null);
  return answer?.result.objectId ?? null;
}

function isOurs(
  context: Protocol.Runtime.ExecutionContextDescription,
  frame: string,
  name: string | undefined,
): boolean {
  const { isDefault, frameId } = (context.auxData ?? {}) as { isDefault?: boolean; frameId?: string };
  if (frameId !== frame) return false;
  return name ? context.name === name && !isDefault : isDefault === true && context.origin === pageOrigin;
}
