/*
 * Follows models from raw input to the routes they are asked at: custom models through
 * `normalizeCustomModels`, delivered ones through `parseModelRegistry` and the registry's shared
 * list. Both ways end in whole route objects, so a change to cleaning or to address building shows
 * here. A last table checks which effort level a model is given for a chosen one.
 */
import { afterEach, expect, test } from "vitest";
import { effortLevelFor } from "../../../common/settings/modelLevels.ts";
import { normalizeCustomModels } from "./customModels.ts";
import { parseModelRegistry, registryModels, setRegistryEntries } from "./modelRegistry.ts";
import { customModelRoutes, registryRoutes } from "./modelRoutes.ts";

// The list lives in the module, so one test's entries would otherwise reach the next.
afterEach(() => setRegistryEntries([]));

test("custom models keep their endpoint without what the wire adds", () => {
  const models = normalizeCustomModels([
    { label: " Lab ", url: "https://lab.test/big/v1/chat/completions/?x#y", variant: "a b" },
    { label: "Lab", url: "https://other.test" },
    { label: "Bad", url: "ftp://lab.test" },
    ...Array.from({ length: 40 }, (_, i) => ({ label: `m${i}`, url: "http://h.test", variant: "a:b" })),
  ]);
  // Of 43 given, the second "Lab" and the ftp address fall out, and "Lab" with m0 to m30 makes 32.
  // The limit thus counts accepted models.
  expect(models).toHaveLength(32);
  expect(customModelRoutes(models).slice(0, 2)).toEqual([
    { id: "Lab", baseUrl: "https://lab.test/big", variant: "", wireModel: "big" },
    { id: "m0", baseUrl: "http://h.test", variant: "a:b", wireModel: "" },
  ]);
});

test("a registry's internal models are for the internal audience only, and the connection's own needs no route", () => {
  const { entries, error } = parseModelRegistry({
    format: "1",
    entries: [
      { id: "Big-1", audience: "Internal", variant: "v1", thinking: "YES" },
      { id: "small", title: "Small\none" },
      { id: "small", title: "again" },
      { id: "x".repeat(65) },
      "no entry",
    ],
  });
  expect(error).toBe("");
  // The repeated id, the id of 65 characters and the bare string are gone, without an error.
  expect(entries.map(({ id, title, thinking }) => [id, title, thinking])).toEqual([
    ["big-1", "big-1", "yes"],
    ["small", "Small one", "unknown"],
  ]);
  setRegistryEntries(entries);
  expect(registryModels("public").map(({ id }) => id)).toEqual(["small"]);
  // Only the origin of the connection's address is kept: "/morvane-1" gives way to "/big-1".
  expect(registryRoutes("internal", "https://api.test/morvane-1", "small")).toEqual([
    { id: "big-1", baseUrl: "https://api.test/big-1", variant: "v1", wireModel: "big-1" },
  ]);
  expect(registryRoutes("internal", "no address", "")).toEqual([]);
});

test.each([
  [[], "model registry document is not an object"],
  [{ format: 2 }, "unsupported model registry format 2"],
])("a registry document %j is refused", (document, error) => {
  expect(parseModelRegistry(document)).toEqual({ entries: [], error });
});

// "none" stays "none" for one model and becomes "thinking" for the other.
test.each([
  ["morvane-2", "high", "medium"],
  ["morvane-2", "none", "none"],
  ["morvane-1", "none", "thinking"],
])("%s at %s thinks at %s", (model, level, expected) => {
  expect(effortLevelFor(model, level)).toBe(expected);
});
