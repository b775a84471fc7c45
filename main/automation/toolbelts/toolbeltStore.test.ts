/*
 * Checks the store against real files in temporary folders, and the queue of install prompts in
 * memory. Clock and chance are passed in where ids or times are compared, so that the expected
 * values are fixed. A second store on the same file shows that changes were written, and comparing
 * the file's text shows that refused ones were not.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../../testing/temporaryFolder.ts";
import { createInstallPromptQueue } from "./installPrompts.ts";
import { ToolbeltStore } from "./toolbeltStore.ts";

const many = (count: number, name = "t") => Array.from({ length: count }, (_, n) => `${name}${n}`);

test("a stored list is read as far as it can be, and always has the default toolbelt", () => {
  const file = join(temporaryFolder(), "toolbelts.json");
  const entry = (id: string, fields = {}) => ({ id, name: "N", tools: ["a", "a", "-b"], ...fields });
  // Of these 153 entries 150 are good. The others repeat an id, have an invalid id or lack a name.
  const toolbelts = [...many(150, "tb_x").map((id) => entry(id)), entry("tb_x0"), entry("?"), { id: "tb_y" }];
  writeFileSync(file, JSON.stringify({ toolbelts, askOnInstall: "FALSE", seenTools: ["a", "a", 1] }));
  const store = new ToolbeltStore(file, { now: () => 5 });
  const list = store.list();
  expect(list).toHaveLength(100);
  expect(list[0]).toMatchObject({ id: "tb_default", name: "Everyday", createdAt: 5 });
  // The default toolbelt takes one of the 100 places, so the last of the others is number 98,
  // counted from 0.
  expect(list.at(-1)).toMatchObject({ id: "tb_x98", tools: ["a"], updatedAt: 5 });
  expect(store.askOnInstall()).toBe(false);
});

test("toolbelts change, are there again, and keep to their rules", () => {
  const file = join(temporaryFolder(), "toolbelts.json");
  // In base 36 the time 36 is "10", and a chance of 0 gives "0000", hence `tb_100000`. The second
  // toolbelt finds that id taken and goes on with 37, which is "11".
  const store = new ToolbeltStore(file, { now: () => 36, random: () => 0 });
  const { id } = store.create(" My\u200b belt ", ["b", "a", "b"]);
  expect(id).toBe("tb_100000");
  expect(store.create("Other").id).toBe("tb_110000");
  store.addTool(id, "c");
  store.reorder(id, ["c", "a", "b"]);
  store.removeTool(id, "a");
  // Index 0 is the default toolbelt. The tools went from b, a to b, a, c, then to c, a, b, and
  // lost a.
  expect(new ToolbeltStore(file).list()[1]).toMatchObject({ name: "My belt", tools: ["c", "b"] });

  const before = readFileSync(file, "utf8");
  // The last case names "c" twice, which shrinks to one name and so doesn't match the two tools on
  // the toolbelt.
  const refused: [() => unknown, string][] = [
    [() => store.create(" "), "invalid-toolbelt-name"],
    [() => store.create("x", "a"), "invalid-tool-name"],
    [() => store.create("x", many(201)), "toolbelt-full"],
    [() => store.rename("x", "x"), "invalid-toolbelt-id"],
    [() => store.rename("tb_gone", "x"), "toolbelt-not-found"],
    [() => store.remove("tb_default"), "default-toolbelt-permanent"],
    [() => store.addTool(id, "a b"), "invalid-tool-name"],
    [() => store.reorder(id, ["c", "c"]), "invalid-reorder"],
  ];
  for (const [run, code] of refused) expect(run).toThrow(expect.objectContaining({ code }));
  expect(readFileSync(file, "utf8")).toBe(before);
});

test("only tools that come after the first look are new, and those that are gone are forgotten at last", () => {
  const store = new ToolbeltStore(join(temporaryFolder(), "toolbelts.json"));
  // The first look returns nothing although 1990 tools are remembered.
  expect(store.observeTools(many(1990))).toEqual([]);
  expect(store.observeTools(["t0", "new"])).toEqual(["new"]);
  expect(store.observeTools(["t0", "new"])).toEqual([]);
  // Now 1990 + 1 + 20 = 2011 tools are known, 11 above the limit. `t0` is still there, so the 11
  // oldest of those that are gone must go.
  expect(store.observeTools(["t0", ...many(20, "u")])).toHaveLength(20);
  // t1 to t11 had to go for the others.
  expect(store.observeTools(["t0", "t11", "t12"])).toEqual(["t11"]);
});

test("new tools wait for the user's answer while they want to be asked", () => {
  const told: string[][] = [];
  let asks = true;
  const queue = createInstallPromptQueue({ askOnInstall: () => asks, notify: (names) => told.push(names) });
  queue.note(["a", "b"]);
  queue.note(["b", "c"]);
  queue.resolve(["a"]);
  expect(queue.pending()).toEqual(["b", "c"]);
  asks = false;
  queue.note(["d"]);
  // "b" is told only once though it was noted twice, and "d" is neither told nor kept because
  // asking was off.
  expect([queue.pending(), told]).toEqual([[], [["a", "b"], ["c"]]]);
  queue.resolve();
  asks = true;
  // Answering for all clears the queue even while asking is off, so nothing comes back when it is
  // on again.
  expect(queue.pending()).toEqual([]);
});
