/*
 * Tries the paging of lists and the check of resource addresses without a server: a fake request
 * function hands out prepared pages and keeps the parameters it was given. The tests compare what
 * came back, or the error, and where it matters also what was asked.
 */
import { expect, test } from "vitest";
import { createMcpRequests } from "./mcpRequests.ts";

const numbered = (count: number) => Array.from({ length: count }, (_, index) => ({ uri: `memo:${index}` }));

/** A server that answers with these pages, one after the other. */
function pagesOf(pages: readonly unknown[]) {
  const asked: unknown[] = [];
  // `push` returns the new length, so the first request gets `pages[0]`; one past the last page
  // gets undefined.
  const requests = createMcpRequests(async (_, params) => pages[asked.push(params) - 1]);
  return { asked, requests };
}

test("a list goes on while there is a new cursor, also past a page without entries", async () => {
  const { asked, requests } = pagesOf([
    { tools: [{ name: "a" }], nextCursor: "2" },
    { tools: "none", nextCursor: "3" },
    { tools: [{ name: "b" }, { title: "nameless" }], nextCursor: "" },
  ]);
  expect((await requests.listTools()).map(({ name }) => name)).toEqual(["a", "b"]);
  expect(asked).toEqual([undefined, { cursor: "2" }, { cursor: "3" }]);
});

test("lists have an end", async () => {
  const full = pagesOf([{ resources: numbered(150), nextCursor: "2" }, { resources: numbered(50) }]);
  expect(await full.requests.listResources()).toHaveLength(200);
  const over = pagesOf([{ resources: numbered(150), nextCursor: "2" }, { resources: numbered(51) }]);
  await expect(over.requests.listResources()).rejects.toThrow("MCP resources/list exceeded 200 items");
  // The second page repeats the cursor of the first and ends the list, so the third is never asked
  // for.
  const round = pagesOf(Array(3).fill({ prompts: [], nextCursor: "again" }));
  await expect(round.requests.listPrompts()).rejects.toThrow('MCP prompts/list repeated cursor "again"');
  // The cursors grow as `+`, `++` and so on: none repeats, so only the limit of pages can stop
  // this list.
  const endless = createMcpRequests(async (_, params) => ({ nextCursor: `${params?.cursor ?? ""}+` }));
  await expect(endless.listTools()).rejects.toThrow("MCP tools/list exceeded 100 pages");
});

test("an unusable address of a resource is never sent", async () => {
  const { asked, requests } = pagesOf([{}]);
  await expect(requests.readResource("")).rejects.toThrow("MCP resources/read requires a URI");
  // In UTF-8 each `é` takes two bytes, which makes 4098 bytes of 2049 characters: counting
  // characters would let it through.
  await expect(requests.readResource("é".repeat(2049))).rejects.toThrow(
    "MCP resource URI exceeds 4096 bytes",
  );
  expect(asked).toEqual([]);
});
