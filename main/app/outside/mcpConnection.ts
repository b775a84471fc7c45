import type { Socket } from "node:net";
import { setImmediate } from "node:timers/promises";
import { errorText } from "../../../common/records.ts";
import { LineSplitter } from "../../core/files/lineSplitter.ts";
import type { McpLineHandler } from "./mcpLineHandler.ts";

const maxLineCharacters = 16_777_216;

/**
 * Answers a client line by line until it has no more to say. Nothing more is read while a line waits or a reply isn't
 * taken, so that whoever sends without end only holds up themselves.
 */
export async function serveMcpConnection(
  socket: Socket,
  { handleLine }: McpLineHandler,
  onLog: (line: string) => void,
): Promise<void> {
  socket.on("error", (error) => onLog(`[mivo-mcp] connection error: ${error.message}`));
  try {
    for await (const line of linesOf(socket)) {
      const reply = await handleLine(line);
      if (socket.destroyed) return;
      if (reply !== null) {
        await send(socket, `${reply}\n`).catch((error) =>
          onLog(`[mivo-mcp] reply dropped: ${errorText(error)}`),
        );
      }
      // The rest of the program has its turn between any two lines.
      await setImmediate();
    }
    socket.end();
  } catch (error) {
    if (!socket.destroyed) onLog(`[mivo-mcp] connection stream error: ${errorText(error)}`);
    socket.destroy();
  }
}

async function* linesOf(socket: Socket): AsyncGenerator<string> {
  const splitter = new LineSplitter({ lineEnd: /\r\n|[\r\n]/ });
  for await (const bytes of socket.iterator({ destroyOnReturn: false })) {
    yield* splitter.push(bytes);
    if (splitter.restLength > maxLineCharacters) throw new Error("a line is too long");
  }
  yield splitter.rest();
}

/** Completes once the client's side has taken it. */
function send(socket: Socket, text: string): Promise<void> {
  return new Promise((resolve, reject) => {
    socket.write(text, (error) => (error ? reject(error) : resolve()));
  });
}
