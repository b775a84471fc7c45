/*
 * Defines the tool that replaces one string in a file, as a description for the model plus hooks
 * that delegate the work. A call is judged by `editingVerdict`, its path is resolved by
 * `callPath`, and `applyEdits` gets the result, which `renderEditResult` shows.
 */
import { textOf } from "../../../common/records.ts";
import type { ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import { callPath } from "./callFolder.ts";
import {
  applyEdits,
  type EditFields,
  type EditFileOperations,
  editFileName as name,
  renderEditResult,
} from "./fileEdits.ts";
import { editingVerdict } from "./placeVerdicts.ts";

/**
 * The promise about relative paths is kept by `callPath`, so the wording has to change along with
 * it.
 */
export const editedPathParameter = {
  type: "string",
  description: "Absolute path, or relative to the working directory, of the file to edit.",
};

export function createEditFileTool(files: EditFileOperations = {}): ToolDefinition<EditFields> {
  return {
    name,
    effect: "write",
    description:
      "Replace an exact string in an existing file with a new string, and return the diff. `old_string` must match exactly and be unique unless `replace_all` is true. Line endings need not match: write them as \\n and they are translated to whatever the file uses, which the edit preserves. Always asks before writing.",
    parameters: {
      type: "object",
      properties: {
        path: editedPathParameter,
        old_string: {
          type: "string",
          description:
            "The exact text to replace (must exist in the file). Line endings are matched flexibly: \\n also matches a CRLF file.",
        },
        new_string: {
          type: "string",
          description:
            "The text to replace it with. Must differ from old_string. Its line endings are rewritten to the file's own.",
        },
        replace_all: {
          type: "boolean",
          description: "Replace every occurrence instead of requiring a unique match (default false).",
        },
      },
      required: ["path", "old_string", "new_string"],
    },
    tier: "prompt",
    stop: "cancel",
    classify: editingVerdict,
    // Shows the path as the call gave it, unresolved, so a relative path without a folder doesn't
    // throw here.
    summarize: ({ path }) => `edit ${textOf(path)}`,
    // The arguments themselves are the only edit in the list. Being async, it turns a throw from
    // `callPath`, as for a relative path without a folder, into a rejected promise.
    run: async (args, context) => applyEdits(name, callPath(args, context), [args], context, files),
    render: renderEditResult,
  };
}
