/*
 * Pins down which folder a turn gets and which paths are found in a text. The candidates go
 * through `resolveWorkingFolder` in a fixed order, and its result through `workingFolderView` for
 * tone and sentence. Callbacks stand in for the disk, so that the tests can also tell when it
 * would have been asked.
 */
import { expect, test, vi } from "vitest";
import { tildePath, workingFolderView } from "../../../common/sessions/workingFolder.ts";
import {
  extractPaths,
  firstMentionedPath,
  resolveDraftWorkingFolder,
  resolveToolPath,
  resolveWorkingFolder,
} from "./workingFolder.ts";

// A remembered folder or a title counts only when it doesn't hold the home folder: "/" and "/home"
// both lie around "/home/u", so that no path is left. A chosen "/h" skips that check.
test.each([
  [{ chosen: " /c ", stated: "/s", remembered: "/r" }, "/c", "chosen", "neutral"],
  [{ stated: "/s", remembered: "/r" }, "/s", "stated", "neutral"],
  [{ remembered: "/r", windowTitle: "/w" }, "/r", "remembered", "warn"],
  [{ windowTitle: " /w ", home: "/h" }, "/w", "window", "warn"],
  [{ windowTitle: "app — /w", home: "/h" }, null, "home", "invite"],
  [{ remembered: "/h", windowTitle: "/h", home: "/h/" }, null, "home", "invite"],
  [{ remembered: "/", windowTitle: "/home", home: "/home/u" }, null, "home", "invite"],
  [{ chosen: "/h", home: "/h" }, "/h", "chosen", "neutral"],
  [{ windowTitle: "C:\\w" }, null, "unset", "invite"],
])("%j works in %s", (inputs, path, source, tone) => {
  const folder = resolveWorkingFolder(inputs);
  expect(folder).toMatchObject({ path, source });
  expect(workingFolderView(folder, "/h").tone).toBe(tone);
});

test("a draft names a folder only when it says something", () => {
  const asked: string[] = [];
  const statedDirectory = (draft: string) => {
    asked.push(draft);
    return "/s";
  };
  expect(resolveDraftWorkingFolder({ draft: "  ", statedDirectory }).source).toBe("unset");
  expect(resolveDraftWorkingFolder({ draft: "in /s", statedDirectory, chosen: null }).source).toBe("stated");
  // The blank draft never reaches the callback.
  expect(asked).toEqual(["in /s"]);
});

test("on Windows, neither a window's title nor a pasted address leads to another machine", () => {
  const platform = vi.spyOn(process, "platform", "get").mockReturnValue("win32");
  const exists = vi.fn(() => true);
  expect(resolveWorkingFolder({ windowTitle: "//host/share" }, exists).source).toBe("unset");
  expect(firstMentionedPath("see //host/lib.js", exists, "")).toBeNull();
  // The check for another machine must come before the callback, since a mere look would already
  // go there.
  expect(exists).not.toHaveBeenCalled();
  platform.mockRestore();
});

test("the folder is told in a sentence", () => {
  expect(workingFolderView(resolveWorkingFolder({ remembered: "/h/dev" }), "/h").text).toBe(
    'Working in "~/dev" — carried over from what you did here before. Say where to work if that is wrong.',
  );
  // "/Users/ab" begins with the same letters as the home folder but doesn't lie in it.
  expect([tildePath("/Users/ab", "/Users/a"), tildePath("/Users/a", "/Users/a")]).toEqual(["/Users/ab", "~"]);
});

// Marks at the end of a sentence fall away, so "/a/b!" becomes a second "/a/b" and is dropped. In
// the last row "//" and "/usr/../" both resolve to the root, which never counts.
test.each([
  ["see ~/dev/app.", ["/h/dev/app"]],
  ["(/a/b) and `/c`, /a/b!", ["/a/b", "/c"]],
  ["a/b / ~ x~/y", []],
  ["x(); // a comment /usr/../", []],
])("paths in %j", (text, paths) => {
  expect(extractPaths(text, "/h")).toEqual(paths);
});

test("a relative path needs a folder", () => {
  expect(resolveToolPath("src", { defaultCwd: "/p" })).toBe("/p/src");
  expect(resolveToolPath("/x", {})).toBe("/x");
  expect(resolveToolPath("~/x", { defaultCwd: "/p", home: "/h" })).toBe("/h/x");
  // A tilde means the home folder only before a slash or at the end.
  expect(resolveToolPath("~x", { defaultCwd: "/p", home: "/h" })).toBe("/p/~x");
  expect(() => resolveToolPath("", {})).toThrow('"." is a relative path and there is no working directory');
});
