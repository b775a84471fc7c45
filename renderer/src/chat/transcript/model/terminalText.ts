const esc = String.fromCharCode(27);
const bell = String.fromCharCode(7);
/** Colours, moves of the cursor, titles of the terminal's window. */
const codePattern = new RegExp(
  `${esc}(?:\\[[0-?]*[ -/]*[@-~]?|\\][^\\n${bell}${esc}]*(?:${bell}|${esc}\\\\)?|[ -/]*[0-~]?)`,
  "g",
);
const lineStartPattern = new RegExp(`${esc}\\[1?G`, "g");
const emptiedPattern = new RegExp(`^(?:.*${esc}\\[2K|${esc}\\[0?K)`);

/** What a command printed, without its codes for the terminal; of a line that it wrote anew the last state. */
export function terminalText(printed: string): string {
  if (!printed.includes(esc) && !printed.includes("\r")) return printed;
  const lines = printed.replace(lineStartPattern, "\r").replaceAll("\r\n", "\n").split("\n");
  return lines.map(lastState).join("\n").replace(codePattern, "");
}

function lastState(line: string): string {
  const states = line.split("\r");
  const last = states.findLast(
    (state) => emptiedPattern.test(state) || state.replace(codePattern, "") !== "",
  );
  return last?.replace(emptiedPattern, "") ?? "";
}
