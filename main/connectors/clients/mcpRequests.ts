/** What is asked of every MCP server in the same way: its lists, page by page, and its resources. */
import { isRecord, type UnknownRecord } from "../../../common/records.ts";
import { type McpClient, normalizeMcpResources, normalizeMcpTools } from "./mcpClient.ts";

export type McpRequest = (method: string, params?: UnknownRecord) => Promise<unknown>;

const maxPages = 100;
const maxEntries = 200;
export const maxUriBytes = 4096;

export function createMcpRequests(
  request: McpRequest,
): Pick<McpClient, "listTools" | "listResources" | "listPrompts" | "readResource"> {
  return {
    // Tools have no limit of entries, only that of pages.
    listTools: async () => normalizeMcpTools(await listPages(request, "tools/list", "tools")),
    listResources: async () =>
      normalizeMcpResources(await listPages(request, "resources/list", "resources", maxEntries)),
    listPrompts: () => listPages(request, "prompts/list", "prompts", maxEntries),
    async readResource(uri) {
      if (typeof uri !== "string" || uri === "") throw new Error("MCP resources/read requires a URI");
      if (Buffer.byteLength(uri) > maxUriBytes) {
        throw new Error(`MCP resource URI exceeds ${maxUriBytes} bytes`);
      }
      return request("resources/read", { uri });
    },
  };
}

/** All entries of a list, but never without end. */
async function listPages(
  request: McpRequest,
  method: string,
  field: string,
  most = Number.POSITIVE_INFINITY,
): Promise<unknown[]> {
  const entries: unknown[] = [];
  // Cursors already followed: meeting one again means that the server leads round in a circle.
  const cursors = new Set<string>();
  let cursor: string | undefined;
  for (let page = 0; page < maxPages; page++) {
    const answer = await request(method, cursor === undefined ? undefined : { cursor });
    // An answer that isn't a record counts as a last page without entries.
    const { [field]: listed, nextCursor } = isRecord(answer) ? answer : {};
    if (Array.isArray(listed)) {
      // Checked before adding, and on the raw entries, so those dropped later for lack of a name
      // or address count too. After 150 entries another 50 pass, while 51 throw.
      if (entries.length + listed.length > most) throw new Error(`MCP ${method} exceeded ${most} items`);
      // One by one, since spreading a very long page into the arguments of `push` could overflow
      // the stack.
      for (const entry of listed) entries.push(entry);
    }
    // The one way for a list to end well. Entries play no part in it: a page without them, but
    // with a new cursor, goes on.
    if (typeof nextCursor !== "string" || nextCursor === "") return entries;
    if (cursors.has(nextCursor)) throw new Error(`MCP ${method} repeated cursor "${nextCursor}"`);
    cursors.add(nextCursor);
    cursor = nextCursor;
  }
  // Reached when the hundredth page still names a new cursor; the entries gathered so far are
  // dropped, not returned as if they were the whole list.
  throw new Error(`MCP ${method} exceeded ${maxPages} pages`);
}
