/** Reads what a model answered: the calls that can run, and why the others can't. */

import { isDeeper, isRecord, parseJson, type UnknownRecord } from "../../../common/records.ts";
import type { ChatMessage, ModelToolCall } from "../../../common/sessions/chatMessage.ts";

export interface CallIssue {
  /** Null when the call had no name. */
  tool: string | null;
  reason:
    | "unreadable_arguments"
    | "cut_off"
    | "unnamed"
    | "unknown_tool"
    | "invalid_arguments"
    | "unparsed_call_syntax";
}

export interface UnusableCall extends CallIssue {
  /** As it goes back into the conversation: services parse its arguments, so broken ones are left out. */
  wire: ModelToolCall;
}

export interface UsableCall {
  name: string;
  args: UnknownRecord;
  /** As it goes back into the conversation. */
  wire: ModelToolCall;
}

const defaultNames: ReadonlySet<string> = new Set(["run_command"]);
/** JSON that is nested much deeper can be read but not written again, so that the chat could never be sent any more. */
const maxArgumentLevels = 100;
/** Call syntax is looked for at the start of a reply only. */
const syntaxCharacters = 400;
const callSyntax = [
  /^<\/?\|?[\w▁-]*tool[\w▁ -]*calls?[\w▁ -]*\|?>?/i,
  /^\[TOOL_CALLS?\]/i,
  /^<\|python_tag\|>/i,
  /^<\|?(?:im_start|assistant|channel|start_header_id)\|?>/i,
  /^<function[ =]/i,
  /^call:[\w.:-]+\s*[({[]/,
];

export function parseToolCalls(
  reply: Partial<ChatMessage>,
  names: ReadonlySet<string> = defaultNames,
): UsableCall[] {
  const usable = rawCalls(reply)
    .filter((call) => names.has(nameOf(call) ?? ""))
    .flatMap((call, index): UsableCall[] => {
      const name = nameOf(call) as string;
      const args = argumentsOf(call, name);
      return args ? [{ name, args, wire: wireCall(call, name, `call_${index}`) }] : [];
    });
  if (usable.length > 0) return usable;
  const args = parseCommandImitation(replyText(reply) ?? "");
  if (!args) return [];
  const name = "run_command";
  const wire: ModelToolCall = {
    id: "call_imitation",
    type: "function",
    function: { name, arguments: JSON.stringify(args) },
  };
  return [{ name, args, wire }];
}

export function findUnusableCalls(
  reply: Partial<ChatMessage>,
  names: ReadonlySet<string>,
  finishReason?: string | null,
): UnusableCall[] {
  return rawCalls(reply).flatMap((call, index): UnusableCall[] => {
    const tool = nameOf(call);
    const reason = unusableReason(call, names, finishReason);
    if (!reason) return [];
    const sent = wireCall(
      call,
      /^[\w-]{1,64}$/.test(tool ?? "") ? (tool as string) : "unknown",
      `unusable_${index}`,
    );
    const isBroken = readToolArguments(sent.function.arguments) === null;
    const wire = isBroken ? { ...sent, function: { ...sent.function, arguments: "{}" } } : sent;
    return [{ tool, reason, wire }];
  });
}

function unusableReason(
  call: unknown,
  names: ReadonlySet<string>,
  finishReason?: string | null,
): CallIssue["reason"] | null {
  const name = nameOf(call);
  if (isUnreadable(functionOf(call).arguments)) {
    return finishReason === "length" ? "cut_off" : "unreadable_arguments";
  }
  if (name === null) return "unnamed";
  if (!names.has(name)) return "unknown_tool";
  return argumentsOf(call, name) ? null : "invalid_arguments";
}

/** Recognises a reply that is a tool call printed as text, which nobody should have to read. */
export function detectUnparsedCallSyntax(text: string): CallIssue | null {
  const start = text.trimStart().slice(0, syntaxCharacters);
  if (!callSyntax.some((syntax) => syntax.test(start))) return null;
  const tool = /call:([\w.:-]{1,200})\s*[({[]/.exec(text)?.[1] ?? null;
  return { tool, reason: "unparsed_call_syntax" };
}

/** What the model says; null when it says nothing, or not in text. */
export function replyText({ content }: Partial<ChatMessage>): string | null {
  return typeof content === "string" ? content : null;
}

export function replyReasoning({
  reasoning_content,
  reasoning,
  thinking,
}: Partial<ChatMessage>): string | null {
  const text: unknown = reasoning_content ?? reasoning ?? thinking;
  return typeof text === "string" ? text.trim() || null : null;
}

/** A shell command that a model wrote out as text: "call:run_command{…}". */
export function parseCommandImitation(text: string): (UnknownRecord & { command: string }) | null {
  const body = /^call:run_command\{([\s\S]*)\}$/.exec(text.trim())?.[1]?.trim();
  if (body === undefined) return null;
  const value = parseJson(`{${body}}`);
  if (value !== undefined) {
    return isRecord(value) && typeof value.command === "string" ? { ...value, command: value.command } : null;
  }
  const command = /^command\s*:\s*(\S[\s\S]*)$/.exec(body)?.[1];
  return command && hasBalancedBraces(body) ? { command: command.trim() } : null;
}

/** A call's arguments. None at all are as good as an empty record; null can't run. */
export function readToolArguments(value: unknown): UnknownRecord | null {
  if (value === undefined || value === null || (typeof value === "string" && value.trim() === "")) return {};
  const read = typeof value === "string" ? parseJson(value) : value;
  if (read === null) return {};
  return isRecord(read) && !isDeeper(read, maxArgumentLevels) ? read : null;
}

function argumentsOf(call: unknown, name: string): UnknownRecord | null {
  const args = readToolArguments(functionOf(call).arguments);
  return args && (name !== "run_command" || typeof args.command === "string") ? args : null;
}

function rawCalls({ tool_calls }: Partial<ChatMessage>): unknown[] {
  return Array.isArray(tool_calls) ? tool_calls : [];
}

function functionOf(call: unknown): UnknownRecord {
  return isRecord(call) && isRecord(call.function) ? call.function : {};
}

function nameOf(call: unknown): string | null {
  const { name } = functionOf(call);
  return typeof name === "string" && name ? name : null;
}

function wireCall(call: unknown, name: string, idWithout: string): ModelToolCall {
  const sent = isRecord(call) ? call : {};
  const given = functionOf(call).arguments;
  const isGiven = isRecord(given) || (typeof given === "string" && !["", "null"].includes(given.trim()));
  return {
    ...sent,
    id: typeof sent.id === "string" && sent.id ? sent.id : idWithout,
    type: (sent.type as "function") || "function",
    function: { name, arguments: isGiven ? (given as string) : "{}" },
  };
}

function isUnreadable(value: unknown): boolean {
  return typeof value === "string" && value.trim() !== "" && parseJson(value) === undefined;
}

function hasBalancedBraces(text: string): boolean {
  let depth = 0;
  for (const character of text) {
    if (character === "{") depth++;
    else if (character === "}" && --depth < 0) return false;
  }
  return depth === 0;
}
