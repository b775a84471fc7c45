/** Pictures for the shell: each operation decodes the bytes it is given and keeps the result as PNG bytes. */
import { readFile } from "node:fs/promises";
import type { ShellImage, ShellImages, Size } from "./desktopShell.ts";
import { pictureLibrary } from "./pictureLibrary.ts";

/** Holds an encoded picture of any usual format; PNG after every change. */
class EncodedImage implements ShellImage {
  readonly bytes: Uint8Array;
  /** As the picture is seen. */
  readonly size: Size;
  readonly isPng: boolean;
  /** Cameras write down how they were held, and leave the turning to whoever shows the photo. */
  readonly isTurned: boolean;

  constructor(bytes: Uint8Array, size: Size, isPng: boolean, isTurned = false) {
    this.bytes = bytes;
    this.size = size;
    this.isPng = isPng;
    this.isTurned = isTurned;
  }

  get isEmpty(): boolean {
    return this.bytes.length === 0;
  }
}

const empty = new EncodedImage(new Uint8Array(), { width: 0, height: 0 }, false);

export function createImages(): ShellImages {
  return {
    fromFile: (path) => readFile(path).then(decode, () => empty),
    fromPng: decode,
    async resize(image, { width, height }) {
      const source = encoded(image);
      const { size, isEmpty } = source;
      if (isEmpty || (width === undefined && height === undefined)) return image;
      const ratio = size.width / size.height;
      const target = {
        width: atLeastOne(width ?? height! * ratio),
        height: atLeastOne(height ?? width! / ratio),
      };
      const resized = await transform(source)
        .resize({ ...target, fit: pictureLibrary().ResizeFit.Fill })
        .png();
      return new EncodedImage(resized, target, true);
    },
    async crop(image, area) {
      const source = encoded(image);
      const { size } = source;
      const left = clamp(area.x, 0, size.width);
      const top = clamp(area.y, 0, size.height);
      const width = clamp(area.x + area.width, left, size.width) - left;
      const height = clamp(area.y + area.height, top, size.height) - top;
      if (width === 0 || height === 0) return empty;
      const cropped = await transform(source).crop(left, top, width, height).png();
      return new EncodedImage(cropped, { width, height }, true);
    },
    async toPng(image) {
      const source = encoded(image);
      return source.isPng || source.isEmpty ? source.bytes : transform(source).png();
    },
    async toJpeg(image, quality) {
      const source = encoded(image);
      return source.isEmpty ? source.bytes : transform(source).jpeg(clamp(quality, 0, 100));
    },
  };
}

async function decode(bytes: Uint8Array): Promise<EncodedImage> {
  try {
    const { width, height, format, orientation = 1 } = await transform({ bytes }).metadata(true);
    const isTurned = orientation > 1 && orientation <= 8;
    const size = isTurned && orientation > 4 ? { width: height, height: width } : { width, height };
    return new EncodedImage(bytes, size, format === "png" && !isTurned, isTurned);
  } catch {
    return empty;
  }
}

function transform({ bytes, isTurned = false }: { bytes: Uint8Array; isTurned?: boolean }) {
  const picture = new (pictureLibrary().Transformer)(bytes);
  return isTurned ? picture.rotate() : picture;
}

function encoded(image: ShellImage): EncodedImage {
  if (!(image instanceof EncodedImage)) throw new TypeError("This picture was made by another host.");
  return image;
}

function atLeastOne(length: number): number {
  return Math.max(1, Math.round(length));
}

function clamp(value: number, least: number, most: number): number {
  return Math.min(most, Math.max(least, Math.round(value)));
}
