/*
 * Sends a text to the speech service in one request and returns the whole sound with its content
 * type. The endpoint comes from the environment and the voice from the known list; a refusal
 * becomes an error that carries the status and the beginning of the answer.
 */
import { type HttpFetch, pooledFetch, safeHeaders } from "../../../core/http/httpPool.ts";
import { readBeginning, readBody } from "../../../core/http/responseBody.ts";
import { deepgramEndpoints, speechVoices } from "./speechProvider.ts";

/** Whoever waits for a reply hears nothing else meanwhile. */
const maxWaitMs = 15_000;
/**
 * 64 MiB, the limit handed to readBody for the sound.
 */
const maxAudioBytes = 64 * 1024 ** 2;

export interface SpeechRequest {
  apiKey: string;
  text: string;
  /** One that doesn't exist is replaced by the first that does. */
  voice?: string;
  env?: NodeJS.ProcessEnv;
  fetch?: HttpFetch;
}

export interface SpeechSound {
  audio: Uint8Array;
  contentType: string;
}

/** Has the speech service read a text aloud. */
export async function synthesizeSpeech({
  apiKey,
  text,
  voice,
  env = process.env,
  fetch = pooledFetch,
}: SpeechRequest): Promise<SpeechSound> {
  const url = new URL(deepgramEndpoints(env).speakEndpoint);
  url.searchParams.set("model", resolveVoiceId(voice));
  const response = await fetch(url.href, {
    method: "POST",
    headers: safeHeaders({ Authorization: `Token ${apiKey}`, "Content-Type": "application/json" }),
    body: JSON.stringify({ text }),
    signal: AbortSignal.timeout(maxWaitMs),
  });
  if (!response.ok) {
    // At most 200 characters of the answer go into the message; when it is empty, the colon is
    // left out too.
    const said = (await readBeginning(response)).slice(0, 200);
    throw new Error(`Flux TTS failed (${response.status})${said && `: ${said}`}`);
  }
  return {
    audio: await readBody(response, maxAudioBytes),
    contentType: response.headers.get("content-type") ?? "audio/mpeg",
  };
}

function resolveVoiceId(voice: string | undefined): string {
  // Blanks around the id are ignored; an absent or unknown one yields the first voice.
  return (speechVoices.find(({ id }) => id === voice?.trim()) ?? speechVoices[0]).id;
}
