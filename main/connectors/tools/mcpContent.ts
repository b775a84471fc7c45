/** What servers answer, as text for the model. */
import { isRecord, textOf } from "../../../common/records.ts";
import { cleanText } from "../../../common/text/text.ts";
import { headOfBytes } from "../../core/model/clipToBytes.ts";

const maxResourceBytes = 524_288;

/**
 * Content comes first, and structured content is used only when that leaves no text. The last
 * resort keeps an error without details apart from a success without output, so the model never
 * gets an empty answer.
 */
export function renderMcpContent(result: unknown): string {
  const { content, structuredContent, isError } = isRecord(result) ? result : {};
  const text = (Array.isArray(content) ? content : []).map(contentText).join("\n").trim();
  if (text) return text;
  if (isRecord(structuredContent)) return JSON.stringify(structuredContent);
  return isError === true ? "(tool reported an error, no detail)" : "(no output)";
}

function contentText(item: unknown): string {
  const { type, text, mimeType, resource, uri } = isRecord(item) ? item : {};
  switch (type) {
    case "text":
      return textOf(text);
    case "image":
      return `[image ${textOf(mimeType)}]`;
    case "resource": {
      const embedded = isRecord(resource) ? resource : {};
      // Without a text, trimEnd takes away the line break after the heading.
      return `[resource ${textOf(embedded.uri)}]\n${textOf(embedded.text)}`.trimEnd();
    }
    case "resource_link":
      return `[resource_link ${textOf(uri)}]`;
    default:
      // Kinds not handled above still leave a trace, so the model knows that something was there.
      return `[${textOf(type) || "unknown"} content]`;
  }
}

export function renderMcpResourceContents(result: unknown): string {
  const { contents } = isRecord(result) ? result : {};
  if (!Array.isArray(contents) || contents.length === 0) return "(resource returned no contents)";
  const text = contents.map(resourceText).join("\n");
  // An empty text is told apart from a missing list, which is answered above.
  return text === "" ? "(resource returned empty contents)" : clipBytes(text);
}

function resourceText(item: unknown): string {
  const { text, blob, mimeType } = isRecord(item) ? item : {};
  // An empty text counts as text here, so it isn't reported as unsupported.
  if (typeof text === "string") return text;
  if (typeof blob === "string") {
    return `[base64 ${cleanText(mimeType, "application/octet-stream")}]\n${blob}`;
  }
  return "[unsupported resource content block]";
}

function clipBytes(text: string): string {
  const kept = headOfBytes(text, maxResourceBytes);
  // The limit holds for the content alone; the notice comes on top of it.
  return kept === text ? text : `${kept}\n[resource content clipped at ${maxResourceBytes} bytes]`;
}
