import { execFile } from "node:child_process";
import { readFileSync } from "node:fs";
import { promisify } from "node:util";

/**
 * When a process started, which tells it from a later one with the same id. Only good for comparing; null when there
 * is no such process.
 */
export async function processStart(pid: number, platform = process.platform): Promise<string | null> {
  try {
    if (platform === "linux") {
      // The program's name stands in brackets and may hold anything; the 20th field after it counts from the boot on.
      const [, fields = ""] = /.*\)\s+(.*)/s.exec(readFileSync(`/proc/${pid}/stat`, "utf8")) ?? [];
      return `${readFileSync("/proc/sys/kernel/random/boot_id", "utf8").trim()} ${fields.split(" ")[19]}`;
    }
    const [file, ...args] =
      platform === "win32"
        ? ["powershell.exe", "-NoProfile", "-Command", `(Get-Process -Id ${pid}).StartTime.ToFileTimeUtc()`]
        : ["/bin/ps", "-o", "lstart=", "-p", `${pid}`];
    const { stdout } = await promisify(execFile)(file as string, args, {
      windowsHide: true,
      timeout: 10_000,
    });
    return stdout.trim() || null;
  } catch {
    return null;
  }
}
