import { StringDecoder } from "node:string_decoder";

/** Takes a text apart into lines as its bytes come in, in a time that doesn't grow with the length of a line. */
export class LineSplitter {
  readonly #decoder = new StringDecoder("utf8");
  #pieces: string[] = [];

  /** The lines that these bytes complete, without their line feeds. */
  push(bytes: Buffer): string[] {
    const [first = "", ...others] = this.#decoder.write(bytes).split("\n");
    this.#pieces.push(first);
    const last = others.pop();
    if (last === undefined) return [];
    const lines = [this.#pieces.join(""), ...others];
    this.#pieces = [last];
    return lines;
  }

  /** What stands after the last line feed. */
  rest(): string {
    return this.#pieces.join("");
  }
}
