/** How the overlay speaks of each kind of capture. */
interface CaptureModeText {
  label: string;
  placeholder: string;
  /** The kind of capture is named even beside a picture of it. */
  alwaysNamed?: true;
  /** The user may send it without writing anything. */
  mayBeEmpty?: true;
}

const ask = (question: string, enter = "run") => `${question}  (Enter to ${enter}, Esc to dismiss)`;

const screen: CaptureModeText = {
  label: "Screen",
  placeholder: ask("What should Morvane do with what's on screen?"),
};

const captureModes = new Map<string, CaptureModeText>([
  ["text", { label: "Text", placeholder: ask("Ask Morvane anything…") }],
  ["context", { label: "Context", placeholder: ask("What should Morvane do with the active app?") }],
  ["window", { label: "Active window", placeholder: ask("What should Morvane do with this window?") }],
  ["screen", screen],
  [
    "investigate",
    {
      label: "Investigate",
      placeholder: ask("What's going wrong?", "investigate what's on screen"),
      alwaysNamed: true,
      mayBeEmpty: true,
    },
  ],
  [
    "tool-shortcut",
    { label: "Tool", placeholder: ask("What should Morvane use it for?"), alwaysNamed: true },
  ],
]);

export function captureMode(mode: string): CaptureModeText {
  return captureModes.get(mode) ?? screen;
}
