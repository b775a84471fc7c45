const rightToLeftPattern = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc\u{10800}-\u{10fff}\u{1e800}-\u{1efff}]/u;

/**
 * The direction of a text's first letter, as `dir="auto"` has it. In a text box that attribute looks through the whole
 * text for each of its lines, which takes seconds for a long one.
 */
export function textDirection(text: string): "ltr" | "rtl" {
  const [letter = ""] = /\p{L}/u.exec(text) ?? [];
  return rightToLeftPattern.test(letter) ? "rtl" : "ltr";
}
