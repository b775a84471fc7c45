import { isRecord, parseJson, textOf } from "../../../common/records.ts";

const maxSentenceCharacters = 300;

/** The model service refused a request, or was too busy for too long. */
export class ModelServiceError extends Error {
  override readonly name = "ModelServiceError";
  readonly status: number;
  /** What the service itself says of it, for the user; may be empty. */
  readonly sentence: string;

  constructor(status: number, message: string, sentence = "") {
    super(message);
    this.status = status;
    this.sentence = sentence;
  }
}

export function refusalOf(status: number, body: string): ModelServiceError {
  const beginning = body.slice(0, maxSentenceCharacters);
  return new ModelServiceError(status, `morvane: ${status} ${beginning}`, sentenceOf(body));
}

/** The service's refusal, also where something else failed for it, such as a summary. */
export function refusalBehind(error: unknown): ModelServiceError | null {
  const refusal = error instanceof Error && error.cause instanceof ModelServiceError ? error.cause : error;
  return refusal instanceof ModelServiceError ? refusal : null;
}

/** What may be logged or sent of a failure's text: a service that refuses a request often repeats it, or the key. */
export function withoutServiceWords(text: string, error: unknown): string {
  const refusal = refusalBehind(error);
  return refusal ? text.replaceAll(refusal.message, `morvane: ${refusal.status}`) : text;
}

export function hasStatus(error: unknown, ...statuses: readonly number[]): error is ModelServiceError {
  return error instanceof ModelServiceError && statuses.includes(error.status);
}

/** Services wrap their words in one of a few ways; a page of HTML holds none. */
function sentenceOf(body: string): string {
  const reply = parseJson(body);
  const wrapped = isRecord(reply)
    ? [reply.error, reply.message, reply.detail].map((part) => textOf(isRecord(part) ? part.message : part))
    : [/^\s*[<{[]/.test(body) ? "" : body];
  return (wrapped.find((text) => text.trim()) ?? "").trim().slice(0, maxSentenceCharacters);
}
