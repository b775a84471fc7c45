/** One command line run through the platform's shell. */

export interface ShellInvocation {
  file: string;
  args: string[];
  /** Windows: hand the arguments over without quoting them again. */
  verbatim?: boolean;
  /** The whole environment of the run. */
  env?: Record<string, string | undefined>;
}

export interface ShellRunRequest {
  command: string;
  cwd?: string;
  /** Over the base environment. */
  env?: Record<string, string | undefined>;
  /** It only looks at something, which must not run anything. Left out, the words of the command decide. */
  isLook?: boolean;
}

export interface ShellRunOptions {
  /** 0 for no limit. */
  timeoutMs?: number;
  signal?: AbortSignal;
  /** What the command is told to end with, except on Windows; default SIGTERM. */
  stopSignal?: "SIGTERM" | "SIGINT";
  baseEnv?: Record<string, string | undefined>;
  onOutput?: (chunk: string) => void;
  stdin?: string;
  /** What is started in place of the shell. */
  wrapInvocation?: (invocation: ShellInvocation) => ShellInvocation;
  /** Where output that is too long for the model is kept whole. */
  workspaceDir?: string;
  /** Also hand back the whole standard output, for callers that read it. */
  keepStdout?: boolean;
}

/** Lines of a text file, counted from 1. */
export interface FileLines {
  path: string;
  first: number;
  last: number;
}

export interface ShellRunResult {
  command: string;
  cwd: string;
  /** Null when it was stopped. */
  exitCode: number | null;
  timedOut: boolean;
  aborted: boolean;
  /** Standard output, then the error stream. */
  output: string;
  /** Where that is kept whole. */
  shownLines?: FileLines;
  /** Uncut and without the error stream; only when asked for. */
  stdout?: string;
  /** It was stopped for printing more than is kept. */
  flooded?: boolean;
  /** What there is to say of the run besides its output. */
  notice?: string;
}

export type ShellRunner = (request: ShellRunRequest, options?: ShellRunOptions) => Promise<ShellRunResult>;
