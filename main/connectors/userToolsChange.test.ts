import { expect, test } from "vitest";
import { parseUserTools } from "./userTools.ts";
import { changeUserTools } from "./userToolsChange.ts";

test("a change leaves all else that the user wrote as it is", () => {
  const broken = { name: "Bad Name", command: "x" };
  const own = [broken, { name: "disk", command: "df", note: "mine" }, { name: "old", command: "true" }];
  const change = {
    added: [
      { name: "disk", command: "other" },
      { name: "ports", command: "ss" },
      { name: "grep", command: "x" },
    ],
    removed: ["old"],
    enabled: { disk: false },
  };
  const { tools, errors } = changeUserTools(own, change, (value) =>
    parseUserTools(value, { reserved: ["grep"] }),
  );
  expect(tools).toEqual([
    broken,
    { name: "disk", command: "df", note: "mine", enabled: false },
    expect.objectContaining({ name: "ports", command: "ss" }),
  ]);
  expect(errors).toEqual([expect.stringContaining("Bad Name"), "grep: name is reserved by a built-in tool"]);
});
