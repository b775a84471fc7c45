/** Pictures of the whole screen or of the front window, for the model and the capture overlay. */
import { readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { CaptureView } from "../../../common/pages/pageRecords.ts";
import { errorText } from "../../../common/records.ts";
import type { DesktopContext } from "../../../common/sessions/desktopContext.ts";
import { foldText, quoteText } from "../../../common/text/text.ts";
import { type Run, runBriefly } from "./frontWindowReaders.ts";
import { substitutedMissText, type WindowMiss, windowMissText } from "./windowMiss.ts";

interface Size {
  width: number;
  height: number;
}

/** A decoded picture of the desktop shell. */
interface Picture {
  readonly isEmpty: boolean;
  readonly size: Size;
}

export interface Source {
  /** The window's title. */
  name: string;
  thumbnail(): Promise<Picture>;
}

export interface CapturesOptions {
  sources(kind: "screen" | "window", size: Size): Promise<Source[]>;
  images: {
    fromPng(bytes: Uint8Array): Promise<Picture>;
    resize(image: Picture, size: Partial<Size>): Promise<Picture>;
    toPng(image: Picture): Promise<Uint8Array>;
    toJpeg(image: Picture, quality: number): Promise<Uint8Array>;
  };
  /** That of the primary display. */
  screenSize(): Size;
  platform?: NodeJS.Platform;
  run?: Run;
  now?: () => number;
  log?: (line: string) => void;
}

export interface TargetCapture {
  png: Uint8Array | null;
  target: "screen" | "window";
  miss: WindowMiss | null;
}

export interface ScreenCapture {
  mode: string;
  png: Uint8Array | null;
  dataUrl: string;
  thumbnail: string;
  context: DesktopContext;
  prefill?: string;
  windowMiss?: WindowMiss | null;
  /** The whole screen stands in for the window. */
  substituted?: boolean;
  intent?: { kind: "investigation" } | { kind: "tool"; tool: string };
}

const thumbnailWidth = 480;

export function createCaptures({
  sources,
  images,
  screenSize,
  platform = process.platform,
  run = runBriefly,
  now = Date.now,
  log = console.error,
}: CapturesOptions) {
  /** macOS takes the main screen with a program of its own, without a sound. */
  async function captureByProgram(): Promise<Uint8Array> {
    const file = join(tmpdir(), `morvane-mivo-${now()}.png`);
    try {
      await run("screencapture", ["-x", "-m", "-t", "png", file]);
      return await readFile(file);
    } finally {
      await rm(file, { force: true }).catch(() => {});
    }
  }

  async function captureScreenPng(): Promise<Uint8Array> {
    if (platform === "darwin") {
      try {
        return await captureByProgram();
      } catch (error) {
        log(
          `morvane-mivo: the screen-capture tool failed, using the desktop shell's capture: ${errorText(error)}`,
        );
      }
    }
    const [screen] = await sources("screen", screenSize());
    if (!screen) throw new Error("No screen capture source is available");
    return images.toPng(await screen.thumbnail());
  }

  /** Only the window itself: what else is on the screen was not asked for. */
  async function captureWindowPng(context: DesktopContext | null): Promise<TargetCapture> {
    const title = context?.windowTitle?.trim() ?? "";
    const frontApp = context?.frontApp?.trim() ?? "";
    const missed = (reason: WindowMiss["reason"]): TargetCapture => ({
      png: null,
      target: "window",
      miss: { reason, title, frontApp },
    });
    const { source } = matchWindowSource(title, await sources("window", screenSize()));
    if (!source && title) return missed("unmatched");
    if (!source) return missed(frontApp ? "no-title" : "no-front-app");
    const picture = await source.thumbnail();
    if (picture.isEmpty) return missed("empty");
    return { png: await images.toPng(picture), target: "window", miss: null };
  }

  return {
    captureScreenPng,
    captureWindowPng,
    async captureScreenOrWindow(
      target: unknown = "screen",
      context: DesktopContext | null = null,
    ): Promise<TargetCapture> {
      if (target === "window") return captureWindowPng(context);
      return { png: await captureScreenPng(), target: "screen", miss: null };
    },
    /** As the model and the overlay take it, no wider than asked for; null without a picture. */
    async encodeCapture(
      png: Uint8Array | null,
      context: DesktopContext,
      maxWidth: number,
    ): Promise<ScreenCapture | null> {
      if (!png || png.length === 0) return null;
      const whole = await images.fromPng(png);
      const photo = async (width: number, quality: number) => {
        const image = width === whole.size.width ? whole : await images.resize(whole, { width });
        const jpeg = await images.toJpeg(image, quality);
        return `data:image/jpeg;base64,${Buffer.from(jpeg).toString("base64")}`;
      };
      const [dataUrl, thumbnail] = await Promise.all([
        photo(Math.min(whole.size.width, maxWidth), 80),
        photo(thumbnailWidth, 60),
      ]);
      return { mode: "screen", png, dataUrl, thumbnail, context };
    },
  };
}

export interface WindowMatch<S> {
  kind: "exact" | "normalized" | "partial" | "no-title" | "unmatched";
  source: S | null;
}

/** The window that a title means; the system and the desktop may write it differently. */
export function matchWindowSource<S extends { name: string }>(title: string, sources: S[]): WindowMatch<S> {
  const wanted = title.trim();
  if (!wanted) return { kind: "no-title", source: null };
  const named = sources.filter(({ name }) => typeof name === "string" && name !== "");
  const exact = named.find(({ name }) => name === wanted);
  if (exact) return { kind: "exact", source: exact };
  const folded = foldText(wanted, "NFKC");
  if (!folded) return { kind: "unmatched", source: null };
  const candidates = named.map((source) => ({ source, name: foldText(source.name, "NFKC") }));
  const normalized = candidates.find(({ name }) => name === folded);
  if (normalized) return { kind: "normalized", source: normalized.source };
  const lower = folded.toLowerCase();
  const partial = candidates.find(({ name }) => {
    const other = name.toLowerCase();
    return other !== "" && (other.includes(lower) || lower.includes(other));
  });
  return partial ? { kind: "partial", source: partial.source } : { kind: "unmatched", source: null };
}

/** What the overlay shows of the last capture. */
export function captureView(
  capture: Partial<ScreenCapture> | null,
  { configured, defaultMode = "screen" }: { configured: boolean; defaultMode?: string },
): CaptureView {
  const { thumbnail = "", context = {}, mode = defaultMode, prefill = "", intent } = capture ?? {};
  const missText = capture?.substituted ? substitutedMissText : windowMissText;
  return {
    thumbnail,
    context,
    mode,
    configured,
    prefill,
    windowMiss: missText(capture?.windowMiss),
    intentTool: intent?.kind === "tool" ? quoteText(intent.tool) : "",
  };
}
