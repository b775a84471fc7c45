/** How careful to be with the place that a call reads or lists. */
import { textOf } from "../../common/records.ts";
import type { AssessmentContext, ClassifyResult } from "../../common/toolAssessment.ts";
import type { ToolArguments } from "../../common/toolDefinition.ts";
import { listSensitivity, pathCheckOptions, readSensitivity } from "../safety/sensitivePaths.ts";
import { callPath } from "./callFolder.ts";

/** `what` says what the call does with it: "Reading it". */
export function readingVerdict(
  args: ToolArguments,
  context: AssessmentContext,
  what: string,
): ClassifyResult {
  return readSensitivity(judgedPath(args, context), { ...checkOptions(context), what });
}

export function listingVerdict(
  args: ToolArguments,
  context: AssessmentContext,
  what: string,
): ClassifyResult {
  return listSensitivity(judgedPath(args, context), { ...checkOptions(context), what });
}

/** A call may bring a folder of its own. What lies there is inside the turn's folder only if that folder is. */
function judgedPath(args: ToolArguments, { root }: AssessmentContext): string {
  const path = textOf(args.path);
  if (!textOf(args.cwd).trim()) return path;
  try {
    return callPath(args, { defaultCwd: root });
  } catch {
    // Without any folder the call will be refused.
    return path;
  }
}

function checkOptions(context: AssessmentContext) {
  return { ...pathCheckOptions(context), cwd: context.root };
}
