/** Asks the system which window is in front. Whatever goes wrong, the answer is only empty. */
import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { errorText, isRecord } from "../../../common/records.ts";

/**
 * Unknown fields are "" rather than missing, so callers can use them without checks. A known pid
 * is a positive integer.
 */
export interface FrontWindow {
  frontApp: string;
  windowTitle: string;
  processPath: string;
  pid: number | "";
  /** Why macOS gave no title: the user hasn't allowed it, or there is none. */
  windowTitleUnavailable?: "denied" | "unavailable";
}

/**
 * The readers hand out only finite numbers with a width and height above zero; x and y may be
 * negative.
 */
export interface WindowRect {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** Runs a program and answers what it printed. */
export type Run = (program: string, args: string[]) => Promise<string>;

/**
 * In milliseconds, for each program that is started. A program that runs longer is killed and its
 * promise rejects.
 */
const answerTimeoutMs = 5000;

/**
 * Rejects when the program can't start, exits with an error or takes too long. It doesn't catch
 * this itself, because the macOS reader needs the error's text to tell a refusal apart.
 */
export const runBriefly: Run = async (program, args) => {
  const { stdout } = await promisify(execFile)(program, args, {
    timeout: answerTimeoutMs,
    windowsHide: true,
  });
  return stdout;
};

/**
 * A piece of AppleScript that is put into each macOS query, so that all of them speak of the same
 * kind of process.
 */
const frontProcess = "first application process whose frontmost is true";
const tellSystem = 'tell application "System Events" to';
/**
 * One shared object that readers also return as it is, so it must not be changed by whoever
 * receives it.
 */
const noWindow: FrontWindow = { frontApp: "", windowTitle: "", processPath: "", pid: "" };

/**
 * Runs a separate script for each field, so one refusal doesn't cost the others: a denied title
 * still leaves frontApp filled. It resolves even if every script fails, then with empty fields.
 */
export async function readFrontWindowMac(
  { includePid = false } = {},
  run = runBriefly,
): Promise<FrontWindow> {
  const ask = async (script: string) => {
    try {
      return { text: (await run("osascript", ["-e", script])).trim(), failure: undefined };
    } catch (error) {
      // The guards on both sides keep the number from matching inside a longer one: "(-1719)"
      // counts, "-17190" doesn't.
      const isDenied = /(?<!\w)-1719(?!\w)|not allowed assistive access/i.test(errorText(error));
      return { text: "", failure: isDenied ? ("denied" as const) : ("unavailable" as const) };
    }
  };
  // The scripts run side by side, so the wait is that of the slowest one, not the sum. Without
  // includePid the third place is null and the pid becomes "".
  const [app, title, pid] = await Promise.all([
    ask(`${tellSystem} get name of ${frontProcess}`),
    ask(`${tellSystem} tell (${frontProcess}) to get title of front window`),
    includePid ? ask(`${tellSystem} get unix id of ${frontProcess}`) : null,
  ]);
  return {
    ...noWindow,
    frontApp: app.text,
    windowTitle: title.text,
    pid: normalizePid(pid?.text),
    ...(title.failure && { windowTitleUnavailable: title.failure }),
  };
}

export async function readFrontWindowWindows(run = runBriefly): Promise<FrontWindow> {
  try {
    // The script prints nothing when it finds no process. Parsing the empty text then throws, and
    // the catch below answers with the empty window.
    const printed: unknown = JSON.parse((await runPowerShell(run, frontWindowScript)).trim());
    if (!isRecord(printed)) return noWindow;
    // Values that aren't strings become "" instead of being converted, so a number in frontApp
    // isn't shown as a name.
    const text = (value: unknown) => (typeof value === "string" ? value : "");
    return {
      frontApp: text(printed.frontApp),
      windowTitle: text(printed.windowTitle),
      processPath: text(printed.processPath),
      pid: normalizePid(printed.pid),
    };
  } catch {
    return noWindow;
  }
}

/** Where the front window lies, in points of the screen; null where that can't be told. */
export async function readFrontWindowRect(
  { platform }: { platform: NodeJS.Platform },
  run = runBriefly,
): Promise<WindowRect | null> {
  try {
    if (platform === "darwin") {
      // The list is printed flat, as in "10, -20, 300, 200", which is the form that the Windows
      // script prints too.
      const script = `${tellSystem} tell (${frontProcess}) to get {position, size} of front window`;
      return parseRect(await run("osascript", ["-e", script]));
    }
    return platform === "win32" ? parseRect(await runPowerShell(run, frontRectScript)) : null;
  } catch {
    return null;
  }
}

/**
 * Takes "x, y, width, height" and gives null for anything else, including empty output.
 */
function parseRect(printed: string): WindowRect | null {
  const parts = printed.trim().split(",");
  // Number("") is 0, so a blank part is made NaN by hand. Otherwise "10, , 300, 200" would pass
  // with y as 0.
  const [x, y, width, height] = parts.map((part) => (part.trim() ? Number(part) : Number.NaN));
  if (parts.length !== 4 || ![x, y, width, height].every(Number.isFinite)) return null;
  const rect = { x, y, width, height } as WindowRect;
  return rect.width > 0 && rect.height > 0 ? rect : null;
}

/**
 * Accepts a number or its text: " 42\n" gives 42, while "0", missing values and words give "".
 */
function normalizePid(value: unknown): number | "" {
  const pid = typeof value === "number" ? value : Number(String(value ?? "").trim());
  return Number.isInteger(pid) && pid > 0 ? pid : "";
}

/**
 * With 'Stop', errors that PowerShell would only report end the script, so the caller sees a
 * failure instead of half an answer.
 */
function runPowerShell(run: Run, script: string): Promise<string> {
  // Else titles would come in the code page of the console.
  const inUtf8 = `$ErrorActionPreference = 'Stop'\n[Console]::OutputEncoding = New-Object Text.UTF8Encoding $false\n${script}`;
  return run("powershell.exe", [
    "-NoProfile",
    "-NonInteractive",
    "-ExecutionPolicy",
    "Bypass",
    "-Command",
    inUtf8,
  ]);
}

/**
 * Prints one line of JSON, or nothing if no process belongs to the window. The path is read in its
 * own try, so a process that refuses it still gives its name, title and id. The buffer bounds the
 * title's length; longer ones are cut.
 */
const frontWindowScript = `
Add-Type -Namespace MivoWin -Name Front -MemberDefinition @'
[DllImport("user32.dll")] public static extern IntPtr GetForegroundWindow();
[DllImport("user32.dll", CharSet = CharSet.Unicode)] public static extern int GetWindowText(IntPtr window, System.Text.StringBuilder text, int size);
[DllImport("user32.dll")] public static extern uint GetWindowThreadProcessId(IntPtr window, out uint id);
'@
$window = [MivoWin.Front]::GetForegroundWindow()
$title = New-Object Text.StringBuilder 1024
[void][MivoWin.Front]::GetWindowText($window, $title, $title.Capacity)
$id = [uint32]0
[void][MivoWin.Front]::GetWindowThreadProcessId($window, [ref]$id)
$process = Get-Process -Id $id -ErrorAction SilentlyContinue
if ($process) {
  $path = ''
  try { $path = [string]$process.Path } catch {}
  $front = @{ frontApp = $process.ProcessName; windowTitle = $title.ToString(); processPath = $path; pid = $id }
  [Console]::Out.Write(($front | ConvertTo-Json -Compress))
}`;

/**
 * Windows tells the four edges, so width and height are differences: left 10, top -20, right 310,
 * bottom 180 print "10, -20, 300, 200". Nothing is printed when the call fails, which parseRect
 * turns into null.
 */
const frontRectScript = `
Add-Type -Namespace MivoWin -Name FrontRect -MemberDefinition @'
public struct Sides { public int Left; public int Top; public int Right; public int Bottom; }
[DllImport("user32.dll")] public static extern IntPtr GetForegroundWindow();
[DllImport("user32.dll")] public static extern bool GetWindowRect(IntPtr window, out Sides sides);
'@
$sides = New-Object MivoWin.FrontRect+Sides
if ([MivoWin.FrontRect]::GetWindowRect([MivoWin.FrontRect]::GetForegroundWindow(), [ref]$sides)) {
  $rect = $sides.Left, $sides.Top, ($sides.Right - $sides.Left), ($sides.Bottom - $sides.Top)
  [Console]::Out.Write($rect -join ', ')
}`;
