/** The program's own log: on standard output and in a private file that doesn't grow without end. */
import fs from "node:fs";
import { dirname, join } from "node:path";
import { redactSecrets } from "../../../common/text/redaction.ts";
import { clipText } from "../../../common/text/text.ts";

const rotationBytes = 2_097_152;
const maxCharacters = 4000;

export type WriteLog = (text: string) => void;

export function logFilePath(logFolder: string, env: NodeJS.ProcessEnv): string {
  return env.MORVANE_MIVO_LOG_FILE || join(logFolder, "mivo.log");
}

/** Appends lines to the file. After the first failure it stays silent, since there is nobody to tell. */
export function createLogWriter(file: string, { now = () => new Date() } = {}): { write: WriteLog } {
  let disabled = false;

  function rotate(): void {
    const size = fs.statSync(file, { throwIfNoEntry: false })?.size ?? 0;
    if (size < rotationBytes) return;
    try {
      fs.rmSync(`${file}.1`, { force: true });
      fs.renameSync(file, `${file}.1`);
    } catch {
      // The line then goes to the old file.
    }
  }

  return {
    write(text) {
      if (disabled) return;
      try {
        fs.mkdirSync(dirname(file), { recursive: true });
        rotate();
        const line = clipText(redactSecrets(text).clean, maxCharacters);
        fs.appendFileSync(file, `${now().toISOString()} ${line}\n`, { mode: 0o600 });
      } catch {
        disabled = true;
      }
    },
  };
}

export function createWriteLog(file: () => string, print: WriteLog = (text) => console.log(text)): WriteLog {
  let writer: { write: WriteLog } | null = null;
  return (text) => {
    const clean = redactSecrets(text).clean;
    print(clean);
    writer ??= createLogWriter(file());
    writer.write(clean);
  };
}
