/** Suggestions on top of other programs: as bubbles beside the window in front, or as a list in a corner. */
import { clamp, isRecord } from "../../../common/records.ts";
import { readFrontWindowRect } from "../../context/desktop/frontWindowReaders.ts";
import {
  type BubblePlacement,
  beginRequest,
  commitRequest,
  layoutBubbles,
  newRequestSequence,
  placementBounds,
  type WindowRect,
} from "../../context/suggestions/bubbleLayout.ts";
import type { IntentProposal } from "../../context/suggestions/intentProposals.ts";
import type { ShellWindow } from "../../platform/desktopShell.ts";
import type { SuggestionsArea } from "../context/startSuggestions.ts";
import type { Program } from "../process/programFrame.ts";
import type { SettingsArea } from "../settings/startSettings.ts";
import type { TelemetryArea } from "../telemetry/startTelemetry.ts";
import type { MiniWindow } from "../windows/miniWindow.ts";

/**
 * Goes to the layout and to the page alike, so that the bubbles are drawn as large as their
 * places.
 */
const ambientBubble = { width: 280, height: 44 };
/**
 * Also the space between the small window and the list below it.
 */
const ambientBubbleGap = 12;
const listSize = { width: 320, height: 260 };
/** To the edges of the screen. */
const margin = 24;

export interface AmbientWindow {
  /** Shows it as the settings want it. */
  syncAmbientWindow(): void;
  /** Shows it whatever the settings say, until something closes it. */
  forceSuggestions(): void;
}

export interface AmbientWindowOptions {
  settings: SettingsArea;
  telemetry: Pick<TelemetryArea, "record">;
  suggestions: SuggestionsArea;
  miniWindow: MiniWindow;
}

export function createAmbientWindow(
  { shell, env, pages, tell, windows }: Program,
  { settings, telemetry, suggestions, miniWindow }: AmbientWindowOptions,
): AmbientWindow {
  // Set by forceSuggestions and cleared when the window closes. While it is set, the speculation
  // setting doesn't count, and the window stays visible even without suggestions.
  let ambientForced = false;
  /** It holds bubbles beside another window. */
  let ambientAnchored = false;
  // Numbers the refreshes, as each may wait for the front window while another one begins.
  let ambientRequests = newRequestSequence();
  let testFrontWindowRect: WindowRect | null = null;

  // Only creates the window, still hidden. Once its page has loaded, refreshAmbient fills it,
  // places it and shows it.
  function showAmbientWindow(): void {
    if (windows.get("ambient")) return;
    const window = shell.windows.create({
      ...listSize,
      visible: false,
      frame: false,
      transparent: true,
      resizable: false,
      alwaysOnTop: true,
      inTaskbar: false,
      focusable: false,
      shadow: false,
      bridge: true,
    });
    window.onAllWorkspaces(true, { overFullScreen: true });
    // Has to come before the page loads, because refreshAmbient does nothing until it finds the
    // window under this name.
    windows.add("ambient", window);
    window.on("pageLoaded", () => void refreshAmbient());
    // The next window follows the settings again, unless it is forced anew.
    window.on("closed", () => {
      ambientForced = false;
      ambientAnchored = false;
    });
    void window.loadPage("ambient");
  }

  const ambientSuggestionList = (): IntentProposal[] =>
    ambientForced || settings.store.load().speculation ? suggestions.speculateSuggestions() : [];

  /** The newest one counts: what an older one finds out later is void. */
  async function refreshAmbient(): Promise<void> {
    const window = windows.get("ambient");
    if (!window) return;
    // The new state is stored before the wait below, so that a refresh that begins meanwhile
    // counts as newer than this one.
    const begun = beginRequest(ambientRequests);
    ambientRequests = begun.state;
    const shown = ambientSuggestionList();
    const isEmpty = shown.length === 0 && !ambientForced;
    const anchor = isEmpty ? null : await frontWindow();
    const commit = commitRequest(ambientRequests, begun.request);
    // During the wait a newer refresh may have begun, or the window may have been closed.
    if (!commit.accepted || window.destroyed) return;
    ambientRequests = commit.state;
    // Also sets ambientAnchored and the window's bounds, so it must run before positionAmbient,
    // which leaves anchored bubbles where they are.
    const placements = placeBubbles(window, shown.length, anchor);
    tell("ambient", { suggestions: shown, layout: placements && { bubble: ambientBubble, placements } });
    suggestions.noteShown("ambient", shown);
    // The page has been told of the empty list by now. The window is kept, so a later refresh can
    // show it again without loading.
    if (isEmpty) return window.hide();
    positionAmbient();
    window.showWithoutFocus();
  }

  // Null where the desktop can't show a window through another, which leads to the list in the
  // corner.
  async function frontWindow(): Promise<WindowRect | null> {
    if (!(await shell.windows.canSeeThrough())) return null;
    return testFrontWindowRect ?? readFrontWindowRect({ platform: shell.app.platform });
  }

  /** Their places in the window, which becomes as large as they need; null when none has one beside the anchor. */
  function placeBubbles(
    window: ShellWindow,
    count: number,
    anchor: WindowRect | null,
  ): BubblePlacement[] | null {
    const displays = shell.displays.all().map(({ workArea }) => workArea);
    const placements = layoutBubbles(
      Array.from({ length: count }, () => ({ anchor })),
      { bubble: ambientBubble, gap: ambientBubbleGap, displays },
    );
    const area = placementBounds(placements, ambientBubble);
    ambientAnchored = area !== null && placements.some((placement) => placement.anchored);
    // Clicks between the bubbles go to the program below. Moves still reach the page, which can
    // ask for the clicks through ambientInteractive.
    window.passPointer(ambientAnchored, { forwardMoves: true });
    if (!area || !ambientAnchored) return null;
    window.setBounds(area);
    // From places on the screen to places in the window: a bubble at 912, 144 in an area that
    // begins there gets 0, 0.
    return placements.map((placement) => ({
      ...placement,
      x: placement.x - area.x,
      y: placement.y - area.y,
    }));
  }

  /** In the corner, below the small window when that is there. */
  function positionAmbient(): void {
    // With a small window at y 24 that is 116 high, the list begins at 24 + 116 + 12 = 152. In a
    // work area from 0 to 900 it begins at 640 at the lowest, so that its 260 still fit.
    const window = windows.get("ambient");
    if (!window || ambientAnchored) return;
    const mini = windows.get("mini");
    const above = mini?.visible ? mini.bounds : null;
    const { workArea } = above ? shell.displays.matching(above) : shell.displays.primary();
    const top = above ? above.y + above.height + ambientBubbleGap : workArea.y + margin;
    const lowest = workArea.y + workArea.height - listSize.height;
    window.setBounds({
      ...listSize,
      x: workArea.x + workArea.width - listSize.width - margin,
      y: clamp(top, workArea.y, lowest),
    });
  }

  // Either setting being off closes the window, even a forced one. This also runs after
  // suggestions were sent.
  function syncAmbientWindow(): void {
    const { ambientOverlay, speculation } = settings.store.load();
    if (!ambientOverlay || !speculation) windows.get("ambient")?.close();
    else if (windows.get("ambient")) void refreshAmbient();
    else showAmbientWindow();
  }

  pages.handle("ambientSuggestions", () => ({ suggestions: ambientSuggestionList() }));
  // False for the list, which takes clicks anyway. For bubbles, anything but true lets the pointer
  // through again.
  pages.handle("ambientInteractive", (_, interactive) => {
    const window = windows.get("ambient");
    if (!window || !ambientAnchored) return false;
    window.passPointer(interactive !== true, { forwardMoves: true });
    return true;
  });
  // Only changes the setting. The listener for "ambient window" then opens or closes the window.
  pages.handle("setAmbient", async (_, enabled) => {
    if (typeof enabled !== "boolean") return false;
    await settings.changes.change({ ambientOverlay: enabled }, ["ambient window", "notice"]);
    return true;
  });
  // Both variables are needed, so in an ordinary run no page can set the rectangle.
  if (env.MORVANE_MIVO_TEST_NO_KEYCHAIN === "1" && env.MORVANE_MIVO_TEST_WINDOW_RECT === "1") {
    pages.listen("testWindowRect", (_, given) => {
      testFrontWindowRect = isRect(given) ? given : null;
      void refreshAmbient();
    });
  }
  settings.changes.on("ambient window", syncAmbientWindow);
  suggestions.onSent(syncAmbientWindow);
  miniWindow.onMoved(positionAmbient);

  return {
    syncAmbientWindow,
    // The flag has to be set first, as the refresh reads it. The count comes straight from the
    // suggestions, whatever the settings say.
    forceSuggestions() {
      ambientForced = true;
      if (windows.get("ambient")) void refreshAmbient();
      else showAmbientWindow();
      telemetry.record("force_suggestions", { count: suggestions.speculateSuggestions().length });
    },
  };
}

/**
 * Number.isFinite converts nothing, so numbers in strings are refused along with NaN and infinity.
 */
function isRect(value: unknown): value is WindowRect {
  return isRecord(value) && ["x", "y", "width", "height"].every((side) => Number.isFinite(value[side]));
}
