import { StringDecoder } from "node:string_decoder";

/** Takes a text apart into lines as its bytes come in, in a time that doesn't grow with the length of a line. */
export class LineSplitter {
  readonly #decoder = new StringDecoder("utf8");
  readonly #lineEnd: string | RegExp;
  #pieces: string[] = [];
  #restLength = 0;

  constructor({ lineEnd = "\n" }: { lineEnd?: string | RegExp } = {}) {
    this.#lineEnd = lineEnd;
  }

  /** The lines that these bytes complete, without their ends. */
  push(bytes: Buffer): string[] {
    const [first = "", ...others] = this.#decoder.write(bytes).split(this.#lineEnd);
    this.#pieces.push(first);
    this.#restLength += first.length;
    const last = others.pop();
    if (last === undefined) return [];
    const lines = [this.#pieces.join(""), ...others];
    this.#pieces = [last];
    this.#restLength = last.length;
    return lines;
  }

  /** What stands after the last line end. */
  rest(): string {
    return this.#pieces.join("");
  }

  get restLength(): number {
    return this.#restLength;
  }
}
