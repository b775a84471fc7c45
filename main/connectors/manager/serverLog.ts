/** What one server logs: its last lines explain a failure, and the program's own log gets as much as it can take. */
import { redactSecrets } from "../../../common/text/redaction.ts";

export interface ServerLog {
  write(line: string): void;
  /** The last lines. */
  tail(): string;
  clear(): void;
}

const keptLines = 20;
const maxLineCharacters = 4000;
const maxLinesASecond = 50;

export function createServerLog({
  now,
  pass,
  onFlood,
}: {
  now: () => number;
  pass?(line: string): void;
  onFlood(): void;
}): ServerLog {
  let lines: string[] = [];
  let second = 0;
  let passed = 0;
  return {
    write(line) {
      lines = [...lines, line].slice(-keptLines);
      const present = Math.floor(now() / 1000);
      if (present !== second) passed = 0;
      second = present;
      passed++;
      if (passed <= maxLinesASecond) pass?.(redactSecrets(line).clean);
      else if (passed === maxLinesASecond + 1) onFlood();
    },
    tail: () => lines.map((line) => redactSecrets(line).clean.slice(0, maxLineCharacters)).join("\n"),
    clear() {
      lines = [];
    },
  };
}
