/**
 * What tools know of the services that other parts of the program offer them. A tool whose service is missing is left
 * out, so that none of these need exist.
 */
import type { EffectiveCapabilityContract } from "./capability.ts";
import type { ShellRunResult } from "./shellRun.ts";
import type { ToolRequirements } from "./toolAssessment.ts";

/** Starts a command that goes on running after the call that started it. */
export type ProcessSpawner = (request: SpawnRequest) => BackgroundProcess;

export interface SpawnRequest {
  command?: string;
  cwd?: string;
  env?: Record<string, string | undefined>;
}

export interface BackgroundProcess {
  readonly pid: number | undefined;
  readonly command: string;
  readonly running: boolean;
  /** The last part of all that it printed. */
  output(): string;
  kill(): void;
}

/** Writes a picture of a web page as PNG; fails when the page doesn't load. */
export type PageCapture = (request: { url: string; path: string }) => Promise<{ path: string }>;

/** Puts a file where others can see it; answers its link, or nothing. */
export type FileUpload = (path: string) => Promise<string | null | undefined>;

/** Looks at the user's AWS account and at a repository that change nothing. Anything else is refused. */
export interface DiagnosticProbes {
  aws(
    args: readonly string[],
    options: { timeoutMs: number },
  ): Promise<{ ok: true; value?: unknown } | { ok: false; error: string }>;
  repo(command: string, options: { timeoutMs: number; cwd?: string }): Promise<ShellRunResult>;
}

export interface ClipboardService {
  readText(): Promise<string>;
  /** Fails when the text didn't reach the clipboard. */
  writeText(text: string): Promise<void>;
}

/** The folders that hold the user's skills, and how they are read: what can't be is empty. */
export interface SkillLibrary {
  roots: SkillRoot[];
  files: {
    /** The names of a folder's subfolders. */
    dirs(folder: string): string[];
    read(path: string): string;
    join(...parts: string[]): string;
  };
}

export interface SkillRoot {
  dir: string;
  /** As the user and the model read it, such as "this project". */
  source: string;
}

export interface ImageService {
  /** Fails for what is no readable image. */
  measure(path: string): Promise<{ width: number; height: number }>;
  exists(path: string): boolean;
  write(request: ImageWrite): Promise<{ path: string; width: number; height: number; bytes: number }>;
}

export interface ImageWrite {
  source: string;
  outPath: string;
  format: "png" | "jpeg";
  width: number;
  height: number;
  /** Of a JPEG, 1 to 100. */
  quality?: number;
  /** In pixels of the source, before any resize. */
  crop?: { x: number; y: number; width: number; height: number };
}

/** Polls a condition in the background and tells once when it holds. */
export interface WatchService {
  /** Throws when it can't be watched. */
  create(request: WatchRequest): StartedWatch;
  /** False when no running watch has that id. */
  stop(jobId: string): boolean;
}

export interface WatchRequest {
  condition: string;
  /** Default: made from the condition. */
  label?: string;
  /** Default 120; held between 1 minute and a day. */
  deadlineMins?: number;
  /** The folder in which the condition is looked at. */
  cwd?: string;
  /** What else the user lets it read. Absolute. */
  path?: string;
  /** Default the chat, without a session. */
  from?: WorkOrigin;
}

/** Where work that outlives its turn was asked for. The user hears of it there. */
export interface WorkOrigin {
  /** Such as "chat" or "live". */
  surface: string;
  /** Of a spoken conversation. */
  conversationId?: string;
  sessionId?: string;
}

export interface StartedWatch {
  jobId: string;
  label: string;
  /** Milliseconds since 1970. */
  deadlineAt: number;
}

/** Runs a coding-agent program once. A failed run is a result; only a launch that can't be built throws. */
export type FrontierRunner = (
  target: string,
  task: string,
  options: FrontierRunOptions,
) => Promise<FrontierRunResult>;

export interface FrontierRunOptions {
  cwd?: string;
  signal?: AbortSignal;
  model?: string;
  effort?: string;
  capabilityContract?: EffectiveCapabilityContract;
  /** Default ten minutes. */
  timeoutMs?: number;
}

export interface FrontierRunResult {
  /** Null when it was cancelled. */
  exitCode: number | null;
  aborted: boolean;
  output: string;
}

/** The coding agent that the user chose for larger work. Without a `target` and an `agent` there is none. */
export interface FrontierConfig {
  target?: string;
  /** Its program, where no target is named. */
  agent?: string;
  runner?: FrontierRunner;
  model?: string;
  effort?: string;
  /** What its tools need besides the program itself. */
  requires?: Partial<ToolRequirements>;
}

/** Starts a coding-agent program as a job of its own. */
export type AgentDispatcher = (request: DispatchRequest) => Promise<{ jobId: string; label: string }>;

export interface DispatchRequest {
  target: string;
  task: string;
  label?: string;
  cwd: string;
  capabilityContract: EffectiveCapabilityContract;
  from?: WorkOrigin;
}

/** Where things were found that the user has their own names for. Keys are trimmed and in lower case. */
export interface LocateBindings {
  readonly size: number;
  get(reference: string): LocateBinding | undefined;
  set(reference: string, binding: LocateBinding): unknown;
  delete(reference: string): unknown;
}

export interface LocateBinding {
  path: string;
  /** Milliseconds since 1970; 0 when that isn't known. */
  at: number;
}

/** All that is known of a connector which fails. */
export type ConnectorErrorLookup = (connectorId: string) => Promise<ConnectorErrorContext>;

export interface ConnectorErrorContext {
  /** Null: there is no such connector. */
  connector: {
    id: string;
    title: string;
    summary: string;
    kind: string;
    effectiveTrust: string;
    install: { command?: string } | null;
    availabilityReason: string | null;
  } | null;
  /** The program that runs it, with what was found wrong. */
  installation: Record<string, unknown> | null;
  /** The last try to connect. */
  attempt: {
    status: string;
    toolCount: number;
    toolNames: string[];
    error: string | null;
    /** The end of what it logged. */
    errorDetail: string | null;
    recovery: { text: string } | null;
  } | null;
}

/** A shell command that the user made a tool of. */
export interface UserToolDefinition {
  name: string;
  description: string;
  /** With a place for the agent's input. */
  command: string;
  tier: "prompt" | "danger";
  manifest: { filesystem: boolean; network: boolean; domains: string[] };
  enabled: boolean;
}

/** Reads the setting `userTools`: a list, one record or JSON text. Never throws. */
export type UserToolParser = (
  value: unknown,
  options: { reserved: readonly string[] },
) => { tools: UserToolDefinition[]; errors: string[] };

/** Asks AWS what its command line can read; anything that `isRead` refuses is never run. */
export type AwsReader = (
  args: readonly string[],
  options: { profile: string; region: string; timeoutMs?: number },
  isRead: (args: readonly string[]) => boolean,
) => Promise<{ ok: true; value?: unknown } | { ok: false; error: string }>;
