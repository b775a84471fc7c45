/** A stand-in of the speech service: it takes sound, says what a test has it hear, and reads texts aloud. */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { type WebSocket, WebSocketServer } from "ws";
import { createSoundEar, type Tones } from "./soundEar.ts";

/** A connection over which sound comes. */
export interface SpeechStream {
  /** What was asked for in the address. */
  asked: URLSearchParams;
  key: string;
  /** Bytes of sound. */
  received: number;
  /** The latest of it. */
  latest: Buffer;
  /** The texts that came, such as the one that closes the stream. */
  messages: unknown[];
  /** Answers that these words were heard, and that the speaker paused. */
  hear(text: string, fields?: { is_final?: boolean; speech_final?: boolean }): void;
  send(message: unknown): void;
  /** Takes nothing any more, and stays. */
  hang(): void;
  close(): void;
}

export interface SpeechService {
  /** Leads the program here. */
  env: NodeJS.ProcessEnv;
  /** Oldest first. */
  streams: SpeechStream[];
  /** The texts that were read aloud. */
  spoken: { text: string; voice: string; key: string }[];
  /** The status that every new stream gets instead of being taken; 0 for none. */
  listening: { refusal: number };
  /** What reading aloud answers; a test changes it. */
  speech: { status: number; body: string | Buffer };
  close(): Promise<void>;
}

/** A sound that every browser plays: a tenth of a second of silence, or what `level` says from -1 to 1. */
export function simpleSound(seconds = 0.1, level = (_second: number) => 0): Buffer {
  const rate = 8000;
  const samples = rate * seconds;
  const sound = Buffer.alloc(44 + samples);
  for (let at = 0; at < samples; at++) sound[44 + at] = 128 + Math.round(127 * level(at / rate));
  sound.write("RIFF", 0);
  sound.writeUInt32LE(36 + samples, 4);
  sound.write("WAVEfmt ", 8);
  sound.writeUInt32LE(16, 16);
  sound.writeUInt16LE(1, 20);
  sound.writeUInt16LE(1, 22);
  sound.writeUInt32LE(rate, 24);
  sound.writeUInt32LE(rate, 28);
  sound.writeUInt16LE(1, 32);
  sound.writeUInt16LE(8, 34);
  sound.write("data", 36);
  sound.writeUInt32LE(samples, 40);
  return sound;
}

/** With tones it hears words in the sound; without, a test says what is heard. */
export async function startSpeechService(tones?: Tones): Promise<SpeechService> {
  const streams: SpeechStream[] = [];
  const spoken: SpeechService["spoken"] = [];
  const speech: SpeechService["speech"] = { status: 200, body: simpleSound() };
  const server = createServer(async (request, response) => {
    const chunks: Buffer[] = [];
    for await (const chunk of request) chunks.push(chunk as Buffer);
    const { text } = JSON.parse(Buffer.concat(chunks).toString()) as { text: string };
    const voice = new URL(request.url ?? "", "http://service").searchParams.get("model") ?? "";
    spoken.push({ text, voice, key: request.headers.authorization ?? "" });
    response.writeHead(speech.status, { "Content-Type": "audio/wav" }).end(speech.body);
  });
  const listening = { refusal: 0 };
  const sockets = new WebSocketServer({
    server,
    verifyClient: (_, answer) => answer(!listening.refusal, listening.refusal),
  });
  sockets.on("connection", (socket, { url = "", headers }) => {
    streams.push(streamOn(socket, new URL(url, "http://service").searchParams, headers, tones));
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const { port } = server.address() as AddressInfo;
  return {
    env: {
      MORVANE_MIVO_TEST_NO_KEYCHAIN: "1",
      MORVANE_MIVO_TEST_DEEPGRAM_ENDPOINTS: "1",
      MORVANE_MIVO_DEEPGRAM_LISTEN_URL: `ws://127.0.0.1:${port}/v1/listen`,
      MORVANE_MIVO_DEEPGRAM_SPEAK_URL: `http://127.0.0.1:${port}/v2/speak`,
    },
    streams,
    spoken,
    listening,
    speech,
    close() {
      for (const socket of sockets.clients) socket.terminate();
      server.closeAllConnections();
      return new Promise((resolve) => server.close(() => resolve()));
    },
  };
}

function streamOn(
  socket: WebSocket,
  asked: URLSearchParams,
  headers: NodeJS.Dict<string | string[]>,
  tones?: Tones,
): SpeechStream {
  const send = (message: unknown) => socket.send(JSON.stringify(message));
  const ear = tones && createSoundEar(tones, asked, send);
  const stream: SpeechStream = {
    asked,
    key: String(headers["sec-websocket-protocol"]).replace(/^token, ?/, ""),
    received: 0,
    latest: Buffer.alloc(0),
    messages: [],
    hear: (transcript, fields = { is_final: true, speech_final: true }) =>
      send({ type: "Results", channel: { alternatives: [{ transcript }] }, ...fields }),
    send,
    hang: () => socket.pause(),
    close: () => socket.close(),
  };
  socket.on("message", (data: Buffer, isBinary) => {
    if (isBinary) {
      stream.received += data.length;
      stream.latest = data;
      ear?.hear(data);
      return;
    }
    const message = JSON.parse(String(data)) as { type: string };
    stream.messages.push(message);
    if (["Finalize", "CloseStream"].includes(message.type)) ear?.finalize();
    if (message.type === "CloseStream") socket.close();
  });
  return stream;
}
