/** What a prompt asks of the user's past: which time, which words, and whether a summary is wanted. */
import { type ActivitySpan, activityFold } from "./activityRecords.ts";

const dayMs = 86_400_000;

interface DayTimes {
  now: number;
  yesterday: number;
  today: number;
  noon: number;
  tomorrow: number;
}

/** By the calendar: a day isn't always 24 hours long. */
export function dayTimes(now: number): DayTimes {
  const at = (day: number, hour = 0) => {
    const date = new Date(now);
    date.setHours(0, 0, 0, 0);
    date.setDate(date.getDate() + day);
    return date.setHours(hour);
  };
  return { now, yesterday: at(-1), today: at(0), noon: at(0, 12), tomorrow: at(1) };
}

type Satisfies = (span: ActivitySpan, times: DayTimes) => boolean;

const duringToday: Satisfies = ({ startTs, endTs }, { today, tomorrow }) =>
  startTs < tomorrow && endTs >= today;
const duringMorning: Satisfies = (span, times) =>
  duringToday(span, times) && span.startTs < times.noon && span.startTs <= times.now;
const lately: Satisfies = ({ startTs, endTs }, { now }) => endTs >= now - dayMs && startTs <= now;

const phrases = {
  today: { pattern: /\btoday\b/, satisfies: duringToday },
  yesterday: {
    pattern: /\byesterday\b/,
    satisfies: ({ startTs, endTs }, { today, yesterday }) => startTs < today && endTs >= yesterday,
  },
  recent: { pattern: /\brecent(?:ly)?\b/, satisfies: lately },
  "before-lunch": { pattern: /\bbefore (?:the )?lunch\b/, satisfies: duringMorning },
  morning: { pattern: /\bmorning\b/, satisfies: duringMorning },
  "before-meeting": { pattern: /\b(?:before|prior to) (?:the )?meeting\b/, satisfies: lately },
  "earlier-today": { pattern: /\bearlier today\b/, satisfies: duringMorning },
} satisfies Record<string, { pattern: RegExp; satisfies: Satisfies }>;

export type TimePhrase = keyof typeof phrases;

export function timePhrases(prompt: string): TimePhrase[] {
  const text = activityFold(prompt);
  return (Object.keys(phrases) as TimePhrase[]).filter((phrase) => phrases[phrase].pattern.test(text));
}

/** Those of the phrases that a span satisfies. */
export function matchTimePhrases(
  span: ActivitySpan,
  asked: readonly TimePhrase[],
  times: DayTimes,
): TimePhrase[] {
  return asked.filter((phrase) => phrases[phrase].satisfies(span, times));
}

const stopWords = new Set(
  "a about after again all an and are at before by can for from give i in is it me my of on or please the this to what was were which with yesterday today recent recently morning lunch".split(
    " ",
  ),
);
const genericWords = new Set(
  "activity history standup stand up summary summarize summarise recap doing working continue did do day".split(
    " ",
  ),
);
const timeWords = new Set(["earlier", "meeting", "prior"]);

export function activityWords(text: string): string[] {
  return activityFold(text)
    .split(/[^\p{L}\p{N}]+/u)
    .filter((word) => word.length > 1);
}

export function promptKeywords(prompt: string): string[] {
  return activityWords(prompt)
    .filter((word) => !stopWords.has(word))
    .map(stemWord);
}

export function stemWord(word: string): string {
  if (word.length <= 3) return word;
  if (word.endsWith("ies")) return `${word.slice(0, -3)}y`;
  return /[^s]s$/.test(word) ? word.slice(0, -1) : word;
}

/** Whether beside the time nothing particular is asked for. */
export function isTimeOnly(keywords: readonly string[]): boolean {
  return keywords.every((word) => genericWords.has(word) || timeWords.has(word));
}

const summaryPatterns = [
  /activity history/,
  /stand[ -]?up/,
  /\b(?:summary|summari[sz]e|recap)\b/,
  /\b(?:what|where) (?:was|were) i (?:doing|working)\b/,
  /\bwhat did i do\b/,
  /\bcontinue\b.*\b(?:doing|work|working)\b/,
];

export function isActivitySummaryAsk(prompt: string, keywords = promptKeywords(prompt)): boolean {
  if (!keywords.every((word) => genericWords.has(word))) return false;
  const text = activityFold(prompt);
  return summaryPatterns.some((pattern) => pattern.test(text));
}
