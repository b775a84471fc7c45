/** The desktop's services in the form in which tools use them. */
import { existsSync } from "node:fs";
import { mkdir, writeFile } from "node:fs/promises";
import { dirname } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import type { BackgroundProcess, PageCapture, SpawnRequest } from "../../../common/tools/services.ts";
import type { DesktopShell, ShellImage } from "../../platform/desktopShell.ts";
import { createSpawner } from "../../tools/shell/backgroundSpawner.ts";
import type { TurnCapabilities } from "../../turn/state/turnRequest.ts";

const pageSize = { width: 1280, height: 800 };
/** What a page needs to draw itself after it has loaded. */
const settleMs = 900;

/** `trackedHelpers` are the processes that must end with the program; `loadTimeoutMs` is for pages to capture. */
export function desktopCapabilities(
  { windows, images, clipboard }: Pick<DesktopShell, "windows" | "images" | "clipboard">,
  trackedHelpers: Set<BackgroundProcess>,
  loadTimeoutMs = 30_000,
): TurnCapabilities {
  const spawn = createSpawner({ onExit: (process) => trackedHelpers.delete(process) });
  const readImage = async (path: string): Promise<ShellImage> => {
    const image = await images.fromFile(path);
    if (image.isEmpty) throw new Error("not a readable image");
    return image;
  };

  // A process that has already ended is not added: the exit handler that takes processes out of
  // the set may have run by then, and the entry would stay.
  function trackedSpawn(request: SpawnRequest): BackgroundProcess {
    const process = spawn(request);
    if (process.running) trackedHelpers.add(process);
    return process;
  }

  // Loads the page in a hidden window, lets it settle and writes a PNG. The folder of `path` must
  // exist already, because `writeFile` doesn't make it.
  const capturePageImage: PageCapture = async ({ url, path }) => {
    const window = windows.create({ ...pageSize, visible: false });
    try {
      await inTime(window.loadUrl(url), loadTimeoutMs);
      await wait(settleMs);
      const picture = await window.capturePage();
      if (picture.isEmpty) throw new Error("the page could not be captured");
      await writeFile(path, await images.toPng(picture));
      return { path };
    } finally {
      // Runs after a timeout or a failed capture too; otherwise an invisible window would stay
      // open.
      window.destroy();
    }
  };

  return {
    spawn: trackedSpawn,
    capture: capturePageImage,
    clipboard,
    images: {
      measure: async (path) => (await readImage(path)).size,
      exists: (path) => existsSync(path),
      // Reads, crops, resizes and encodes, in that order. `quality` matters only for JPEG.
      async write({ source, outPath, format, width, height, quality = 90, crop }) {
        const read = await readImage(source);
        // Cropping comes first, so `crop` refers to the source while `width` and `height` describe
        // the result. From a 4000 × 3000 image, a crop of 800 × 600 with a wanted size of 400 ×
        // 300 is halved once.
        const cropped = crop ? await images.crop(read, crop) : read;
        const { size } = cropped;
        // An image that already has the wanted size skips the resize.
        const fits = size.width === width && size.height === height;
        const image = fits ? cropped : await images.resize(cropped, { width, height });
        const bytes = await (format === "jpeg" ? images.toJpeg(image, quality) : images.toPng(image));
        if (bytes.length === 0) throw new Error(`the ${format} encoder produced no bytes`);
        // The folder is made only once there are bytes to write, so a failed encoding leaves no
        // empty folder behind.
        await mkdir(dirname(outPath), { recursive: true });
        await writeFile(outPath, bytes);
        return { path: outPath, ...image.size, bytes: bytes.length };
      },
    },
  };
}

/** Some pages never finish loading. */
async function inTime(loaded: Promise<void>, timeoutMs: number): Promise<void> {
  let timer: NodeJS.Timeout | undefined;
  const tooLate = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error("the page did not load in time")), timeoutMs);
  });
  // Clears the timer when the page wins, as it would otherwise keep running for up to the whole
  // limit. The race also handles the loser, so a load that fails after the timeout causes no
  // unhandled rejection.
  await Promise.race([loaded, tooLate]).finally(() => clearTimeout(timer));
}
