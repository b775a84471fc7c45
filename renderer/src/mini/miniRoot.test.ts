import { beforeEach, expect, test } from "vitest";
import { type Answers, fakeMain } from "../../../testing/fakeMain.ts";
import { createMiniRoot, type MiniRoot, statusLine } from "./miniRoot.ts";

const settled = () => new Promise((done) => setTimeout(done, 0));
const ready = {
  configured: true,
  busy: false,
  state: "idle",
  needsApproval: false,
  prefill: "",
  prefillKey: "",
};
const draft = { text: "File ", prefillKey: "td_1", inputRange: { start: 5, end: 5 } };

let answers: Answers;
let main: ReturnType<typeof fakeMain>;
let root: MiniRoot;
let line: { text: string; selection: number[] };

beforeEach(async () => {
  answers = {
    miniBootstrap: () => ready,
    miniSubmit: () => ({ ok: true, busy: false }),
    startBackground: () => ({ ok: true }),
  };
  main = fakeMain(answers);
  line = { text: "", selection: [] };
  root = createMiniRoot(main.api, {
    read: () => line.text,
    write: (text) => void Object.assign(line, { text }),
    focus() {},
    select: (...selection) => void Object.assign(line, { selection }),
  });
  root.start();
  await settled();
});

const status = () => statusLine(root.store.get());

test("a message goes to the chat, or beside it while that works", async () => {
  line.text = " tidy up ";
  await root.send({ separately: false });
  expect(main.called("miniSubmit")).toEqual([["tidy up", undefined]]);
  expect([line.text, status()]).toEqual(["", "Ready"]);

  main.busy("a", "running");
  line.text = "next";
  await root.send({ separately: false });
  expect([line.text, status()]).toEqual([
    "next",
    "Current task is working · Shift+Enter runs this separately",
  ]);
  await root.send({ separately: true });
  expect(main.called("startBackground")).toEqual([["next", undefined]]);
  expect([line.text, status()]).toEqual(["", "Running separately in the background"]);

  main.busy("a", "idle");
  answers.miniSubmit = () => Promise.reject(new Error("The disk is full."));
  line.text = "again";
  await root.send({ separately: false });
  expect([line.text, status()]).toEqual(["again", "Task failed"]);
});

test("a trigger's draft is sent as it stands, once, and says what it lacks", async () => {
  main.send("onMiniPrefill", draft);
  expect(line).toEqual({ text: "File ", selection: [5, 5] });
  answers.miniSubmit = () => ({ ok: false, busy: false, error: "input-required" });
  await root.send({ separately: false });
  expect([line.text, status()]).toEqual(["File ", "Add the required one-line input before sending"]);
  answers.miniSubmit = () => settled().then(() => ({ ok: true, busy: false }));
  line.text = "File a crash";
  await Promise.all([root.send({ separately: false }), root.send({ separately: false })]);
  expect(main.called("miniSubmit").slice(1)).toEqual([["File a crash", "td_1"]]);
  expect(line.text).toBe("");
});

test.each([
  ["expired", "File a cr"],
  ["replaced", ""],
])("after a draft has %s the line holds %j", (end, text) => {
  main.send("onMiniPrefill", draft);
  line.text = "File a cr";
  main.send("onTriggerDraftResolved", { token: "td_1", status: end });
  expect(line.text).toBe(text);
});

test("an answer from before an event is out of date", async () => {
  answers.miniBootstrap = () => ({ ...ready, prefill: "Old ", prefillKey: "td_0", inputRange: null });
  const refreshed = root.refresh();
  main.send("onMiniPrefill", draft);
  main.approval({ id: "ap" });
  await refreshed;
  expect([line.text, status()]).toEqual(["File ", "Approval needed in full view"]);
  main.busy("a", "running");
  await root.refresh();
  expect(root.store.get()).toMatchObject({ busy: true, needsApproval: true });
});

test("what the user writes is kept for the chat window, a trigger's own text isn't", async () => {
  line.text = "half a thought";
  root.keepLine();
  main.send("onMiniPrefill", draft);
  line.text = "File a leak";
  root.keepLine();
  expect(main.called("keepMiniLine")).toEqual([["half a thought"], [""], ["File a leak"]]);
});
