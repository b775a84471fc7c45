/*
 * Defines a tool that makes several exact replacements in one file within a single call. The
 * arguments go from the path lookup through a check for a stopped turn and a check of the edits to
 * `applyEdits`, which gets them in the order given. Approval is judged apart from that, by
 * `editingVerdict`, from the path and the folders alone.
 */
import { textOf, type UnknownRecord } from "../../../common/records.ts";
import type { ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import { callPath } from "./callFolder.ts";
import { editedPathParameter } from "./editFile.ts";
import {
  applyEdits,
  type EditFields,
  type EditFileOperations,
  maxEdits,
  multiEditInputError,
  multiEditName as name,
  renderEditResult,
} from "./fileEdits.ts";
import { editingVerdict } from "./placeVerdicts.ts";
import { cancelledResult, failedResult } from "./toolResults.ts";

export function createMultiEditTool(files: EditFileOperations = {}): ToolDefinition<EditFields> {
  return {
    name,
    effect: "write",
    description: `Apply up to ${maxEdits} exact-string replacements to one existing file in order. Each old_string must match exactly once against the running buffer. The batch produces one diff and writes only after every replacement passes. Always asks before writing.`,
    parameters: {
      type: "object",
      properties: {
        path: editedPathParameter,
        edits: {
          type: "array",
          minItems: 1,
          maxItems: maxEdits,
          description:
            "Ordered replacements. Each old_string must be present exactly once in the buffer at that step.",
          items: {
            type: "object",
            properties: {
              old_string: {
                type: "string",
                description: "The exact text to replace. It must occur exactly once at this step.",
              },
              new_string: { type: "string", description: "The replacement text." },
            },
            required: ["old_string", "new_string"],
            additionalProperties: false,
          },
        },
      },
      required: ["path", "edits"],
      additionalProperties: false,
    },
    tier: "prompt",
    stop: "cancel",
    classify: editingVerdict,
    // Takes the arguments as they came, so `edits` may not be an array yet and then shows as "?".
    // Three edits give "(3 edits)".
    summarize: ({ path, edits }) =>
      `multi-edit ${textOf(path)} (${Array.isArray(edits) ? edits.length : "?"} edits)`,
    // The order matters: `callPath` comes first so that a cancelled or failed result can still
    // name the file, and what it throws leaves `run` uncaught. The cast of `args.edits` below
    // relies on `multiEditInputError` having refused everything else.
    async run(args, context) {
      const path = callPath(args, context);
      const cancelled = cancelledResult(name, context);
      if (cancelled) return { ...cancelled, path };
      const problem = multiEditInputError(args.edits);
      if (problem) return failedResult(name, problem, { path });
      // Every step must match once, so an edit has no `replace_all` here.
      const edits = (args.edits as UnknownRecord[]).map(({ old_string, new_string }) => ({
        old_string,
        new_string,
      }));
      return applyEdits(name, path, edits, context, files);
    },
    render: renderEditResult,
  };
}
