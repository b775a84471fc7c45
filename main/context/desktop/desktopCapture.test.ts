/*
 * Exercises the capture helpers of this folder without a real desktop: programs, window sources,
 * images and windows are all handed in as small fakes. The early tests cover the plan of a capture
 * and the reading of the front window from printed text. The later ones follow a title to its
 * window source, a failed match to its reason and wording, and the chat window through hiding and
 * return. Several fakes record calls or put their arguments into their output, so that order and
 * sizes can be compared as plain values.
 */
import { expect, test } from "vitest";
import type { DesktopContext } from "../../../common/sessions/desktopContext.ts";
import { captureAndChat } from "./captureAndChat.ts";
import { capturePlan } from "./capturePlan.ts";
import { createCaptures, matchWindowSource } from "./captures.ts";
import { createFrontWindow } from "./frontWindow.ts";
import { readFrontWindowMac, readFrontWindowRect, readFrontWindowWindows } from "./frontWindowReaders.ts";
import { substitutedMissText, windowMissText } from "./windowMiss.ts";

/**
 * Builds a runner that ignores the program and its arguments, so a test decides only what the
 * system printed, not how it was asked.
 */
const printing = (text: string) => async () => text;

test.each([
  ["text", "rich", [null, "minimal", false]],
  ["context", "minimal", [null, "standard", true]],
  ["window", "minimal", ["window", "standard", true]],
  ["screen", "minimal", ["screen", "minimal", false]],
  ["anything", "anything", ["screen", "standard", true]],
])("a capture of mode %s at level %s", (mode, level, expected) => {
  const plan = capturePlan(mode, { contextLevel: level });
  expect([plan.screenTarget, plan.contextLevel, plan.needsContext]).toEqual(expected);
  // The two fields must agree for every row: only the "text" and "context" modes have a null
  // target, and so need no picture.
  expect(plan.needsScreen).toBe(plan.screenTarget !== null);
});

test("macOS: a refused title is told apart, and a process id is read only when it is wanted", async () => {
  const asked: string[] = [];
  // The script is the second argument, after "-e", hence the skipped first element.
  const run = async (_: string, [, script = ""]: string[]) => {
    asked.push(script);
    // Only the title script holds "title of", so this one query fails while the name still
    // arrives. The number -1719 in the message is what turns the failure into "denied".
    if (script.includes("title of")) throw new Error("System Events got an error: (-1719)");
    return script.includes("unix id") ? " 42\n" : "Editor\n";
  };
  expect(await readFrontWindowMac({}, run)).toEqual({
    frontApp: "Editor",
    windowTitle: "",
    processPath: "",
    pid: "",
    windowTitleUnavailable: "denied",
  });
  // Name and title were asked, and no process id. This has to be checked before the next call,
  // which adds its own scripts to the same list.
  expect(asked).toHaveLength(2);
  // The fake prints " 42\n", so this also shows that the text is trimmed and turned into a number.
  expect((await readFrontWindowMac({ includePid: true }, run)).pid).toBe(42);
});

test.each([
  [
    '{"frontApp":"Code","windowTitle":"a – b","processPath":"C:\\\\x\\\\code.exe","pid":7}',
    ["Code", "a – b", 7],
  ],
  ['{"frontApp":5,"pid":"0"}', ["", "", ""]],
  ["", ["", "", ""]],
  ["null", ["", "", ""]],
])("Windows prints %s", async (printed, expected) => {
  // Fields of the wrong type become "", and so does a process id of "0". Empty output can't be
  // parsed and "null" is no record, so both end as an empty window.
  const { frontApp, windowTitle, pid } = await readFrontWindowWindows(printing(printed));
  expect([frontApp, windowTitle, pid]).toEqual(expected);
});

test.each([
  ["10, -20, 300, 200\n", { x: 10, y: -20, width: 300, height: 200 }],
  ["10, 20, 0, 200", null],
  ["10, 20, 300", null],
  ["10, , 300, 200", null],
  ["", null],
])("a front window's rectangle from %j", async (printed, expected) => {
  // A negative position is kept, since a window may lie left of or above the origin. A zero width,
  // a missing part or a blank part gives null.
  expect(await readFrontWindowRect({ platform: "win32" }, printing(printed))).toEqual(expected);
});

test("a level reads only its fields, and a title that is an existing path tells the folder", async () => {
  const printed = JSON.stringify({
    frontApp: "Terminal",
    windowTitle: "~/work",
    processPath: "C:\\apps\\term.exe",
    pid: 9,
  });
  const front = createFrontWindow({
    platform: "win32",
    home: "/home/ann",
    run: printing(printed),
    // Only the expanded path exists, so appCwd can be filled only if "~" was replaced by the given
    // home first.
    exists: (path) => path === "/home/ann/work",
  });
  const standard = await front.readDesktopContext();
  // The fake prints a path and a process id at every level, so their absence here comes from the
  // level's field list and not from the system.
  expect(standard).toMatchObject({
    windowTitle: "~/work",
    appCwd: "/home/ann/work",
    processPath: "",
    pid: "",
  });
  // The folder is cut by Windows path rules because the platform is "win32", whatever system the
  // test runs on.
  expect(await front.readDesktopContext("rich")).toMatchObject({ installDir: "C:\\apps", pid: 9 });
  expect(await front.readDesktopContext("minimal")).toMatchObject({ frontApp: "", appCwd: "" });
  // A runner that rejects must still lead to an empty context, as readDesktopContext promises
  // never to fail.
  const failing = createFrontWindow({ platform: "win32", run: () => Promise.reject(new Error("no shell")) });
  expect((await failing.readDesktopContext()).frontApp).toBe("");
});

test.each([
  ["Notes", "exact", "Notes"],
  ["Cafe\u0301  bar", "normalized", "Caf\u00e9 bar"],
  ["notes", "partial", "Notes"],
  ["Other", "unmatched", undefined],
  ["\u0007", "unmatched", undefined],
  [" ", "no-title", undefined],
])("the title %j is %s", (title, kind, name) => {
  // The accented name uses one composed character and one space, while the title above has a
  // combining accent and two spaces. They can only meet after normalizing.
  const sources = [{ name: "" }, { name: "Caf\u00e9 bar" }, { name: "Notes" }];
  const match = matchWindowSource(title, sources);
  expect([match.kind, match.source?.name]).toEqual([kind, name]);
});

test("a missed window is told, never replaced by the screen", async () => {
  const picture = (isEmpty: boolean) => ({ isEmpty, size: { width: 2000, height: 1000 } });
  // The single source matches by title but gives an empty picture, which sets "empty" apart from
  // "unmatched".
  const sources = async () => [{ name: "Hidden", thumbnail: async () => picture(true) }];
  const images = {
    fromPng: async () => picture(false),
    // Keeps the asked width, so that the width can be read back from the encoded result.
    resize: async (_: unknown, { width = 0 }) => ({ isEmpty: false, size: { width, height: width / 2 } }),
    toPng: async () => Uint8Array.of(1),
    // The bytes are readable text such as "1600@80", width and quality, in place of a real
    // picture.
    toJpeg: async ({ size }: { size: { width: number } }, quality: number) =>
      Buffer.from(`${size.width}@${quality}`),
  };
  const captures = createCaptures({
    sources,
    images,
    screenSize: () => ({ width: 2000, height: 1000 }),
    platform: "linux",
  });
  // Gives only the reason, which must be told in place of a picture of the screen.
  const reasonOf = async (context: DesktopContext) =>
    (await captures.captureScreenOrWindow("window", context)).miss?.reason;
  expect(await reasonOf({ windowTitle: "Hidden" })).toBe("empty");
  expect(await reasonOf({ windowTitle: "Gone" })).toBe("unmatched");
  expect(await reasonOf({ frontApp: "Mail" })).toBe("no-title");
  expect(await reasonOf({})).toBe("no-front-app");

  // The bytes passed in don't matter: fromPng answers a picture 2000 wide, which is then brought
  // down to the limit of 1600.
  const encoded = await captures.encodeCapture(Uint8Array.of(1), {}, 1600);
  // Takes the part after the comma of each data URL and decodes it back to the fake's text.
  const shown = [encoded?.dataUrl, encoded?.thumbnail].map((url) =>
    Buffer.from(url?.split(",")[1] ?? "", "base64").toString(),
  );
  expect(shown).toEqual(["1600@80", "480@60"]);
  expect(await captures.encodeCapture(null, {}, 1600)).toBeNull();
  const nowhere = createCaptures({
    sources: async () => [],
    images,
    screenSize: () => ({ width: 1, height: 1 }),
    platform: "linux",
  });
  await expect(nowhere.captureScreenPng()).rejects.toThrow("No screen capture source is available");
  expect(windowMissText({ reason: "unmatched", title: 'a "b"', frontApp: "" })).toContain(
    `Couldn't capture the window "a \\"b\\"" — no open window matches its title.`,
  );
  expect(substitutedMissText({ reason: "no-front-app", title: "", frontApp: "" })).toContain(
    "preferred the active window",
  );
});

test("the chat window steps aside for a capture and comes back with the overlay's end or a failure", async () => {
  const happened: string[] = [];
  let closeOverlay = () => {};
  const chat = {
    visible: true,
    destroyed: false,
    hide: () => happened.push("hidden"),
    minimized: false,
    showWithoutFocus: () => happened.push("back"),
    restore: () => happened.push("restored"),
    on() {},
  };
  const overlay = {
    ...chat,
    // Keeps the listener, so the test itself can choose the moment when the overlay ends.
    on: (_: string, listener: () => void) => {
      closeOverlay = listener;
    },
  };
  const ask = (prefill: string, capture: () => Promise<void>) =>
    captureAndChat({
      prefill,
      chat,
      capture,
      getOverlay: () => overlay,
      // The error handler fails as well, and the ask must still resolve to false and bring the
      // chat back.
      onError() {
        throw new Error("also broken");
      },
    });
  expect(await ask(" ", async () => {})).toBe(false);
  // A blank prefill is turned down before the chat window is touched.
  expect(happened).toEqual([]);
  expect(await ask("look", async () => {})).toBe(true);
  // After a successful capture the chat stays hidden until the overlay ends.
  expect(happened).toEqual(["hidden"]);
  closeOverlay();
  expect(happened).toEqual(["hidden", "back"]);
  expect(await ask("look", () => Promise.reject(new Error("no picture")))).toBe(false);
  expect(happened).toEqual(["hidden", "back", "hidden", "back"]);
});
