import { WebSocket } from "ws";
import { parseJson, recordOf, textOf } from "../../../../common/records.ts";
import { type DictationEvent, keyRefused } from "../../../../common/voice/voiceRecords.ts";
import { soundClock } from "./soundClock.ts";
import { deepgramEndpoints } from "./speechProvider.ts";

const keepAliveMs = 5000;
const closeGraceMs = 2000;
const maxConnectMs = 10_000;
/** Some ten seconds of sound that the service hasn't taken: what is said now would be lost unseen. */
const maxWaiting = 1024 ** 2;

export interface TranscriptionOptions {
  apiKey: string;
  /** Of the sound, which is one channel of 16-bit samples, the low byte first. */
  sampleRate?: number;
  onEvent(event: DictationEvent): void;
  env?: NodeJS.ProcessEnv;
}

export interface DeepgramStream {
  /** `unheardSince` tells from when on nothing was sent before it, though somebody may have spoken. */
  sendAudio(chunk: Uint8Array, unheardSince?: number): void;
  /** Has all that was sent recognised now, as if the speaker had paused. */
  finalize(): void;
  /** What was sent is still recognised. */
  stop(): void;
}

/** Streams sound to the speech service, which answers what it hears. */
export function startTranscription({
  apiKey,
  sampleRate = 16_000,
  onEvent,
  env = process.env,
}: TranscriptionOptions): DeepgramStream {
  const address = deepgramListenUrl(deepgramEndpoints(env).listenEndpoint, sampleRate);
  const socket = new WebSocket(address, ["token", apiKey], { handshakeTimeout: maxConnectMs });
  const clock = soundClock(2 * sampleRate);
  let early: (Uint8Array | string)[] = [];
  let isStopped = false;
  let hasFailed = false;
  let problem = "Dictation connection error";
  let keepAlive: NodeJS.Timeout | undefined;
  let closing: NodeJS.Timeout | undefined;

  socket.on("open", () => {
    for (const data of early) socket.send(data);
    early = [];
    keepAlive = setInterval(() => {
      if (socket.bufferedAmount > maxWaiting) socket.terminate();
      else socket.send('{"type":"KeepAlive"}');
    }, keepAliveMs);
    onEvent({ type: "open" });
  });
  socket.on("message", (data, isBinary) => {
    const event = isBinary ? null : parseSttMessage(String(data), clock.timeOf);
    if (event?.type === "error") hasFailed = true;
    if (event) onEvent(event);
  });
  socket.on("unexpected-response", (_, { statusCode }) => {
    if (statusCode === 401 || statusCode === 403) problem = keyRefused;
    socket.terminate();
  });
  socket.on("error", fail);
  socket.on("close", () => {
    clearInterval(keepAlive);
    clearTimeout(closing);
    // Even when the service closes in good order, the user is no longer heard.
    fail();
    onEvent({ type: "close" });
  });

  function send(data: Uint8Array | string): void {
    if (isStopped) return;
    if (socket.readyState === WebSocket.OPEN) socket.send(data);
    else if (socket.readyState === WebSocket.CONNECTING) early.push(data);
  }

  function fail(): void {
    if (isStopped || hasFailed) return;
    hasFailed = true;
    onEvent({ type: "error", message: problem });
  }

  return {
    sendAudio(chunk, unheardSince) {
      clock.note(chunk, unheardSince);
      send(chunk);
    },
    finalize: () => send('{"type":"Finalize"}'),
    stop() {
      if (isStopped) return;
      isStopped = true;
      if (socket.readyState !== WebSocket.OPEN) return socket.close();
      socket.send('{"type":"CloseStream"}');
      closing = setTimeout(() => socket.close(), closeGraceMs);
    },
  };
}

function deepgramListenUrl(endpoint: string, sampleRate: number): string {
  const url = new URL(endpoint);
  const wanted = {
    model: "nova-3",
    encoding: "linear16",
    sample_rate: Math.round(sampleRate),
    channels: 1,
    interim_results: true,
    smart_format: true,
    endpointing: 300,
    utterance_end_ms: 1000,
  };
  for (const [name, value] of Object.entries(wanted)) url.searchParams.set(name, String(value));
  return url.href;
}

/** Null for what says nothing of the speech. `timeOf` knows when a second of the stream was heard. */
export function parseSttMessage(text: string, timeOf: (second: number) => number): DictationEvent | null {
  const message = recordOf(parseJson(text));
  if (message.type === "UtteranceEnd") return { type: "utterance-end" };
  if (message.type === "Error") {
    return { type: "error", message: textOf(message.description || message.message) || "Deepgram error" };
  }
  if (message.type !== "Results") return null;
  const { alternatives } = recordOf(message.channel);
  const best = recordOf(Array.isArray(alternatives) && alternatives[0]);
  const { start } = recordOf(Array.isArray(best.words) && best.words[0]);
  return {
    type: "transcript",
    text: textOf(best.transcript),
    isFinal: message.is_final === true,
    speechFinal: message.speech_final === true,
    spokenAt: timeOf(typeof start === "number" ? start : Number.POSITIVE_INFINITY),
  };
}
