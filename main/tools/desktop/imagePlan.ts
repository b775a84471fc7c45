/** What becomes of an image: its size, its format and its place. */
import { clamp, isRecord, textOf, trimmed } from "../../../common/records.ts";
import { clipText } from "../../../common/text/text.ts";
import type { ImageWrite } from "../../../common/tools/services.ts";
import type { ToolArguments } from "../../../common/tools/toolDefinition.ts";

/**
 * The source is left out because the plan is worked out from arguments and dimensions alone;
 * whoever carries it out adds the file to read.
 */
export type ImageTransformPlan = Omit<ImageWrite, "source"> & { quality: number };
interface Size {
  width: number;
  height: number;
}
type Crop = NonNullable<ImageWrite["crop"]>;

export const imageFormats = ["png", "jpeg"] as const;
/**
 * Both spellings lead to one format, and `extensions` turns it back into the extension for a
 * default name: `photo.jpeg` becomes `photo-800w.jpg`.
 */
const formatsByName: Readonly<Record<string, ImageWrite["format"]>> = {
  png: "png",
  jpg: "jpeg",
  jpeg: "jpeg",
};
const extensions = { png: "png", jpeg: "jpg" } as const;
const defaultQuality = 82;
/** More take minutes and all of the memory. */
const maxPixels = 100_000_000;

/**
 * Works out the whole result without touching a file and returns problems as `error` instead of
 * throwing. The crop is settled first, since the target size follows the shape of the cropped
 * part. A `photo.jpg` of 4000×3000 with a width of 800 gives 800×600 and `photo-800w.jpg`.
 */
export function planImageTransform(
  args: ToolArguments,
  source: Size,
): ImageTransformPlan | { error: string } {
  const path = trimmed(args.path);
  const output = trimmed(args.output);
  if (!path) return { error: "no image path given" };
  // Written as a negation so that `NaN` is refused too.
  if (!(source.width > 0 && source.height > 0)) return { error: "the source image reports no dimensions" };

  // A named format goes before the extension of the output, and that before the extension of the
  // source. An unknown format is refused when it was asked for, but a source with an unknown
  // extension falls back to PNG.
  const asked = trimmed(args.format).toLowerCase() || extensionOf(output);
  const format = asked ? formatNamed(asked) : (formatNamed(extensionOf(path)) ?? "png");
  if (!format) {
    return { error: `cannot write ${clipText(asked, 40)} — this can write ${imageFormats.join(" or ")}` };
  }
  const crop = isRecord(args.crop) ? cropWithin(args.crop, source) : undefined;
  if (typeof crop === "string") return { error: crop };
  // Half a pixel may be cut off, but not written.
  const base = crop ? { width: wholePixels(crop.width), height: wholePixels(crop.height) } : source;
  const wanted = { width: numberFrom(args.width, 0), height: numberFrom(args.height, 0) };
  // `NaN` passes this check, and `targetSize` then treats that side as not given, just like 0.
  if (wanted.width < 0 || wanted.height < 0) return { error: "width and height must be positive" };
  const size = targetSize(wanted, base, args.enlarge === true);
  // The limit rises to the size of the source, so an image of 12000×10000 can still be converted
  // at its own size.
  if (size.width * size.height > Math.max(maxPixels, source.width * source.height)) {
    return {
      error: `${size.width}×${size.height} is too large — this writes up to ${maxPixels / 1e6} million pixels`,
    };
  }

  // Measured against the cropped part, so a crop without a resize is named `converted`.
  const isResized = size.width !== base.width || size.height !== base.height;
  const extension = extensionOf(path);
  const stem = extension ? path.slice(0, -extension.length - 1) : path;
  const suffix = isResized ? `${size.width}w` : "converted";
  const outPath = output || `${stem}-${suffix}.${extensions[format]}`;
  // Compares spellings only. Links to the source have to be found by the caller, who can look at
  // the files.
  if (outPath === path) return { error: overOriginalText };
  const wantedQuality = numberFrom(args.quality, defaultQuality);
  // 90.6 becomes 91, and the clamp below turns 0 into 1 and 500 into 100.
  const quality = Number.isNaN(wantedQuality) ? defaultQuality : Math.round(wantedQuality);
  return { outPath, format, ...size, quality: clamp(quality, 1, 100), ...(crop && { crop }) };
}

export const overOriginalText = "refusing to write over the original — pass a different `output`";

/** A side that isn't given, or is no number, follows the other one. */
function targetSize({ width, height }: Size, base: Size, mayEnlarge: boolean): Size {
  if (!width && !height) return { width: base.width, height: base.height };
  const size = {
    width: wholePixels(width || (height * base.width) / base.height),
    height: wholePixels(height || (width * base.height) / base.width),
  };
  // One factor for both sides keeps the asked shape: 8000×3000 from a base of 4000×3000 is scaled
  // by 0.5 to 4000×1500.
  const scale = mayEnlarge ? 1 : Math.min(1, base.width / size.width, base.height / size.height);
  return scale === 1
    ? size
    : { width: wholePixels(size.width * scale), height: wholePixels(size.height * scale) };
}

/**
 * A thin image could otherwise lose a side: 4000×10 at a width of 100 has a height of 0.25, which
 * is raised to 1.
 */
const wholePixels = (value: number) => Math.max(1, Math.round(value));

/** Or why it can't be cut out. */
function cropWithin(given: ToolArguments, source: Size): Crop | string {
  const x = numberFrom(given.x, 0);
  const y = numberFrom(given.y, 0);
  // Without a width the crop reaches the right edge, so an `x` of 3000 in 4000 leaves 1000. An `x`
  // beyond the edge makes this negative, and the next check refuses it.
  const width = numberFrom(given.width, source.width - x);
  const height = numberFrom(given.height, source.height - y);
  // Asking for `>= 0` also catches the `NaN` that `numberFrom` gives for unreadable values.
  if (![x, y, width, height].every((value) => value >= 0)) return "crop needs non-negative numbers";
  if (width < 1 || height < 1) return "a crop must keep at least one pixel";
  if (x + width > source.width || y + height > source.height) {
    return `crop ${width}×${height} at ${x},${y} falls outside the ${source.width}×${source.height} image`;
  }
  return { x, y, width, height };
}

/** Models also write numbers as texts. */
function numberFrom(value: unknown, fallback: number): number {
  // `Number` would turn null and an empty text into 0, which would be taken for a real value
  // instead of a missing one.
  if (value === undefined || value === null || value === "") return fallback;
  const number = Number(value);
  return Number.isFinite(number) ? number : Number.NaN;
}

function formatNamed(name: string): ImageWrite["format"] | undefined {
  // Own keys only, so that a name such as `constructor` finds no inherited member.
  return Object.hasOwn(formatsByName, name) ? formatsByName[name] : undefined;
}

/** In lower case, without its dot. */
function extensionOf(path: string): string {
  const name = textOf(path).split(/[\\/]/).at(-1) ?? "";
  const dot = name.lastIndexOf(".");
  // A dot at the start makes a hidden name and no extension. Only the last part of the path is
  // searched, so a dot in a folder name doesn't count.
  return dot > 0 ? name.slice(dot + 1).toLowerCase() : "";
}
