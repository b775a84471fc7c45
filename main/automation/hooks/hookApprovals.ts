/** Decides the tool calls of a hook's run: by the policy, by what the user allowed this hook for good, else by asking. */
import type { HookApprovalKey } from "../../../common/hooks/hookViews.ts";
import { trimmed } from "../../../common/records.ts";
import type { Assessment } from "../../../common/tools/toolAssessment.ts";
import type { ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import { toolRuleKey } from "../../safety/commands/allowlistRules.ts";
import { alwaysAllowRules } from "../../safety/commands/commandGate.ts";
import { toolVersion } from "../../tools/registry/toolVersion.ts";
import { approvalAnswer, approvalFields } from "../../turn/approval/approvalDecider.ts";
import type { PendingApprovals } from "../../turn/approval/pendingApprovals.ts";
import { decideToolCall } from "../../turn/approval/toolCallDecision.ts";
import type { TurnServices } from "../../turn/runners/turnServices.ts";
import type { ApprovalDecider, DecideRequest } from "../../turn/state/turnRequest.ts";
import type { HookRun } from "./hookDispatcher.ts";
import type { HookStore } from "./hookStore.ts";

export interface HookApprovalOptions {
  services: Pick<TurnServices, "registry" | "settings" | "sessions">;
  store: HookStore;
  approvals: Pick<PendingApprovals, "requestApproval">;
  /** Makes the window that can show the question, without bringing it up. */
  prepareWindow(): void;
  onChange(hookId: string, invocationId: string): void;
}

const maxShapeCharacters = 500;
const unapprovedReason = "This tool has not been approved for unattended use by this hook.";

export function hookApprovalDecider(
  { services, store, approvals, prepareWindow, onChange }: HookApprovalOptions,
  { hook, invocation, signal }: HookRun,
  sessionId: string,
): ApprovalDecider {
  const { id: hookId, name: hookName } = hook;

  function tellStatus(status: "waiting_approval" | "running" | "denied"): void {
    store.updateInvocation(invocation.id, { status });
    onChange(hookId, invocation.id);
  }

  return async (call) => {
    if (signal.aborted) return "deny";
    const { name, args, place, forceApproval } = call;
    const settings = services.settings();
    // The user may have changed this since the run began.
    const isShared = store.get(hookId)?.policy.shareGlobalApprovals === true;
    const registry = services.registry();
    const { verdict, assessment, toolMeta } = decideToolCall({
      call: {
        name,
        args,
        place,
        named: [services.sessions.workspaceDir(sessionId)],
      },
      registry,
      settings: { ...settings, allowlist: isShared ? settings.allowlist : [] },
      grounds: { surface: "hook", consent: { localReads: true } },
      forceApproval,
    });
    if (verdict !== "ask") return verdict;

    const key = hookApprovalKey(call, assessment, registry.get(name));
    if (key) {
      if (!forceApproval && store.matchingApproval(hookId, key)) return "run";
      store.noteApprovalPrompt(hookId, key);
    }
    tellStatus("waiting_approval");
    prepareWindow();
    const decision = await approvals.requestApproval(
      {
        ...approvalFields({ ...call, sessionId }, assessment, toolMeta, []),
        reason: assessment.reason ?? unapprovedReason,
        curatable: key !== null && !assessment.danger,
        hookId,
        hookName,
        hookRevision: invocation.hookRevision,
        hookInvocationId: invocation.id,
        ...(key && { hookApprovalKey: key }),
        unattended: true,
      },
      signal,
    );
    // Stopping the run isn't a refusal.
    if (!signal.aborted) tellStatus(decision.verdict === "run" ? "running" : "denied");
    return approvalAnswer(decision);
  };
}

/** The key by which an approved call is recognised; null for a call that asks each time. */
export function hookApprovalKey(
  call: Pick<DecideRequest, "name" | "args" | "command" | "place">,
  { danger, sensitive }: Pick<Assessment, "danger" | "sensitive">,
  tool: ToolDefinition | undefined,
): HookApprovalKey | null {
  if (!tool) return null;
  // The name alone says nothing of what a call does.
  const isKnownByName = !danger && !sensitive && !tool.approvalShape;
  const shape =
    hookApprovalShape(call, tool) ||
    (isKnownByName ? toolRuleKey(call.name, tool).replace(/^tool:/, "") : "");
  if (!shape || shape.length > maxShapeCharacters) return null;
  // A new version of a tool is approved anew.
  return { shape, tool: call.name, version: toolVersion(tool) };
}

/** Empty for a tool that doesn't tell its calls apart. */
function hookApprovalShape(
  { name, command, args, place }: Pick<DecideRequest, "name" | "command" | "args" | "place">,
  { approvalShape }: ToolDefinition,
): string {
  if (name === "run_command") {
    return alwaysAllowRules(command || trimmed(args.command), place).join(" && ");
  }
  if (typeof approvalShape !== "function") return trimmed(approvalShape);
  try {
    return trimmed(approvalShape(args));
  } catch {
    return "";
  }
}
