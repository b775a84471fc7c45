/*
 * Imports a small OpenAPI document and checks the tools that come of it, without a network. The
 * fake fetch turns each call into a real Request, so the tests see the address and headers as a
 * server would. The first test looks at names, parameters and risk, and the others run the tools
 * and compare results with the requests noted. Each test imports anew, so no requests carry over
 * between them.
 */
import { expect, test } from "vitest";
import type { ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import { importOpenApiConnector } from "./openapi.ts";

/**
 * The document holds the awkward cases: a schema that refers to itself, a parameter described at
 * both levels, a cookie parameter, and a header that is also the credential's.
 */
const spec = {
  servers: [{ url: "https://shop.test/api/" }],
  security: [{ key: [] }],
  components: {
    securitySchemes: { key: { type: "apiKey", in: "header", name: "X-Key" } },
    parameters: { page: { name: "page", in: "query", schema: { $ref: "#/components/schemas/loop" } } },
    schemas: { loop: { $ref: "#/components/schemas/loop" } },
  },
  paths: {
    "/users/{id}": {
      parameters: [
        { name: "id", in: "path", description: "old", required: true },
        { $ref: "#/components/parameters/page" },
        { name: "session", in: "cookie" },
      ],
      get: {
        parameters: [
          { name: "id", in: "path", description: "Who" },
          { name: "x-key", in: "header" },
        ],
      },
      delete: { operationId: "removeUser", summary: "Removes a user" },
    },
    "/notes": {
      post: {
        requestBody: {
          required: true,
          content: { "text/x": {}, "application/json": { schema: { type: "array" } } },
        },
      },
    },
  },
};

function imported(status = 200) {
  const requests: Request[] = [];
  const tools = importOpenApiConnector({
    spec,
    connector: { id: "shop", title: "Shop", trust: "publisher", secrets: ["token"] },
    // Any key gives the same value. The declared secret is "token" while the scheme is "key", so
    // the calls rely on the fallback to the first secret.
    resolveSecret: () => "opensesame",
    async fetchImpl(url, init) {
      requests.push(new Request(url, init));
      // The answer repeats the secret so that the redaction has something to find.
      return new Response("opensesame is wrong", { status });
    },
  });
  return { tools: new Map(tools.map((tool) => [tool.name, tool])), requests };
}

test("each operation is a tool with its parameters and its risk", () => {
  const { tools } = imported();
  // Without an operationId, "get_/users/{id}" becomes get_users_id, and removeUser is put in lower
  // case. The order follows the paths and, within one, the table of methods.
  expect([...tools.keys()]).toEqual(["shop_get_users_id", "shop_removeuser", "shop_post_notes"]);
  // The operation's "Who" replaces the "old" of the path item, the circular schema ends as an
  // empty one, and the cookie parameter is absent.
  expect(tools.get("shop_get_users_id")?.parameters).toEqual({
    type: "object",
    properties: {
      id: { type: "string", description: "Who" },
      page: {},
      "x-key": { type: "string" },
    },
    required: ["id"],
  });
  expect(tools.get("shop_removeuser")).toMatchObject({ effect: "danger", tier: "danger" });
  // The JSON body is chosen although text/x stands first.
  expect(tools.get("shop_post_notes")?.parameters).toMatchObject({
    properties: { body: { type: "array", description: "Request body." } },
    required: ["body"],
  });
});

test("a call goes to its address with the user's credential, which no argument can replace", async () => {
  const { tools, requests } = imported(404);
  const get = tools.get("shop_get_users_id") as ToolDefinition;
  const result = await get.run({ id: "a/b", page: [1, 2], "x-key": "other" }, {});
  // The slash inside the id is encoded and stays within its segment, and the list repeats its key.
  expect(requests[0]?.url).toBe("https://shop.test/api/users/a%2Fb?page=1&page=2");
  // The argument is spelled x-key and the credential's header X-Key, so this holds only if names
  // are compared without regard to case.
  expect(requests[0]?.headers.get("x-key")).toBe("opensesame");
  expect(result).toMatchObject({ exitCode: 1, isError: true, status: 404 });
  expect(get.render?.(result)).toMatch(/^\[shop_get_users_id \(http error\)\].*→ 404.*«redacted» is wrong/s);
});

test.each(["", ".", ".."])("an id of %j would be another address", async (id) => {
  const { tools, requests } = imported();
  expect(await tools.get("shop_removeuser")?.run({ id }, {})).toMatchObject({ error: true });
  expect(requests).toEqual([]);
});
