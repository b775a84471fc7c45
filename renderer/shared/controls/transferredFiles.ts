/** Files that come by pasting, dropping or choosing them. */

const imageTypes = ["image/png", "image/jpeg", "image/webp", "image/gif"];

/** A file without a type is judged by its content. */
export function mayBeImage(type: string): boolean {
  return type === "" || imageTypes.includes(type.toLowerCase());
}

export function filesFromTransfer({ files, items }: Pick<DataTransfer, "files" | "items">): File[] {
  const given =
    files.length > 0
      ? [...files]
      : [...items].flatMap((item) => (item.kind === "file" ? (item.getAsFile() ?? []) : []));
  return given.filter(({ type }) => mayBeImage(type));
}

export function transferHasImages({ items, types }: Pick<DataTransfer, "items" | "types">): boolean {
  const files = [...items].filter(({ kind }) => kind === "file");
  if (files.length > 0) return files.some(({ type }) => mayBeImage(type));
  return types.some((type) => type.toLowerCase() === "files");
}

export function readAsDataUrl(file: File): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    const fail = (text: string) => () => reject(new Error(text));
    reader.onerror = fail("Mivo could not read that image.");
    reader.onabort = fail("Reading that image was cancelled.");
    reader.onload = () => {
      if (typeof reader.result === "string") resolve(reader.result);
      else fail("Mivo could not read that image.")();
    };
    reader.readAsDataURL(file);
  });
}
