/*
 * Resizes, crops or converts an image into another file, leaving the source as it was. The paths
 * are resolved first, then the source is measured, and `planImageTransform` turns the arguments
 * and that size into a plan or a refusal. Before the images service writes the plan, the output is
 * checked against the source and against existing files. The permission hooks judge the same
 * arguments before a run, so a change to how outputs are chosen or replaced concerns them too.
 */
import { type BigIntStats, statSync } from "node:fs";
import { dirname } from "node:path";
import { errorText, textOf, trimmed } from "../../../common/records.ts";
import { clipText } from "../../../common/text/text.ts";
import type { ToolArguments, ToolContext, ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import { callPath, pathsUse } from "../files/callFolder.ts";
import { cancelledResult, failedResult, succeededResult } from "../files/toolResults.ts";
import { judgeOverwrite } from "../files/writeFile.ts";
import { imageFormats, overOriginalText, planImageTransform } from "./imagePlan.ts";

const name = "transform_image";
const formats = imageFormats.join(" or ");
const shown = (text: unknown) => clipText(text, 200);

/** Writes an image anew in another size, part or format. The image itself stays as it is. */
export function createTransformImageTool(): ToolDefinition {
  return {
    name,
    effect: "write",
    description: `Resize, crop or convert an image file. A width alone keeps the aspect ratio; nothing is enlarged past the source unless asked. Writes ${formats} to a NEW file beside the original (or to \`output\`), never over the source.`,
    parameters,
    tier: "prompt",
    stop: "cancel",
    requires: { capabilities: ["images"] },
    surface: "desktop",
    effects: ["worktree"],
    cost: "cheap",
    category: "Images",
    // Without `overwrite` the run refuses an existing output, so there is nothing to judge. The
    // output is passed on as `path`, because `args.path` names the image that is read.
    classify: (args, context) =>
      args.overwrite === true ? judgeOverwrite({ ...args, path: trimmed(args.output) }, context) : "safe",
    // Uses the same resolution as the run, so that the declared paths are spelled like those used
    // later.
    capabilityUse(args, context) {
      const { path, output } = resolvedPaths(args, context);
      // Without a name for it, the new file stands beside the old one.
      return pathsUse(name, path ? [path, output || dirname(path)] : []);
    },
    summarize({ path, width, height }) {
      // A side that is left out shows as `auto`, and with neither side the size isn't mentioned.
      const size = width || height ? ` to ${textOf(width) || "auto"}×${textOf(height) || "auto"}` : "";
      return `transform ${clipText(path, 80)}${size}`;
    },
    // Failures come back as results and not as exceptions. The checks stand before the snapshot
    // and the write, so a refused call leaves the disk alone.
    async run(args, context) {
      const cancelled = cancelledResult(name, context);
      if (cancelled) return cancelled;
      const { images } = context;
      if (!images) return failedResult(name, "no image backend is available in this session");
      const { path: source, output } = resolvedPaths(args, context);
      if (!source) return failedResult(name, "no image path given");
      let size: { width: number; height: number };
      try {
        // The plan needs the real dimensions for the aspect ratio and the crop bounds, so an
        // unreadable source ends the run here.
        size = await images.measure(source);
      } catch (error) {
        return failedResult(name, `could not read ${shown(source)} as an image: ${shown(errorText(error))}`);
      }
      // The resolved paths come after the spread to replace the raw ones. The default name is
      // thereby built beside the resolved source, and an empty output still asks for that default.
      const plan = planImageTransform({ ...args, path: source, output }, size);
      if ("error" in plan) return failedResult(name, plan.error);
      const { outPath, format, crop } = plan;
      // Stands apart from the `overwrite` check below, because leave to replace an output is no
      // leave to replace the source.
      if (isSameFile(source, outPath)) return failedResult(name, overOriginalText);
      // Just the boolean `true` counts as leave; a text "true" doesn't.
      if (args.overwrite !== true && images.exists(outPath)) {
        return failedResult(
          name,
          `${shown(outPath)} already exists — pass overwrite: true or a different output`,
        );
      }
      try {
        // A missing snapshot must not keep the file from being written.
        await context.beforeFileMutation?.(outPath).catch(() => {});
        // The reported path, dimensions and bytes are those that the write returns, not those that
        // were planned.
        const { path, width, height, bytes } = await images.write({ ...plan, source });
        const isResized = plan.width !== size.width || plan.height !== size.height;
        // A crop goes first, so an image that was both cropped and resized is called cropped. A
        // mere conversion gets no such note.
        const change = crop ? "cropped" : isResized ? "resized" : "";
        const from = change && ` (${change} from ${size.width}×${size.height})`;
        const output = `Wrote ${shown(path)} — ${width}×${height} ${format}, ${sizeText(bytes)}${from}`;
        return succeededResult(name, output, { path, width, height, bytes });
      } catch (error) {
        return failedResult(name, `could not write ${shown(outPath)}: ${shown(errorText(error))}`);
      }
    },
    render: ({ output }) => output,
  };
}

/** Empty where none is given. */
function resolvedPaths(args: ToolArguments, context: ToolContext): { path: string; output: string } {
  // An empty path stays empty instead of being resolved, so that callers can still tell that none
  // was given.
  const resolved = (path: string) => path && callPath({ ...args, path }, context);
  return { path: resolved(trimmed(args.path)), output: resolved(trimmed(args.output)) };
}

/** Also by another spelling, or by a link of either kind. */
function isSameFile(path: string, other: string): boolean {
  // `statSync` follows symbolic links, and hard links share their inode, so both kinds lead to the
  // same numbers. `bigint` keeps large inode numbers exact, where rounding could make two files
  // look like one.
  const look = (file: string): BigIntStats | undefined => {
    try {
      return statSync(file, { bigint: true });
    } catch {
      return undefined;
    }
  };
  const [found, second] = [look(path), look(other)];
  // Inode numbers are unique only within a device, hence the second comparison. A new output has
  // no stats and so differs from the source. Without the first check, two missing files would
  // count as the same.
  return found !== undefined && found.ino === second?.ino && found.dev === second.dev;
}

function sizeText(bytes: number): string {
  // The negation also catches `NaN`, which a plain `bytes < 0` would let through.
  if (!(bytes >= 0)) return "unknown size";
  if (bytes < 1024) return `${bytes} B`;
  // Steps are of 1024, so 1536 bytes read as 1.5 KB.
  return bytes < 1024 ** 2 ? `${(bytes / 1024).toFixed(1)} KB` : `${(bytes / 1024 ** 2).toFixed(1)} MB`;
}

const number = (description: string) => ({ type: "number", description });

/**
 * Built while the module loads, so the `number` helper must stand above it. The tool may use it
 * from further up, because that code runs only when the tool is created.
 */
const parameters = {
  type: "object",
  properties: {
    path: { type: "string", description: "Absolute path to the image to read." },
    width: number("Target width in pixels. With no height, the aspect ratio is kept."),
    height: number("Target height in pixels. With no width, the aspect ratio is kept."),
    format: {
      type: "string",
      enum: imageFormats,
      description: "Output format. Defaults to the output file's extension, else PNG.",
    },
    quality: number("JPEG quality, 1–100 (default 82). Ignored for PNG."),
    crop: {
      type: "object",
      description: "Region to keep, in source pixels, before any resize.",
      properties: {
        x: { type: "number" },
        y: { type: "number" },
        width: { type: "number" },
        height: { type: "number" },
      },
    },
    output: { type: "string", description: "Where to write. Defaults to a new file beside the original." },
    overwrite: {
      type: "boolean",
      description: "Allow replacing an existing output file (default false).",
    },
    enlarge: {
      type: "boolean",
      description: "Allow scaling up past the source's own resolution (default false).",
    },
  },
  required: ["path"],
};
