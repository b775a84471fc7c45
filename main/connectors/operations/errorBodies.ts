/** Finds what a service says went wrong in the many forms in which services say it. */
import { isRecord, parseJson, type UnknownRecord } from "../../../common/records.ts";
import { cleanText } from "../../../common/text/text.ts";

/**
 * The order counts: for a nested error the first field with text is taken, while at the top level
 * all of them are gathered in this order.
 */
const messageFields = ["errorMessage", "message", "detail", "details", "reason", "description", "title"];
/** Members that tell of the exchange and not of the failure. */
const noise =
  /^(?:headers?|retry-after|timestamp|time|took|self|expand|x-.*|trace.*|rate.?limit.*|request.?id)$/i;

/** One short text about a failure; empty when there is none. */
export function extractErrorText(output: string, limit = 400): string {
  const text = output.trim();
  // Only text that begins like JSON is parsed, and whatever doesn't come out as a record is
  // treated as plain text.
  const body = /^[[{]/.test(text) ? parseJson(text) : undefined;
  const found = isRecord(body) ? bodyText(body) : cleanText(text);
  // One character is left for the ellipsis, so the result never exceeds the limit: at 400, up to
  // 399 characters and the sign.
  return found.length > limit ? `${found.slice(0, limit - 1).trimEnd()}…` : found;
}

function bodyText(body: UnknownRecord): string {
  // Services put their own codes in these fields too, so only whole numbers from 400 to 599 count.
  // A status of "failed" beside a code of 404 gives 404; the string "404" is passed over.
  const status = [body.status, body.statusCode, body.httpStatus, body.code].find(
    (value) => Number.isInteger(value) && Number(value) >= 400 && Number(value) <= 599,
  );
  const summary = cleanText(collectErrorMessages(body).join(" ") || restOfBody(body));
  if (!summary) return status === undefined ? "" : `HTTP ${status}`;
  return status === undefined ? summary : `${summary} (HTTP ${status})`;
}

/**
 * Used when no known field holds a message: the body itself is shown as JSON, without noise and
 * without null, empty strings, lists or objects. Zero and false stay, as they may tell something.
 */
function restOfBody(body: UnknownRecord): string {
  const isEmpty = (value: unknown) =>
    value === null ||
    value === "" ||
    (typeof value === "object" && Object.keys(value as object).length === 0);
  const told = Object.entries(body).filter(([key, value]) => !noise.test(key) && !isEmpty(value));
  return told.length > 0 ? JSON.stringify(Object.fromEntries(told)) : "";
}

/** All that a body says went wrong, in sentences. */
export function collectErrorMessages(body: UnknownRecord): string[] {
  // Both forms of errors are read. In a record the key names what is wrong, so { name: "is
  // required" } becomes "name: is required"; in a list each item gives its own message. Values
  // that aren't text are dropped below.
  const { errorMessages, errors, error } = body;
  const candidates: unknown[] = [
    ...(Array.isArray(errorMessages) ? errorMessages : []),
    ...(isRecord(errors)
      ? Object.entries(errors).map(([key, value]) => typeof value === "string" && `${key}: ${value}`)
      : []),
    ...(Array.isArray(errors) ? errors.map(messageOf) : []),
    messageOf(error),
    ...messageFields.map((field) => body[field]),
  ];
  const sentences = candidates
    .filter((candidate): candidate is string => typeof candidate === "string" && candidate.trim() !== "")
    .map((candidate) => cleanText(candidate))
    .map((text) => (/[.!?]$/.test(text) ? text : `${text}.`));
  // Compared after cleaning and the added full stop, so "Failed" and "Failed." are told once.
  return [...new Set(sentences)];
}

/**
 * What isn't a record goes back as it is, so that an error given as a plain string survives; the
 * caller sorts out the rest.
 */
function messageOf(value: unknown): unknown {
  if (!isRecord(value)) return value;
  return messageFields
    .map((field) => value[field])
    .find((text) => typeof text === "string" && text.trim() !== "");
}

/** Whether an answer tells of a failure although it came as a success. */
export function looksLikeErrorBody(body: unknown): boolean {
  if (!isRecord(body)) return false;
  const { success, ok, errorMessages, errors, error } = body;
  // Being present is not enough: many services send error as null or errors as an empty list with
  // every success. A message alone doesn't count either, as successes carry one too.
  const isFilled = (value: unknown) =>
    typeof value === "object" && value !== null && Object.keys(value).length > 0;
  const isText = (value: unknown) => typeof value === "string" && value.trim() !== "";
  return (
    success === false ||
    ok === false ||
    (Array.isArray(errorMessages) && errorMessages.some(isText)) ||
    isFilled(errors) ||
    isText(error) ||
    (isRecord(error) && isFilled(error))
  );
}
