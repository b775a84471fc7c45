/*
 * Checks how a chat's choices are set, handed from the next chat to a new one, and kept. The
 * sessions underneath are two maps in memory, and a restart makes new choices over the same maps,
 * which shows what was stored and not just held. Storing a model can be made to throw, and what is
 * logged then is collected.
 */
import { expect, it } from "vitest";
import { defaultSessionApproval, makeSessionApproval } from "../approval/sessionApproval.ts";
import { createChatChoices } from "./chatChoices.ts";

function start({ fails = false } = {}) {
  const stored = new Map([["old", "small"]]);
  const folders = new Map<string, string>();
  const sessions = {
    folder: (id: string) => folders.get(id) ?? "",
    setFolder: (id: string, folder: string) => void folders.set(id, folder),
    model: (id: string) => stored.get(id) ?? "",
    setModel(id: string, model: unknown) {
      if (fails) throw new Error("disk full");
      stored.set(id, String(model));
      return String(model);
    },
  };
  const logged: string[] = [];
  const restart = () => createChatChoices({ sessions, log: (text) => void logged.push(text) });
  return { stored, logged, restart, choices: restart() };
}

const nothing = { folder: "", model: "", approval: defaultSessionApproval };

it("what is chosen for the next chat becomes that chat's own, and no other's", () => {
  const { choices, restart } = start();
  const approval = makeSessionApproval("plan");
  choices.set(null, { folder: "/shop", model: "large", approval });
  choices.adopt("new");
  expect(choices.of("new")).toEqual({ folder: "/shop", model: "large", approval });
  expect(choices.of(null)).toEqual(nothing);
  // The restarted choices share nothing but the maps, so adopt must have stored the folder;
  // setting it for the next chat stores nothing.
  expect(restart().of("new").folder).toBe("/shop");
  choices.set("new", { folder: "/site" });
  expect([choices.of(null), choices.of("old")]).toEqual([nothing, { ...nothing, model: "small" }]);
  expect(restart().of("new").folder).toBe("/site");
});

it("accepted edits of the next chat follow its folder; those of a chat stay where they were accepted", () => {
  const { choices } = start();
  const approval = makeSessionApproval("accept-edits", "/shop");
  for (const id of [null, "old"]) choices.set(id, { folder: "/shop", approval });
  // A change of folder makes approvalIn build the approval anew, here for /site; with an empty
  // folder there is nowhere to accept edits, so the default returns.
  expect(choices.set(null, { folder: "/site" }).approval.folder).toBe("/site");
  expect(choices.set(null, { folder: "" }).approval).toEqual(defaultSessionApproval);
  expect(choices.set("old", { folder: "/site" }).approval).toEqual(approval);
});

it("keeps the model with the session, and for this run when that fails", () => {
  const { choices, stored } = start();
  choices.set("old", { model: "large" });
  expect(stored.get("old")).toBe("large");
  const full = start({ fails: true });
  full.choices.set("old", { model: "large" });
  // The choice is held in memory before setModel is tried, so the throw costs only the storing.
  expect(full.choices.of("old").model).toBe("large");
  expect(full.logged.join()).toContain("disk full");
});
