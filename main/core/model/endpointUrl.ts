import { trimmed } from "../../../common/records.ts";

/** The address of a model endpoint without what the wire adds: "<origin><path>", or empty when it is none. */
export function normalizeEndpointUrl(value: unknown): string {
  const text = trimmed(value).slice(0, 512);
  const url = URL.canParse(text) ? new URL(text) : null;
  if (url?.protocol !== "http:" && url?.protocol !== "https:") return "";
  const path = url.pathname
    .replace(/\/+$/, "")
    .replace(/\/chat\/completions$/, "")
    .replace(/\/v1$/, "");
  return url.origin + path;
}
