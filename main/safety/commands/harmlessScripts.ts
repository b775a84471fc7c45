/** Tells the scripts that only choose and print lines from those that write files, run commands or tell secrets. */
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

/** By -v or by "%n" in its format, printf can assign any variable, PATH among them. */
export function isHarmlessPrintf([first, second]: readonly ShellWord[]): boolean {
  const hasEnd = first?.value === "--";
  const { value, bare, variables } = (hasEnd ? second : first) ?? { value: "", bare: "", variables: [] };
  // "%%" only prints a percent sign.
  const assigns = /%[-+ #'*.\d]*[hjlLtz]*[n$]/.test(value.replaceAll("%%", ""));
  return !assigns && (hasEnd || !value.startsWith("-")) && !/[*?[{]/.test(bare) && variables.length === 0;
}

/** A filter of jq must not read the environment or further filters. A field's name follows a dot. */
export function isHarmlessFilter(text: string): boolean {
  return !/(?<![\w.])(?:env|ENV|import|include|get_search_list)\b/.test(text);
}

export function isHarmlessJq(operands: readonly ShellWord[]): boolean {
  // A pattern may become a filter, by the name of a file.
  return operands.every(
    ({ value, bare }) =>
      isHarmlessFilter(value) && (!/[*?[{]/.test(bare) || /^\.[^{]*$|\.jsonl?$/.test(bare)),
  );
}

/** Only the separator and variables may stand before the script, and it neither writes, starts nor looks elsewhere. */
export function isHarmlessAwk(args: readonly ShellWord[]): boolean {
  let at = 0;
  while (/^-[Fv]/.test(args[at]?.value ?? "")) at += args[at]?.value.length === 2 ? 2 : 1;
  const { value = "", safe = false } = args[at] ?? {};
  return (
    safe &&
    !value.startsWith("-") &&
    !/\b(?:system|getline|ENVIRON|SYMTAB|PROCINFO|ARG[CV]|close)\b|@|\\\n|print.*[>|]/s.test(value) &&
    // What follows may be a variable that is set, but neither an option nor another machine.
    args.slice(at + 1).every((word) => !/^-|\/inet/.test(word.value))
  );
}
