/** A coding agent that runs through a library within the program, where it can ask the user and is checked at each step. */
import {
  maxQuestionCharacters,
  normalizeQuestionRequest,
  type QuestionAnswers,
  type QuestionRequest,
} from "../../../common/jobs/agentQuestion.ts";
import { errorText, isRecord, textOf, trimmed, type UnknownRecord } from "../../../common/records.ts";
import { textUpTo } from "../../../common/text/text.ts";
import type { CapabilityUse } from "../../../common/tools/capability.ts";
import { claudePermissions } from "../../safety/agents/agentPermissionFlags.ts";
import { checkCapabilityUse } from "../../safety/contracts/capabilityContracts.ts";
import { type AgentJobEvent, agentStreamEvents } from "./agentEvents.ts";
import type { FrontierLaunch } from "./frontierLaunch.ts";

export interface RuntimeTask {
  jobId: string;
  launch: FrontierLaunch;
  cwd: string;
  model?: string;
  onEvent(event: AgentJobEvent): void;
}

export interface RunningAgent {
  /** False when nothing with that id waits for an answer. */
  answer(requestId: string, answers: QuestionAnswers): boolean;
  stop(): void;
  /**
   * Settles once the library's messages have ended and open questions are denied. A failure of the
   * library is told as an error event and doesn't reject it.
   */
  done: Promise<void>;
}

export interface AgentRuntime {
  start(task: RuntimeTask): RunningAgent;
}

/** The library's word on one step of the agent. */
export type StepVerdict =
  { behavior: "allow"; updatedInput: UnknownRecord } | { behavior: "deny"; message: string };

export type StepCheck = (
  tool: string,
  input: UnknownRecord,
  call: { signal: AbortSignal; toolUseID?: string; requestId?: string },
) => Promise<StepVerdict>;

/** The one operation of the library that is used. */
export type AgentQuery = (request: {
  prompt: string;
  options: ReturnType<typeof agentSdkOptions>;
}) => AsyncIterable<unknown> & { close?(): void };

const askTool = "AskUserQuestion";
const stoppedText = "The delegated job was stopped.";

interface WaitingQuestion {
  /** As the agent wrote them, in the order of the request. */
  texts: string[];
  input: UnknownRecord;
  settle(verdict: StepVerdict): void;
}

export function createAgentSdkRuntime({ query }: { query?: AgentQuery } = {}): AgentRuntime {
  return {
    start(task) {
      const { jobId, launch, cwd, onEvent } = task;
      const controller = new AbortController();
      const waiting = new Map<string, WaitingQuestion>();
      let running: ReturnType<AgentQuery> | undefined;
      const denyAll = (message: string) => {
        // Each settle deletes its entry during the loop, which a Map allows. No question-resolved
        // event goes out from here.
        for (const { settle } of waiting.values()) settle({ behavior: "deny", message });
      };

      // Stays pending until answer(), the step's own signal or denyAll settles it; the agent waits
      // for the user that long.
      function ask(input: UnknownRecord, id: string, signal: AbortSignal): Promise<StepVerdict> {
        const request = buildQuestionRequest(input, `${jobId}:${id}`);
        if (!request) {
          const message = "Mivo could not normalize Claude's question; the request was denied.";
          return Promise.resolve({ behavior: "deny", message });
        }
        // The id as normalizing returned it, so the map, the events and answer() go by the same
        // one.
        const { requestId } = request;
        // Taken from the raw input, since the request may hold shortened texts and the agent knows
        // only its own.
        const texts = (input.questions as UnknownRecord[]).map(({ question }) => textOf(question));
        return new Promise((resolve) => {
          const settle = (verdict: StepVerdict) => {
            waiting.delete(requestId);
            signal.removeEventListener("abort", abort);
            resolve(verdict);
          };
          const abort = () => {
            const message = "The delegated job was stopped before the question was answered.";
            settle({ behavior: "deny", message });
            onEvent({ type: "question-resolved", requestId });
          };
          // Kept before the event goes out, so a listener that answers at once already finds it.
          waiting.set(requestId, { texts, input, settle });
          signal.addEventListener("abort", abort, { once: true });
          onEvent({ type: "question", request });
        });
      }

      // Decides on a step that the library submits. A breach of the contract is returned as a
      // denial with its reason, not thrown. Without a requestId, the id of the tool use serves for
      // the question.
      const checkStep: StepCheck = async (tool, input, { signal, toolUseID = "", requestId = toolUseID }) => {
        // Must come before the contract check: this tool has no entry in agentToolOperations, so
        // stepUse would throw and the question would be denied.
        if (tool === askTool) return ask(input, requestId, signal);
        try {
          checkCapabilityUse(launch.effectiveContract, {
            ...stepUse(tool, input, cwd),
            baseDestination: cwd,
          });
        } catch (error) {
          return { behavior: "deny", message: errorText(error) };
        }
        onEvent({ type: "tool-call", name: tool, input });
        return { behavior: "allow", updatedInput: input };
      };

      async function run(): Promise<void> {
        try {
          const start = query ?? (await loadQuery());
          // stop() may have come while the library was loading. There was nothing to close then,
          // so the agent must not be started now.
          if (controller.signal.aborted) return;
          running = start({
            prompt: launch.prompt,
            options: agentSdkOptions(task, checkStep, controller),
          });
          for await (const message of running) for (const event of agentStreamEvents(message)) onEvent(event);
        } catch (error) {
          // After stop() an error is taken for a result of the abort and isn't reported.
          if (!controller.signal.aborted) onEvent({ type: "error", message: errorText(error) });
        } finally {
          const isStopped = controller.signal.aborted;
          // However the run ends, a question left open would keep its promise pending for good.
          denyAll(isStopped ? stoppedText : "The delegated job ended before the question was answered.");
        }
      }

      return {
        done: run(),
        answer(requestId, { answers }) {
          const question = waiting.get(requestId);
          if (!question) return false;
          const { texts, input, settle } = question;
          // The agent looks its questions up by its own words, which were shortened for the user.
          const byText = new Map(Object.entries(answers));
          // Pairs each full text with the answer filed under its shortened form. With two
          // questions and one answer, given holds one pair; an empty answer counts as none.
          const given = texts.flatMap((text) => {
            const answer = byText.get(textUpTo(text, maxQuestionCharacters));
            return answer ? [[text, answer] as const] : [];
          });
          // The question stays open here, so a later call with fitting answers can still settle
          // it.
          if (given.length === 0) return false;
          settle({ behavior: "allow", updatedInput: { ...input, answers: Object.fromEntries(given) } });
          onEvent({ type: "question-resolved", requestId });
          return true;
        },
        // The abort comes first: run() then knows that errors are due to the stop, and a library
        // still loading isn't started. A second call finds no questions left to deny.
        stop() {
          controller.abort();
          denyAll(stoppedText);
          try {
            running?.close?.();
          } catch {
            // It has ended by itself.
          }
        },
      };
    },
  };
}

function buildQuestionRequest({ questions }: UnknownRecord, requestId: string): QuestionRequest | null {
  return normalizeQuestionRequest({ requestId, source: "structured", questions });
}

function agentSdkOptions(
  { launch, cwd, model }: RuntimeTask,
  canUseTool: StepCheck,
  abortController: AbortController,
) {
  const { tools, settings, additionalDirectories } = claudePermissions(launch.effectiveContract, cwd);
  return {
    cwd,
    env: launch.env,
    model,
    pathToClaudeCodeExecutable: launch.program,
    // The other modes decide by themselves, and the user would never hear a question.
    permissionMode: "default",
    tools: [...new Set([...tools, askTool])],
    disallowedTools: ["Agent"],
    settingSources: [],
    mcpServers: {},
    strictMcpConfig: true,
    additionalDirectories,
    settings,
    extraArgs: { "safe-mode": null, "disable-slash-commands": null, "no-chrome": null },
    canUseTool,
    abortController,
  };
}

/** What a step of the agent uses of its contract; throws for a tool that no contract covers. */
function stepUse(tool: string, input: UnknownRecord, cwd: string): CapabilityUse {
  // Judged by its address instead of a path. Without a URL the destinations are empty, and the
  // contract check decides on that.
  if (tool === "WebFetch") {
    const url = trimmed(input.url);
    return { operation: "remote.read", destinations: url ? [url] : [], network: true };
  }
  // A plain lookup would find inherited names such as "constructor"; hasOwn leaves those
  // undefined, so they are refused like other unlisted tools.
  const operation = Object.hasOwn(agentToolOperations, tool) ? agentToolOperations[tool] : undefined;
  if (!operation) throw new Error(`Claude tool ${tool} is not part of Mivo's contracted tool set`);
  const { file_path, notebook_path, path, directory, cwd: folder } = input;
  // Tools name their path in different fields, so these are gathered. Read with file_path
  // "/w/a.ts" in "/w" gives ["/w", "/w/a.ts"]; a path equal to cwd is listed once.
  const paths = [file_path, notebook_path, path, directory, folder].map(trimmed).filter(Boolean);
  return { operation, destinations: [...new Set([cwd, ...paths])] };
}

const agentToolOperations: Record<string, string> = {
  Read: "filesystem.read",
  Glob: "filesystem.read",
  Grep: "filesystem.read",
  Edit: "filesystem.write",
  Write: "filesystem.write",
  NotebookEdit: "filesystem.write",
  Bash: "process.execute",
};

/** Not part of the program: it brings a coding agent of its own along, so whoever wants it installs it beside. */
async function loadQuery(): Promise<AgentQuery> {
  // Typed as string, not as the literal, so TypeScript doesn't look for a package that may not be
  // installed.
  const library: string = "@anthropic-ai/claude-agent-sdk";
  const loaded: unknown = await import(library).catch((error) => {
    throw new Error(`the agent library ${library} isn't installed: ${errorText(error)}`);
  });
  if (!isRecord(loaded) || typeof loaded.query !== "function") throw new Error(`${library} has no query`);
  return loaded.query as AgentQuery;
}
