/** Tells sed scripts that only choose, print, drop or replace lines from those that write files or run commands. */
import type { ShellWord } from "./commandText.ts";

export function isHarmlessSed(args: readonly ShellWord[]): boolean {
  const scripts: ShellWord[] = [];
  const operands: ShellWord[] = [];
  for (let at = 0; at < args.length; at++) {
    const word = args[at] as ShellWord;
    const [, attached] = /^(?:-[nErsuz]*e|--expression=)(.*)$/s.exec(word.value) ?? [];
    if (attached) scripts.push({ ...word, value: attached });
    else if (attached === "") scripts.push(...args.slice(++at, at + 1));
    else if (!word.value.startsWith("-")) operands.push(word);
    else if (!/^-[nErsuz]+$/.test(word.value)) return false;
  }
  const read = scripts.length > 0 ? scripts : operands.slice(0, 1);
  // What isn't safe, such as a backslash in double quotes, reaches sed differently than it reads here.
  return read.length > 0 && read.every(({ value, safe }) => safe && harmlessScript.test(value));
}

/** Only simple sets of characters: programs differ on whether a delimiter ends a pattern inside brackets. */
const characterSet = String.raw`\[\^?(?:\[:[a-z]+:\]|[^\]\\[/|,#\n])+\]`;
const pattern = (delimiter: string) => String.raw`(?:${characterSet}|[^\\[\n${delimiter}]|\\[^\n])*`;
const replacement = (delimiter: string) => String.raw`(?:[^\\\n${delimiter}]|\\[^\n])*`;
const substitutions = ["/", "\\|", ",", "#"].map(
  (mark) => `s${mark}${pattern(mark)}${mark}${replacement(mark)}${mark}[gIip\\d]*`,
);
const address = String.raw`(?:\d+|\$|/${pattern("/")}/)`;
const command = String.raw`(?:${address}(?:,(?:${address}|[+~]\d+))?)?!?(?:[pdqDP=]|${substitutions.join("|")})`;
const harmlessScript = new RegExp(String.raw`^(?:[\s;]*${command}(?=[\s;]|$))+[\s;]*$`);
