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

/** Cells of a spreadsheet bring a picture of themselves, too, but are meant as text; a copied file brings its name. */
export function filesFromPaste(transfer: DataTransfer): File[] {
  const names = new Set([...transfer.files].map(({ name }) => name));
  const lines = transfer.getData("text/plain").split(/[\r\n]+/);
  const isText = lines.some((line) => line.trim() !== "" && !names.has(fileNameIn(line)));
  return isText ? [] : filesFromTransfer(transfer);
}

/** Of a path or an address on this machine. */
function fileNameIn(line: string): string {
  const name = line.trim().replace(/^.*[\\/]/, "");
  try {
    return line.startsWith("file:") ? decodeURIComponent(name) : name;
  } catch {
    return name;
  }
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
