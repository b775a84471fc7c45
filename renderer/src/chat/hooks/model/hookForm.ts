/** What the user fills in to make or change a hook. */
import type { HookDetail, HookInput, HookSourceView } from "../../../../../common/hooks/hookViews.ts";

export interface HookForm {
  name: string;
  sourceKind: HookSourceView["kind"];
  path: string;
  schedule: string;
  instruction: string;
  shareGlobalApprovals: boolean;
}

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

export const sourceKinds = {
  schedule: { eventType: "schedule.tick", label: "Schedule" },
  "file-created": { eventType: "file.created", label: "File created" },
} as const satisfies Record<HookSourceView["kind"], object>;

export function hookFormOf({ name, source, instruction, execution }: HookDetail): HookForm {
  return {
    ...newHookForm,
    name,
    sourceKind: source.kind,
    ...(source.kind === "file-created" ? { path: source.config.path } : { schedule: source.config.schedule }),
    instruction,
    shareGlobalApprovals: execution.shareGlobalApprovals,
  };
}

/** The folder or the schedule that is meant. */
export function formDetail({ sourceKind, path, schedule }: HookForm): string {
  return (sourceKind === "file-created" ? path : schedule).trim();
}

export function isStepComplete(form: HookForm, step: number): boolean {
  const needed = [form.name, formDetail(form), form.instruction][step];
  return needed === undefined || needed.trim() !== "";
}

export function hookInputOf(form: HookForm): HookInput {
  const { sourceKind: kind, shareGlobalApprovals } = form;
  const detail = formDetail(form);
  return {
    name: form.name.trim(),
    source: {
      kind,
      ...sourceKinds[kind],
      config: kind === "file-created" ? { path: detail } : { schedule: detail },
    },
    instruction: form.instruction.trim(),
    execution: { shareGlobalApprovals, readOnlyAutoRun: true },
  };
}
