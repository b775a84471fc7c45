/** Reads a file of lines from its end, so that the newest ones of a long log cost little. */
import fs from "node:fs";

const blockBytes = 262_144;

/** The lines of a file, last first, without empty ones. Fails when there is no such file. */
export function* linesFromEnd(path: string): Generator<string, void> {
  const file = fs.openSync(path, "r");
  try {
    let { size: start } = fs.fstatSync(file);
    /** What belongs to a line that begins further up, first piece first. */
    let rest: Buffer[] = [];
    while (start > 0) {
      const length = Math.min(start, blockBytes);
      start -= length;
      const block = Buffer.allocUnsafe(length);
      const read = fs.readSync(file, block, 0, length, start);
      const firstBreak = block.subarray(0, read).indexOf(0x0a);
      if (firstBreak < 0) {
        rest.unshift(block.subarray(0, read));
        continue;
      }
      const whole = Buffer.concat([block.subarray(firstBreak + 1, read), ...rest]).toString("utf8");
      rest = [block.subarray(0, firstBreak)];
      for (const line of whole.split("\n").reverse()) if (line) yield line;
    }
    const first = Buffer.concat(rest).toString("utf8");
    if (first) yield first;
  } finally {
    fs.closeSync(file);
  }
}

/** Whether something was torn off at the end of a file of lines, so that the next line must begin with a break. */
export function endsInsideLine(path: string): boolean {
  let file: number;
  try {
    file = fs.openSync(path, "r");
  } catch {
    return false;
  }
  try {
    const { size } = fs.fstatSync(file);
    const last = Buffer.alloc(1);
    return size > 0 && fs.readSync(file, last, 0, 1, size - 1) === 1 && last[0] !== 0x0a;
  } finally {
    fs.closeSync(file);
  }
}
