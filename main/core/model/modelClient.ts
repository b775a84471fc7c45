/** The program's only client of the hosted model service. */
import { isRecord, type UnknownRecord } from "../../../common/records.ts";
import type {
  ChatMessage,
  ContextWindowInfo,
  FunctionSpec,
  TimingRecord,
  ToolChoice,
  UsageRecord,
} from "../../../common/sessions/chatMessage.ts";
import { defaultModel } from "../../../common/settings/modelLevels.ts";
import { type HttpFetch, pooledFetch, safeHeaders } from "../http/httpPool.ts";
import { readBeginning } from "../http/responseBody.ts";
import { contextWindow, fallbackContextWindow, setContextWindow } from "./contextWindow.ts";
import { committedTokens, fitMessages } from "./fitMessages.ts";
import { appendModelDebugLog } from "./modelDebugLog.ts";
import { learnLimits, limitsOf, type ModelLimits, suspectedLimits } from "./modelLimits.ts";
import type { ModelRoute } from "./modelRoutes.ts";
import { hasStatus } from "./modelServiceError.ts";
import {
  checkBodySize,
  defaultMaxTokens,
  maxTokensFor,
  maxUsedWindow,
  NoOutputBudgetError,
} from "./requestBudget.ts";
import { type RequestSender, requestSender, type SenderOptions } from "./requestSender.ts";
import { estimateRequest, imagesOf } from "./requestSize.ts";
import type { RetryNotice } from "./retries.ts";
import { fetchServedModelIds, probeContextWindow, serviceRoot, withTimeout } from "./serviceProbes.ts";
import { cleanTiming, finishReasonOf, parseUsage } from "./usage.ts";

export interface ModelClientOptions extends SenderOptions {
  baseUrl?: string;
  apiKey?: string;
  model?: string;
  /** Folder of the debug log; none when empty. */
  traceDir?: string;
  allowModelTraining?: boolean;
  reasoning?: boolean;
  routes?: readonly ModelRoute[];
  env?: NodeJS.ProcessEnv;
}

export interface SentRequest {
  messages: ChatMessage[];
  tools: FunctionSpec[];
  toolChoice: ToolChoice | null;
}

export interface ChatOptions {
  signal?: AbortSignal;
  toolChoice?: ToolChoice;
  model?: string;
  /** What the user said last, which is shortened last; when left out, the last message in the user's name. */
  asked?: ChatMessage;
  /** Further fields of the request; `max_tokens`, `temperature` and `model` are looked at. */
  request?: UnknownRecord;
  privacy?: string;
  onRequest?: (request: SentRequest) => void;
  onUsage?: (usage: UsageRecord & { model: string }) => void;
  onFinish?: (reason: string | null) => void;
  onRetry?: (notice: RetryNotice) => void;
  onTiming?: (timing: TimingRecord) => void;
}

/** Which model is asked, and where. */
interface ModelTarget {
  route: ModelRoute | null;
  wireModel: string;
  /** What is learned about the model stands under it. */
  key: string;
}

interface FittedRequest {
  messages: ChatMessage[];
  tools: readonly FunctionSpec[];
  maxTokens: number;
  window: number;
  /** What the messages and tools take by our count. */
  tokens: number;
}

export class ModelClient {
  readonly baseUrl: string;
  readonly apiKey: string;
  readonly model: string;
  readonly traceDir: string;
  readonly allowModelTraining: boolean;
  readonly reasoning: boolean;
  readonly routes: readonly ModelRoute[];
  readonly #fetch: HttpFetch;
  readonly #now: () => number;
  readonly #send: RequestSender;
  #served: string[] = [];
  #warming: Promise<void> | null = null;
  #refreshingCapabilities: Promise<ContextWindowInfo | null> | null = null;
  #refreshingModels: Promise<string[]> | null = null;
  readonly #routeWindows = new Map<string, number>();
  readonly #probingRoutes = new Set<string>();

  constructor(options: ModelClientOptions = {}) {
    const { env = process.env } = options;
    const root = serviceRoot(options.baseUrl || env.MORVANE_BASE_URL || "");
    this.baseUrl = root && `${root}/v1`;
    this.apiKey = options.apiKey || env.MORVANE_API_KEY || "";
    this.model = options.model || env.MORVANE_MODEL || defaultModel;
    this.traceDir = options.traceDir || env.MORVANE_TRACE_DIR || "";
    this.allowModelTraining = options.allowModelTraining === true;
    this.reasoning = options.reasoning !== false;
    this.routes = (options.routes ?? []).filter(({ id, baseUrl }) => id && baseUrl);
    this.#fetch = options.fetchFn ?? pooledFetch;
    this.#now = options.now ?? Date.now;
    this.#send = requestSender(options);
  }

  get configured(): boolean {
    return this.baseUrl !== "" && this.apiKey !== "";
  }

  defaultModel(): string {
    return this.model;
  }

  servedModels(): string[] {
    return this.#served;
  }

  /** The model's next message. */
  async chat(
    messages: readonly ChatMessage[],
    tools: readonly FunctionSpec[] = [],
    options: ChatOptions = {},
  ): Promise<ChatMessage> {
    if (!this.configured) throw new Error("MORVANE_BASE_URL / MORVANE_API_KEY not configured");
    const target = this.#targetOf(options);
    const limits = limitsOf(target.key);
    const first = this.#fit(messages, tools, options, target, limits);
    try {
      return await this.#ask(first, target, options);
    } catch (error) {
      for (const suspected of suspectedLimits(error, first, limits)) {
        try {
          const second = this.#fit(messages, tools, options, target, suspected);
          const reply = await this.#ask(second, target, options);
          learnLimits(target.key, suspected);
          return reply;
        } catch (again) {
          // So little may leave no room beside the tools.
          if (!hasStatus(again, 400, 413, 422) && !(again instanceof NoOutputBudgetError)) throw again;
        }
      }
      throw error;
    }
  }

  /** The context window that a chat with these options is fitted into. */
  windowOf(options: Pick<ChatOptions, "model" | "request"> = {}): number {
    const target = this.#targetOf(options);
    return Math.floor(this.#fullWindow(target) * limitsOf(target.key).windowShare);
  }

  #targetOf({ model: chosen, request = {} }: Pick<ChatOptions, "model" | "request">): ModelTarget {
    const model = chosen || (typeof request.model === "string" && request.model) || this.model;
    const route = this.routes.find(({ id }) => id === model) ?? null;
    const wireModel = route?.wireModel || model;
    const key = JSON.stringify([route?.baseUrl ?? this.baseUrl, wireModel, route?.variant]);
    return { route, wireModel, key };
  }

  #fullWindow({ route, wireModel, key }: ModelTarget): number {
    return Math.min(maxUsedWindow, route ? this.#routeWindow(route, wireModel, key) : contextWindow());
  }

  /** The request as the model can take it. */
  #fit(
    messages: readonly ChatMessage[],
    tools: readonly FunctionSpec[],
    { request = {}, asked }: ChatOptions,
    target: ModelTarget,
    { windowShare, refusedMaxTokens }: ModelLimits,
  ): FittedRequest {
    const window = Math.floor(this.#fullWindow(target) * windowShare);
    const answerTokens =
      Number(request.max_tokens) >= refusedMaxTokens ? defaultMaxTokens : request.max_tokens;
    const maxTokens = maxTokensFor(answerTokens, committedTokens(messages, tools), window);
    const fitted = fitMessages(messages, maxTokens, window, tools, asked);
    return { messages: fitted, tools, maxTokens, window, tokens: estimateRequest(fitted, tools) };
  }

  async #ask(
    { messages, tools, maxTokens }: FittedRequest,
    { route, wireModel }: ModelTarget,
    options: ChatOptions,
  ): Promise<ChatMessage> {
    const { request = {} } = options;
    const toolChoice = tools.length > 0 ? (options.toolChoice ?? null) : null;
    const body = {
      ...request,
      model: wireModel,
      max_tokens: maxTokens,
      temperature: typeof request.temperature === "number" ? request.temperature : 0,
      messages,
      ...(!this.reasoning && {
        chat_template_kwargs: {
          ...(isRecord(request.chat_template_kwargs) ? request.chat_template_kwargs : {}),
          enable_thinking: false,
        },
      }),
      tools: tools.length > 0 ? tools : undefined,
      tool_choice: toolChoice ?? undefined,
    };
    const text = wellFormedJson(body);
    const images = messages.flatMap(imagesOf);
    checkBodySize(
      Buffer.byteLength(text),
      images.length > 0 ? Buffer.byteLength(JSON.stringify(images)) : 0,
      images.length,
    );

    options.onRequest?.({ messages, tools: [...tools], toolChoice });
    const startedAt = this.#now();
    const { json, timing } = await this.#send({
      url: route ? `${route.baseUrl}/v1/chat/completions` : `${this.baseUrl}/chat/completions`,
      apiKey: this.apiKey,
      headers: {
        ...(!this.allowModelTraining && { "X-Morvane-No-Train": "1" }),
        ...(options.privacy && { "X-Morvane-Privacy": options.privacy }),
        ...(route?.variant && { "X-Morvane-Variant": route.variant }),
      },
      body: text,
      signal: options.signal,
      onRetry: options.onRetry,
    });
    options.onTiming?.(cleanTiming(timing));
    const reply: UnknownRecord = isRecord(json) ? json : {};
    options.onUsage?.({ ...parseUsage(reply.usage), model: wireModel });
    options.onFinish?.(finishReasonOf(reply));
    appendModelDebugLog(this.traceDir, { startedAt, request: body, response: json }, this.#now());
    const choice: unknown = Array.isArray(reply.choices) ? reply.choices[0] : null;
    const message = isRecord(choice) ? choice.message : null;
    if (!isRecord(message)) throw new Error("morvane: response had no choices[0].message");
    return message as unknown as ChatMessage;
  }

  /** Opens the connection before the user's first request needs it. */
  warm(signal?: AbortSignal): Promise<void> {
    if (!this.configured || signal?.aborted) return Promise.resolve();
    this.#warming ??= this.#knock(signal).finally(() => {
      this.#warming = null;
    });
    return this.#warming;
  }

  /** Learns the model's context window; once known, it isn't asked again. */
  refreshCapabilities(): Promise<ContextWindowInfo | null> {
    if (!this.configured) return Promise.resolve(null);
    this.#refreshingCapabilities ??= probeContextWindow({
      ...this.#question(),
      model: this.model,
      now: this.#now,
    }).then((info) => {
      if (info) setContextWindow(info);
      else this.#refreshingCapabilities = null;
      return info;
    });
    return this.#refreshingCapabilities;
  }

  /** Asks which models are served; the last known list stays when there is no answer. */
  refreshServedModels(): Promise<string[]> {
    if (!this.configured) return Promise.resolve(this.#served);
    this.#refreshingModels ??= fetchServedModelIds(this.#question()).then((ids) => {
      this.#refreshingModels = null;
      if (ids.length > 0) this.#served = ids;
      return this.#served;
    });
    return this.#refreshingModels;
  }

  #question() {
    return { baseUrl: this.baseUrl, apiKey: this.apiKey, fetchFn: this.#fetch };
  }

  async #knock(signal?: AbortSignal): Promise<void> {
    try {
      const response = await this.#fetch(`${serviceRoot(this.baseUrl)}/echo`, {
        method: "POST",
        headers: safeHeaders({ "Content-Type": "application/json", Authorization: `Bearer ${this.apiKey}` }),
        body: "{}",
        signal: withTimeout(signal),
      });
      await readBeginning(response);
    } catch {
      // Only a warm-up.
    }
  }

  /** The learned window of a route; until it is known, a guess while it is asked. */
  #routeWindow(route: ModelRoute, wireModel: string, key: string): number {
    const known = this.#routeWindows.get(key);
    if (known) return known;
    if (!this.#probingRoutes.has(key)) {
      this.#probingRoutes.add(key);
      const headers: Record<string, string> = route.variant ? { "X-Morvane-Variant": route.variant } : {};
      void probeContextWindow({
        ...this.#question(),
        baseUrl: route.baseUrl,
        model: wireModel,
        headers,
      }).then((info) => {
        this.#probingRoutes.delete(key);
        if (info) this.#routeWindows.set(key, info.contextWindow);
      });
    }
    return fallbackContextWindow;
  }
}

/** Half a pair of surrogates, which a cut text may end with, would have the service refuse the whole request. */
function wellFormedJson(value: unknown): string {
  const text = JSON.stringify(value);
  // Whole pairs are never written as escapes.
  return text.includes("\\ud") ? text.replace(/(?<!\\)((?:\\\\)*)\\ud[89a-f][\da-f]{2}/g, "$1\\ufffd") : text;
}
