/** How careful to be with the place that a call reads or lists. */
import { textOf } from "../../../common/records.ts";
import { tildePath } from "../../../common/sessions/workingFolder.ts";
import { cleanText } from "../../../common/text/text.ts";
import type { AssessmentContext, ClassifyResult } from "../../../common/tools/toolAssessment.ts";
import type { ToolArguments } from "../../../common/tools/toolDefinition.ts";
import { realPathOfNearest } from "../../core/files/paths.ts";
import {
  assessPathSensitivity,
  isOutsideRoot,
  listSensitivity,
  pathCheckOptions,
  readSensitivity,
} from "../../safety/paths/sensitivePaths.ts";
import { judgedCallPath } from "./callFolder.ts";

/** Of an argument on an approval card. */
const maxShownCharacters = 160;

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

/**
 * Tells whoever decides where a write really goes: the path as it was given may be too long to show its end. What git
 * keeps in its own folder can make it run programs.
 */
export function writingVerdict(args: ToolArguments, context: AssessmentContext): ClassifyResult {
  const { root = "", home = "" } = context;
  let path: string;
  try {
    path = judgedCallPath(args, context);
  } catch {
    // Without any folder the call will be refused.
    return "safe";
  }
  const real = realPathOfNearest(path) ?? path;
  const target = tildePath(cleanText(real), home);
  if (/[\\/]\.git(?:$|[\\/:])/i.test(real)) {
    const reason = `This changes git's own files, which can make it run programs: ${target}.`;
    return { tier: "danger", danger: true, reason };
  }
  const isOutside = !root || isOutsideRoot(path, { root });
  if (!isOutside && textOf(args.path).length <= maxShownCharacters) return "safe";
  const folder = tildePath(root, home);
  const where = root && isOutside ? `, outside ${folder}, the folder this chat is working in` : "";
  return { tier: "safe", reason: `This writes to ${target}${where}.` };
}

/** An edit that doesn't fit is answered with what the file holds there, so that of a secret it tells as much as a read. */
export function editingVerdict(args: ToolArguments, context: AssessmentContext): ClassifyResult {
  const place = writingVerdict(args, context);
  const secret = assessPathSensitivity(judgedPath(args, context), checkOptions(context));
  if (!secret || (typeof place === "object" && place.danger)) return place;
  const reasons = [
    secret.reason,
    "Editing it may send parts of its contents to the model.",
    typeof place === "object" && place.reason,
  ];
  return { tier: "prompt", sensitive: true, reason: reasons.filter(Boolean).join(" ") };
}

/** A call may work in another folder. What lies there is inside the turn's folder only if that folder is. */
function judgedPath(args: ToolArguments, context: AssessmentContext): string {
  const path = textOf(args.path);
  const { root = "", cwd = root } = context;
  if (cwd === root) return path;
  try {
    return judgedCallPath(args, context);
  } catch {
    // Without any folder the call will be refused.
    return path;
  }
}

function checkOptions(context: AssessmentContext) {
  return { ...pathCheckOptions(context), cwd: context.root };
}
