/** What the program can see of the desktop: the window in front, the clipboard and the screen, as far as it may. */
import type { DesktopContext } from "../../../common/sessions/desktopContext.ts";
import type { CaptureContextLevel } from "../../../common/settings/settings.ts";
import { createCaptures, type ScreenCapture } from "../../context/desktop/captures.ts";
import { createFrontWindow } from "../../context/desktop/frontWindow.ts";
import { ensureAccessibility, ensureScreenPermission } from "../../context/desktop/privacyChecks.ts";
import type { WindowMiss } from "../../context/desktop/windowMiss.ts";
import { testWindowContext } from "../doubles/testMode.ts";
import type { Program } from "../process/programFrame.ts";
import type { TelemetryArea } from "../telemetry/startTelemetry.ts";

/** Wider pictures cost the model more than they tell it. */
const maxCaptureSize = 1600;

const screenRefused = {
  message: "Morvane Mivo needs Screen Recording permission",
  detail: [
    "I opened System Settings → Privacy & Security → Screen Recording. Turn on “Morvane Mivo”, then press the hotkey again.",
    "If it already looks on, this is likely a development build: an ad-hoc-signed app gets a new identity each rebuild, so macOS no longer recognises the old grant. A Developer ID-signed, notarized build keeps it.",
  ].join("\n\n"),
};
const accessibilityRefused = {
  message: "Morvane Mivo needs Accessibility permission to capture a window",
  detail: [
    "Capturing one window means reading its title, which macOS gates behind Accessibility. I opened System Settings → Privacy & Security → Accessibility. Turn on “Morvane Mivo”, then press the hotkey again.",
    "Until then, whole-screen capture still works — but Mivo will not silently send your whole screen in place of the window you asked for.",
    "If it already looks on, this is likely a development build: an ad-hoc-signed app gets a new identity each rebuild, so macOS no longer recognises the old grant.",
  ].join("\n\n"),
};

/**
 * The picture of one window, with the reason beside it when the window gave no pixels. A caller
 * that catches a failed capture can stand in with null for both.
 */
export interface WindowPicture {
  capture: ScreenCapture | null;
  miss: WindowMiss | null;
}

export interface DesktopSight {
  /** The window in front, with the machine. Never fails. */
  readContext(level: CaptureContextLevel): Promise<DesktopContext>;
  /** Without asking the system. */
  baseContext(): DesktopContext;
  /**
   * A failed read gives a fallback text and doesn't reject, so it can be awaited together with
   * other reads without losing them.
   */
  readClipboard(): Promise<string>;
  /** Whether pictures of the screen may be taken. If not, the user is told how to allow it. */
  mayCapture(): Promise<boolean>;
  /** The same for those of one window. */
  mayReadWindows(): Promise<boolean>;
  /** Fails when the desktop gives no picture. */
  captureScreen(context: DesktopContext): Promise<ScreenCapture | null>;
  /**
   * A window without pixels doesn't throw here: it is written to the log and told in miss.
   */
  captureWindow(context: DesktopContext): Promise<WindowPicture>;
}

export function createDesktopSight(
  { shell, env, home, writeLog }: Program,
  { record }: Pick<TelemetryArea, "record">,
): DesktopSight {
  const { platform, arch } = shell.app;
  const { images, privacy, desktop } = shell;
  const front = createFrontWindow({
    platform,
    arch,
    home,
    // Passed as a function, so env is read when the front window's code asks for it and not while
    // the sight is being made.
    testWindowContext: () => testWindowContext(env),
  });
  const captures = createCaptures({
    sources: shell.capture.sources,
    images,
    // Asked for at each call, since the primary display and its bounds can change while the
    // program runs.
    screenSize: () => shell.displays.primary().bounds,
    platform,
    log: writeLog,
  });
  // The answer is dropped, as OK is the only button, but callers still wait until the dialog has
  // been answered.
  const explain = async (text: { message: string; detail: string }) =>
    void (await shell.dialogs.message({ type: "info", buttons: ["OK"], ...text }));

  function showScreenPermissionDialog(status: string): Promise<void> {
    // Recorded before the dialog opens, so the refusal counts even if the user leaves the dialog
    // standing.
    record("screen_access_blocked", { status });
    return explain(screenRefused);
  }

  function showAccessibilityDialog(): Promise<void> {
    record("accessibility_access_blocked", {});
    return explain(accessibilityRefused);
  }

  return {
    // The machine's fields come last and so win over fields of the same name in what was read.
    readContext: async (level) => ({ ...(await front.readDesktopContext(level)), platform, arch, home }),
    baseContext: front.baseDesktopContext,
    readClipboard: () => shell.clipboard.readText().catch(() => ""),
    // Gives false only after the dialog has been answered, so a caller can simply stop then and
    // needs no message of its own.
    async mayCapture() {
      const { ok, status } = await ensureScreenPermission({
        platform,
        getStatus: () => privacy.mediaStatus("screen"),
        openSettings: () => desktop.openPrivacyPane("screenRecording"),
      });
      if (!ok) await showScreenPermissionDialog(status);
      return ok;
    },
    // This grant is apart from the one for the screen: a yes from mayCapture says nothing about
    // it, so a capture of the window the user asked for checks both.
    async mayReadWindows() {
      const { ok } = await ensureAccessibility({
        platform,
        isTrusted: privacy.accessibilityTrusted,
        openSettings: () => desktop.openPrivacyPane("accessibility"),
      });
      if (!ok) await showAccessibilityDialog();
      return ok;
    },
    async captureScreen(context) {
      // The picture is taken first and then encoded with the size limit; the context only goes
      // along into the encoding.
      return captures.encodeCapture(await captures.captureScreenPng(), context, maxCaptureSize);
    },
    // Needs a context that was read from the window in front, since that is what the capture goes
    // by; baseContext is made without asking the system.
    async captureWindow(context) {
      const { png, miss } = await captures.captureWindowPng(context);
      if (miss) {
        // These defaults are for the log line alone. The context itself goes on unchanged into the
        // encoding below.
        const { frontApp = "", windowTitle = "" } = context;
        writeLog(
          `morvane-mivo: window capture produced no pixels (${miss.reason}): front app ${frontApp || "<unknown>"}, title ${windowTitle || "<none>"}`,
        );
      }
      // Runs after a miss as well, so the caller gets one shape of answer in both cases and looks
      // at capture and miss to tell them apart.
      return { capture: await captures.encodeCapture(png, context, maxCaptureSize), miss };
    },
  };
}
