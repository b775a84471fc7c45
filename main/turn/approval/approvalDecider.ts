/** Decides tool calls: by the policy, by what the user refused before, and else by asking. */
import { createHash } from "node:crypto";
import { textOf, type UnknownRecord } from "../../../common/records.ts";
import { canonicalJson } from "../../../common/text/canonicalJson.ts";
import { containsSecret } from "../../../common/text/redaction.ts";
import { reportAspectId } from "../../../common/tools/reportAspects.ts";
import type { Assessment } from "../../../common/tools/toolAssessment.ts";
import type { ToolArguments } from "../../../common/tools/toolDefinition.ts";
import type { ToolDescription, ToolRegistry } from "../../../common/tools/toolRegistry.ts";
import { isFolderRule, toolRuleKey } from "../../safety/commands/allowlistRules.ts";
import { readConsent } from "../../safety/commands/commandClassification.ts";
import { alwaysAllowRules } from "../../safety/commands/commandGate.ts";
import { proposedDiff } from "../../tools/files/fileEdits.ts";
import { attempt } from "../state/attempt.ts";
import type { DecideRequest } from "../state/turnRequest.ts";
import type { PolicyRule, PolicyVerdict } from "./approvalPolicy.ts";
import { clippedText, longArguments, previewArguments } from "./argumentPreview.ts";
import type { DenialMemory } from "./denialMemory.ts";
import type { ApprovalDecision, ApprovalFields } from "./pendingApprovals.ts";
import type { SessionApproval } from "./sessionApproval.ts";
import {
  type ApprovalGrounds,
  type ApprovalSettings,
  decideBackgroundCall,
  decideToolCall,
  type ToolCallDecision,
} from "./toolCallDecision.ts";

const refusedBefore =
  "it was refused earlier in this chat, so it is refused again without asking; a new chat asks again";

/**
 * The registry and the settings are read through functions at each decision, so a rule saved by
 * one answer can count for the next call.
 */
export interface ApprovalDeciderOptions {
  /** The tools in force at each decision. */
  registry(): ToolRegistry;
  loadSettings(): ApprovalSettings;
  /**
   * Gets just the rules that one answer adds, not the whole list.
   */
  saveAllowlist(rules: string[]): void;
  envAuto(): boolean;
  log(text: string): void;
  /** Telemetry; its failures are its own. */
  record(event: string, fields: UnknownRecord): void;
  denials: DenialMemory;
  /** The calls that were refused in a stored session. */
  deniedApprovals(sessionId: string): string[];
  /** Stores it; the decider goes on when that fails. */
  rememberDeniedApproval(sessionId: string, key: string): void;
  showApprovalSurface(): void;
  requestApproval(fields: ApprovalFields, signal?: AbortSignal): Promise<ApprovalDecision>;
}

/**
 * The trace callback is left out because decideChatToolCall takes it off the request and hands it
 * over as `onAsk`; `props` is declared again to make it optional.
 */
export interface InteractiveCall extends Omit<DecideRequest, "traceApprovalRequested" | "props"> {
  /**
   * Without one, refusals are neither looked up nor remembered.
   */
  sessionId?: string;
  named?: string[];
  sessionApproval?: SessionApproval | null;
  /** For telemetry. */
  props?: UnknownRecord;
  signal?: AbortSignal;
  /** Default the desktop. */
  grounds?: ApprovalGrounds;
}

/** A call that nobody can be asked about. Its grounds are those of background work, if it has no others. */
export type UnattendedCall = Pick<
  InteractiveCall,
  "name" | "args" | "place" | "named" | "sessionApproval" | "forceApproval" | "grounds"
>;

export interface ApprovalDeciderService {
  /** The verdict for a turn whose user is there. */
  interactiveDecide(call: InteractiveCall, onAsk?: (assessment: Assessment) => void): Promise<unknown>;
  /**
   * Answers at once, and has no part in telemetry or in the memory of refusals.
   */
  backgroundDecide(call: UnattendedCall): PolicyVerdict;
}

export function createApprovalDecider(options: ApprovalDeciderOptions): ApprovalDeciderService {
  const { record, denials, log } = options;

  // A session's stored refusals are loaded when it first comes to a question. Without that, the
  // memory would know nothing of them after a restart.
  function hasRefused(sessionId: string, call: InteractiveCall): boolean {
    if (!denials.seeded(sessionId)) denials.seed(sessionId, options.deniedApprovals(sessionId));
    return denials.has(sessionId, deniedCall(call));
  }

  // Puts the question and acts on the answer. If requestApproval rejects, so does this, and
  // nothing is remembered or saved.
  async function ask(
    call: InteractiveCall,
    { assessment, toolMeta }: ToolCallDecision,
    onAsk?: (assessment: Assessment) => void,
  ): Promise<unknown> {
    const { name: tool, sessionId, props = {} } = call;
    const { danger } = assessment;
    // Earlier refusals count only here, after the policy has said "ask": a call that a new rule
    // lets run does run, though it was refused before.
    if (sessionId && hasRefused(sessionId, call)) {
      record("command_decided", { tool, danger, verdict: "deny", always: false, ...props });
      return { verdict: "deny", source: "session", reason: refusedBefore };
    }
    options.showApprovalSurface();
    // The turn hears of the question before the wait for its answer begins.
    onAsk?.(assessment);
    const rules = standingRules(call, toolMeta);
    // For a danger the card gets no rules and so offers no "always". The answer may still say it,
    // which is why `danger` is checked again before rules are saved.
    const fields = approvalFields(call, assessment, toolMeta, danger ? [] : rules);
    const decision = await options.requestApproval(fields, call.signal);
    const { verdict, always = false } = decision;
    const aspect = verdict === "report" ? reportAspectId(decision.aspect) : null;
    // `props` comes last, so a field of the same name there replaces one of these.
    record("command_decided", { tool, danger, verdict, always, ...(aspect && { aspect }), ...props });
    // Only a person's own refusal is kept. After a denial with another source, or with none, the
    // same call can be asked about again.
    if (verdict === "deny" && decision.source === "human" && sessionId) {
      const key = denials.remember(sessionId, deniedCall(call));
      // A command with a secret is only remembered until the program ends.
      if (key && !containsSecret(key)) {
        attempt(log, "denied call not stored", () => options.rememberDeniedApproval(sessionId, key));
      }
    }
    if (verdict === "run" && always && !danger && rules.length > 0) {
      attempt(log, "rules not saved", () => options.saveAllowlist(rules));
    }
    return approvalAnswer(decision);
  }

  function policyDeny(call: InteractiveCall, { assessment, via, reason }: ToolCallDecision): unknown {
    const { name: tool, props = {} } = call;
    const { danger } = assessment;
    const source = via === "session" ? "session" : "policy";
    // `source` stands after `props`, so the record says who denied even when the props have a
    // source of their own.
    record("command_decided", { tool, danger, verdict: "deny", always: false, ...props, source });
    return { verdict: "deny", source, reason: reason ?? "The approval policy denied this call." };
  }

  function autoRan({ name: tool, props = {} }: InteractiveCall, via: PolicyRule): void {
    record(autoEvent(via), { tool, ...props, ...(via === "session" && { source: "session" }) });
  }

  async function routeApprovalVerdict(
    call: InteractiveCall,
    decision: ToolCallDecision,
    onAsk?: (assessment: Assessment) => void,
  ): Promise<unknown> {
    const { verdict, via } = decision;
    if (verdict === "ask") return ask(call, decision, onAsk);
    if (verdict === "deny") return policyDeny(call, decision);
    autoRan(call, via);
    return autoAnswer(via);
  }

  return {
    async interactiveDecide(call, onAsk) {
      const { name: tool, args, place, named, sessionApproval, forceApproval } = call;
      const settings = options.loadSettings();
      const decision = decideToolCall({
        call: { name: tool, args, place, named, sessionApproval },
        registry: options.registry(),
        settings,
        grounds: call.grounds,
        envAuto: options.envAuto(),
        forceApproval,
      });
      return routeApprovalVerdict(call, decision, onAsk);
    },
    // Unlike interactiveDecide, this passes on neither envAuto nor the settings as a whole, only
    // the allowlist and the consent to network reads.
    backgroundDecide({ name, args, place, named, sessionApproval, forceApproval, grounds }) {
      const { allowlist, allowNetworkReads } = options.loadSettings();
      const call = { name, args, place, named, sessionApproval };
      const consent = readConsent({ allowNetworkReads });
      return decideBackgroundCall({
        call,
        registry: options.registry(),
        allowlist,
        consent,
        grounds,
        forceApproval,
      });
    },
  };
}

/** The session in which a user can be asked. */
export type AskingSession = Pick<
  InteractiveCall,
  "sessionId" | "named" | "sessionApproval" | "props" | "signal" | "grounds"
>;

/** A turn's question to the decider, with a word to the turn when the user is asked. */
export function decideChatToolCall(
  decider: ApprovalDeciderService,
  { traceApprovalRequested, ...call }: DecideRequest,
  session: AskingSession,
): Promise<unknown> {
  // Where both have a field, the session's wins over the call's. `props` is merged by hand, as the
  // spread alone would drop the call's props for the session's.
  return decider.interactiveDecide(
    { ...call, ...session, props: { ...call.props, ...session.props } },
    ({ tier, danger, reason, readOnly, reachesNetwork, trust }) => {
      // Only these six fields are traced; the tool's name and the summary, among others, are left
      // out.
      const assessment = { tier, danger, reason, readOnly, reachesNetwork, trust };
      traceApprovalRequested({ modality: session.grounds?.surface ?? "desktop", assessment });
    },
  );
}

/** The turn notes who decided when that wasn't the policy. */
function autoAnswer(via: PolicyRule): unknown {
  return via === "session" ? { verdict: "run", source: "session" } : "run";
}

function autoEvent(via: PolicyRule): string {
  // A safe tier, a tool rule and the session's approval all end up as plain "command_auto".
  if (via === "read") return "command_auto_read";
  return via === "blanket" ? "command_auto_approved" : "command_auto";
}

/** Without a command, the summary names too little: one refused edit must not stand for all edits of its file. */
function deniedCall({ name, args, command, summary, place }: InteractiveCall) {
  // Two edits of one file can share the summary "edit a" and differ only in new_string; the digest
  // gives them different keys, while the same edit again gets the same key. An empty command is
  // treated like a missing one.
  return { tool: name, command: command || `${summary} ${argumentsDigest(args)}`, cwd: place.cwd };
}

function argumentsDigest(args: ToolArguments): string {
  // Canonical JSON keeps the order of the arguments from mattering. Sixteen hex digits are 64
  // bits, plenty to tell a session's calls apart, and the text of an edit stays out of the key.
  return createHash("sha256").update(canonicalJson(args)).digest("hex").slice(0, 16);
}

/** The user's word as turns are told it. */
export function approvalAnswer({ verdict, aspect }: ApprovalDecision): unknown {
  // A report whose aspect isn't known is passed on as the bare verdict.
  const reported = verdict === "report" ? reportAspectId(aspect) : null;
  return reported ? { verdict, aspect: reported } : verdict;
}

/** What "always" would add to the user's rules. */
function standingRules(
  { name, command, place }: InteractiveCall,
  toolMeta: ToolDescription | null,
): string[] {
  // Commands get rules made from their text and place, since a rule for the tool's name would
  // cover every command.
  if (name === "run_command") return alwaysAllowRules(command ?? "", place);
  const rule = toolRuleKey(name, toolMeta);
  return rule ? [rule] : [];
}

/** What the user is shown of a call. The rules are those that "always" would add. */
export function approvalFields(
  { name, args, command, place, summary, sessionId }: InteractiveCall,
  { tier, danger, reason }: Assessment,
  toolMeta: ToolDescription | null,
  rules: readonly string[],
): ApprovalFields {
  const shell = toolMeta?.shell === true;
  const diff = proposedDiff(name, args);
  // Names the arguments that the card shows elsewhere. For an edit_file of a.py with a diff and
  // the summary "edit a.py", that takes out old_string, new_string and path, and leaves
  // replace_all.
  const told = [
    ...(shell ? ["command"] : []),
    ...(diff ? ["old_string", "new_string", "edits"] : []),
    // A long path is cut in the summary.
    ...(diff && summary.includes(textOf(args.path)) ? ["path"] : []),
  ];
  // Long arguments get a field of their own, so their names are also left out of the preview
  // below; otherwise they would be shown twice.
  const texts = longArguments(args, { omit: told });
  // `every` is true for an empty list, hence the check of the length. If even one rule isn't bound
  // to a folder, the scope is "command".
  const inFolder = name === "run_command" && rules.length > 0 && rules.every(isFolderRule);
  return {
    sessionId: sessionId ?? null,
    command,
    summary,
    shell,
    arguments: previewArguments(args, { omit: [...told, ...texts.map(({ name }) => name)] }),
    ...(diff && { diff: clippedText(diff) }),
    ...(texts.length > 0 && { texts }),
    ...(place.cwd && { cwd: place.cwd }),
    tool: name,
    tier,
    danger,
    reason,
    allowlistAction: rules.length > 0,
    curatable: rules.length > 0,
    curateScope: inFolder ? "folder" : "command",
    cost: toolMeta?.cost ?? "moderate",
  };
}
