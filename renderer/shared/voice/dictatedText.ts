/** Puts the words that are being said into a text that the user may change meanwhile. */

interface TextRange {
  start: number;
  end: number;
}

/** A text with the words of one utterance in it, whose place they keep. */
export interface DictatedText extends TextRange {
  text: string;
  /** Right behind the words. */
  caret: number;
}

/**
 * Puts what was said into a place of a text, or behind it, with blanks where words would touch. Where the same utterance
 * was written before, its words are replaced; null when the user has changed them since.
 */
export function insertDictation(
  text: string,
  where: TextRange | DictatedText | null,
  said: string,
): DictatedText | null {
  const place = where && "text" in where ? movedPlace(where, text) : where;
  if (where && !place) return null;
  const before = place ? text.slice(0, place.start) : text.trimEnd();
  const after = place ? text.slice(place.end) : "";
  const head = before + (/\S$/.test(before) && /^\S/.test(said) ? " " : "") + said;
  const gap = /^\S/.test(after) && /\S$/.test(said) ? " " : "";
  const end = head.length + gap.length;
  return { text: head + gap + after, start: before.length, end, caret: head.length };
}

/** Where the words stand now that the text around them may have changed. */
function movedPlace({ text, start, end }: DictatedText, now: string): TextRange | null {
  if (now.startsWith(text.slice(0, end))) return { start, end };
  const moved = now.length - text.length;
  return now.endsWith(text.slice(start)) ? { start: start + moved, end: end + moved } : null;
}
