/** What the user fills in to make or change a hook. */
import {
  type HookSourceField,
  type HookSourceKind,
  hookSourceHead,
  hookSourceKinds,
} from "../../../../../common/hooks/hookSource.ts";
import type { HookDetail, HookInput } from "../../../../../common/hooks/hookViews.ts";
import { eventDetail } from "./hookWords.ts";

/**
 * Holds a text for every source field, not just for the chosen kind, so switching kinds loses
 * nothing.
 */
export interface HookForm extends Record<HookSourceField, string> {
  name: string;
  sourceKind: HookSourceKind;
  instruction: string;
  shareGlobalApprovals: boolean;
}

/**
 * A step is an index into this list, and isStepComplete lists its needed fields in the same order.
 */
export const hookSteps = ["Event", "Details", "Instruction", "Review"] as const;
export const lastStep = hookSteps.length - 1;

export const newHookForm: HookForm = {
  name: "",
  sourceKind: "schedule",
  path: "",
  schedule: "every 15 minutes",
  instruction: "",
  shareGlobalApprovals: false,
};

/**
 * Starts from the defaults so that the field of the other kind is filled too: a hook on a folder
 * gets its own path and still "every 15 minutes" as its schedule.
 */
export function hookFormOf({ name, source, instruction, execution }: HookDetail): HookForm {
  return {
    ...newHookForm,
    name,
    sourceKind: source.kind,
    [hookSourceKinds[source.kind].field]: eventDetail(source),
    instruction,
    shareGlobalApprovals: execution.shareGlobalApprovals,
  };
}

/** The folder or the schedule that is meant. */
export function formDetail(form: HookForm): string {
  return form[hookSourceKinds[form.sourceKind].field].trim();
}

export function isStepComplete(form: HookForm, step: number): boolean {
  // Review, step 3, lies past the end of this list, so its undefined counts as complete. Spaces
  // alone don't fill a field.
  const needed = [form.name, formDetail(form), form.instruction][step];
  return needed === undefined || needed.trim() !== "";
}

/**
 * Only the field of the chosen kind is sent: with "file-created" and " ~/in " the config is just
 * the path "~/in", and the schedule left in the form is dropped.
 */
export function hookInputOf(form: HookForm): HookInput {
  const { sourceKind: kind, shareGlobalApprovals } = form;
  return {
    name: form.name.trim(),
    source: { ...hookSourceHead(kind), config: { [hookSourceKinds[kind].field]: formDetail(form) } },
    instruction: form.instruction.trim(),
    execution: { shareGlobalApprovals, readOnlyAutoRun: true },
  };
}
