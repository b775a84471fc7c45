/** Captures that wait in the overlay for the user to say what is to be done with them. */
import { errorText, textOf } from "../../../common/records.ts";
import type { DesktopContext } from "../../../common/sessions/desktopContext.ts";
import { captureAndChat } from "../../context/desktop/captureAndChat.ts";
import { type CaptureMode, capturePlan } from "../../context/desktop/capturePlan.ts";
import { captureView, type ScreenCapture } from "../../context/desktop/captures.ts";
import { DesktopRefusal } from "../../platform/desktopRefusal.ts";
import type { NotificationsArea } from "../notifications/startNotifications.ts";
import type { Program } from "../process/programFrame.ts";
import type { SettingsArea } from "../settings/startSettings.ts";
import { revealOverlay, showOverlayWindow } from "../windows/overlayWindow.ts";
import type { DesktopSight, WindowPicture } from "./desktopSight.ts";
import { investigationContext } from "./investigationContext.ts";

export interface CaptureRecord extends ScreenCapture {
  /** Told to the model besides if the user agrees. */
  copiedText?: string;
}

export interface OverlayCaptures {
  /** What the overlay shows. */
  pendingCapture(): CaptureRecord | null;
  /** The same; the overlay closes. */
  take(): CaptureRecord | null;
  /** A capture that fails is told in the notices, and no overlay opens. */
  captureToOverlay(mode: CaptureMode, prefill?: string): Promise<void>;
  /** Asks what a tool is to be used for. */
  captureForTool(tool: string): Promise<void>;
  /** Asks what goes wrong in the window in front, or anywhere on the screen. */
  captureInvestigation(): Promise<void>;
  /**
   * Runs after each capture that opened the overlay, in the order of registration. A follower
   * can't be taken off again.
   */
  onCaptured(run: () => void): void;
  tellFailure(error: unknown, what: string): void;
}

export interface OverlayCapturesOptions {
  /**
   * The store is read anew for each capture, so a changed context level counts from the next one
   * on.
   */
  settings: SettingsArea;
  notifications: Pick<NotificationsArea, "add">;
  sight: DesktopSight;
}

/**
 * Stands in when capturing the window throws, so that the screen can still be tried.
 */
const noWindow: WindowPicture = { capture: null, miss: null };
/**
 * Spread first into the records: a null capture spreads to nothing and leaves these fields in
 * place, while a real one replaces them.
 */
const withoutPicture = { png: null, dataUrl: "", thumbnail: "" };

export function createOverlayCaptures(
  program: Program,
  { settings, notifications, sight }: OverlayCapturesOptions,
): OverlayCaptures {
  const { shell, windows, pages, writeLog } = program;
  const followers: (() => void)[] = [];
  // Set by present and emptied by take or by the closing of the overlay. The overlay's page reads
  // it through bootstrapOverlay.
  let pendingCapture: CaptureRecord | null = null;
  // Covers the time before the overlay exists: until it is shown, windows.get finds nothing, and a
  // second press would begin another capture.
  let isCapturing = false;

  /** Null: the system doesn't allow it, and the user has been told. */
  async function captured(mode: CaptureMode): Promise<CaptureRecord | null> {
    const plan = capturePlan(mode, { contextLevel: settings.store.load().captureContextLevel });
    // A window capture passes this check and the next one. Each refusal has shown its own dialog,
    // so null needs no further word.
    if (plan.needsScreen && !(await sight.mayCapture())) return null;
    if (plan.screenTarget === "window") {
      if (!(await sight.mayReadWindows())) return null;
      // The context has to be there before the picture, because captureWindow works from it.
      const context = await sight.readContext(plan.contextLevel);
      const { capture, miss } = await sight.captureWindow(context);
      return { ...withoutPicture, ...capture, context, mode, windowMiss: miss };
    }
    const machine = sight.baseContext();
    // Both run at once, so the picture doesn't wait until the window in front has been read. It is
    // encoded with the machine's context, and the full one takes that place in the record below.
    const [capture, context] = await Promise.all([
      plan.needsScreen ? sight.captureScreen(machine) : null,
      plan.needsContext ? sight.readContext(plan.contextLevel) : machine,
    ]);
    return { ...withoutPicture, ...capture, context, mode };
  }

  // Tries the window, then the whole screen, then settles for no picture; failures on the way are
  // swallowed. If the window misses and the screen works, windowMiss holds the reason and
  // substituted is true. If both fail, substituted is false.
  async function captureWindowOrScreen(context: DesktopContext) {
    if (!(await sight.mayCapture())) return withoutPicture;
    const { capture, miss } = await sight.captureWindow(context).catch(() => noWindow);
    const screen = capture ? null : await sight.captureScreen(context).catch(() => null);
    return { ...(capture ?? screen ?? withoutPicture), windowMiss: miss, substituted: screen !== null };
  }

  /** Without a picture there is still what the window in front tells. */
  async function investigationCapture(): Promise<CaptureRecord> {
    // Comes before the picture, since the window capture needs the context. The clipboard is read
    // along with it.
    const { context, copiedText } = await investigationContext(sight, settings.store.load());
    const picture = await captureWindowOrScreen(context);
    return { ...picture, context, copiedText, mode: "investigate", intent: { kind: "investigation" } };
  }

  /** One at a time: an impatient second press only finds the overlay. */
  async function present(capture: () => Promise<CaptureRecord | null>): Promise<void> {
    const overlay = windows.get("overlay");
    // A page that failed never asked to be shown; now it can say so.
    if (overlay) return overlay.visible ? overlay.focus() : revealOverlay(shell, overlay);
    if (isCapturing) return;
    // Set before the first await, so of two calls in a row only one gets past the check above. The
    // finally clause frees it after a refusal or a failure, too.
    isCapturing = true;
    try {
      settings.model.warm();
      const record = await capture();
      // A permission was refused: no overlay opens, and the followers aren't run.
      if (!record) return;
      // Must be in place before the window is shown, since its page asks for it on loading.
      pendingCapture = record;
      // However the overlay is closed, its capture goes with it and can't turn up in a later one.
      showOverlayWindow(program).on("closed", () => {
        pendingCapture = null;
      });
      for (const run of followers) run();
    } finally {
      isCapturing = false;
    }
  }

  // The error's own text and what was being done go only to the log; the notice tells the user
  // what they can do.
  function tellFailure(error: unknown, what: string): void {
    writeLog(`morvane-mivo: ${what} could not capture: ${errorText(error)}`);
    notifications.add({
      kind: "CAPTURE_FAILED",
      title: "Couldn't capture your screen",
      detail:
        error instanceof DesktopRefusal
          ? "Your desktop doesn't let Mivo take pictures of the screen. The README says how to change that."
          : "Something went wrong grabbing your screen. Try again, or press the capture hotkey.",
    });
  }

  // Keeps the record in a local variable before the window closes, because closing clears
  // pendingCapture as well. A second call gives null.
  function take(): CaptureRecord | null {
    const record = pendingCapture;
    pendingCapture = null;
    windows.get("overlay")?.close();
    return record;
  }

  const openWith = (mode: CaptureMode, prefill: string) =>
    present(async () => {
      const record = await captured(mode);
      // A null from a refused permission passes through the && and so keeps the overlay shut.
      return record && { ...record, prefill: prefill.trim() };
    });

  pages.handle("bootstrapOverlay", ({ windowId }) => {
    const overlay = windows.get("overlay");
    // The window is revealed only once its own page asks. A page of another window gets the view
    // but reveals nothing.
    if (overlay?.id === windowId) revealOverlay(shell, overlay);
    return captureView(pendingCapture, { configured: settings.model.client().configured });
  });
  pages.handle("cancel", () => {
    take();
    return true as const;
  });
  pages.handle("captureAndChat", (_, prompt) =>
    captureAndChat({
      prefill: textOf(prompt),
      chat: windows.get("chat"),
      // Left to reject, unlike captureToOverlay, which tells its failure itself; here onError is
      // there for that.
      capture: (prefill) => openWith("screen", prefill),
      getOverlay: () => windows.get("overlay"),
      onError: (error) => tellFailure(error, "capture-and-chat"),
    }),
  );

  return {
    pendingCapture: () => pendingCapture,
    take,
    captureToOverlay: (mode, prefill = "") =>
      openWith(mode, prefill).catch((error) => tellFailure(error, `${mode} capture`)),
    captureForTool: (tool) =>
      present(async () => {
        // The plan only says how much of the window in front is read. No picture is taken, so no
        // screen permission is asked for.
        const plan = capturePlan("context", { contextLevel: settings.store.load().captureContextLevel });
        const context = await sight.readContext(plan.contextLevel);
        return { ...withoutPicture, context, mode: "tool-shortcut", intent: { kind: "tool", tool } };
      }),
    captureInvestigation: () => present(investigationCapture),
    onCaptured: (run) => void followers.push(run),
    tellFailure,
  };
}
