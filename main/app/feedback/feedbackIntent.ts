/** Tells messages about the program itself from tasks, so that complaints reach its makers and no tracker of the user's. */
import type { FeedbackRoute } from "../../turn/runners/chatSession.ts";

const words = (text: string) => new Set(text.split(" "));

/**
 * A filing verb alone never opens the form; a report noun must be there as well.
 */
const filingVerbs = words("report file log raise submit send give leave open flag lodge");
const reportNouns = words(
  "report reports bug bugs issue issues problem problems feedback complaint complaints defect defects glitch",
);
/**
 * Words that add no content to a request: "hey can you help me report a bug" consists of nothing
 * else and opens an empty form. Contractions are written with a straight apostrophe, because
 * tokensOf turns curly ones into it.
 */
const fillers = words(
  "a an the this that these those some new my our me us we you your i i'd i'm i've id im ive let's lets please pls plz kindly just quick quickly can could would will want wanna wish need to like hey hi hello help for of another it",
);
/**
 * A filing verb inside a clause counts as asked for only right after one of these: "can you file a
 * bug" does, "why does the bug report script fail" doesn't.
 */
const politeWords = words("please pls plz kindly can could would you u and then also to i we just maybe");
const articles = words("a an the my our");
const pronouns = words("it this that them these those");

/** The pattern stands alone, and is no part of a longer word. */
const whole = (pattern: string) => `(?<![\\p{L}\\p{N}'’])(?:${pattern})(?![\\p{L}\\p{N}'’])`;

const products =
  "mivo|morvane|stop button|approval card|session list|transcript|composer|dictation|tool list|chat window|model picker|toolbelt|live mode|feedback form|home screen|new chat";
/**
 * Spaces in a name match any amount of whitespace or none, so "stopbutton" is found like "stop
 * button"; a possessive ending is allowed too.
 */
const productPattern = new RegExp(whole(`(?:${products.replaceAll(" ", "\\s*")})(?:['’]?s)?`), "iu");

const complaints =
  "broken|breaks|broke|not working|doesn['’]?t work|does not work|isn['’]?t working|won['’]?t work|wrong|fail|fails|failing|failed|crash|crashes|crashed|bug|error|glitch|confusing|confused|weird|stuck|hangs|freezes|frozen|can['’]?t|cannot|unusable|flicker|flickers|flickering|hard to|too slow|no longer";
const complaintPattern = new RegExp(whole(complaints.replaceAll(" ", "\\s+")), "iu");

const trackers = "beads|bd|github|gh|gitlab|jira|linear|asana|trello|notion|sentry|clickup|youtrack|bugzilla";
const places = `${trackers}|shortcut|issue tracker|tracker|backlog|board|repo|repository`;
/**
 * A tracker counts in two shapes: a place after a preposition ("in jira", "to the backlog"), or a
 * tracker's name right before issue, bug, ticket or task ("github issue"). General words such as
 * "board" count only in the first shape.
 */
const trackerPattern = new RegExp(
  [
    whole(
      `(?:in|into|on|onto|to|under|at|via|using|through)\\s+(?:(?:the|my|our|this|their)\\s)?(?:${places})`,
    ),
    whole(`(?:${trackers})\\s+(?:issue|bug|ticket|task)`),
  ].join("|"),
  "iu",
);

/**
 * What may stand between the request and its description. A hyphen needs whitespace on both sides,
 * so hyphenated words stay whole. The lookbehind before the leading whitespace lets a run match
 * only from its start; without it a long run would be tried again from each of its spaces.
 */
const separators = new RegExp(
  `(?:(?<!\\s)\\s+)?(?:[:,—–]|(?<=\\s)-(?=\\s)|${whole("about|with|that|regarding|re|saying|because")})\\s*`,
  "giu",
);
const clauseBreaks = new RegExp(`[,;.!?]+|${whole("but|and then")}`, "iu");

/** Told to the model with a complaint. */
export const feedbackOfferNotice = [
  "This message looks like feedback about Morvane Mivo itself, not a task in the user's project.",
  "Do NOT file it into the project's issue tracker — such calls are blocked for this turn.",
  'Answer the user directly, and tell them they can send it to the Morvane team by typing "report a bug", pressing Alt+Shift+F, or using the account menu’s Send feedback.',
].join(" ");

/**
 * The order of checks decides: a named tracker makes it a task even when the product is mentioned.
 * For "report a bug: the composer drops my text." the part before the colon holds only filing
 * words and a noun, and "composer" is a product word, so the form opens with "the composer drops
 * my text".
 */
export function routeFeedbackIntent(message: unknown): { route: FeedbackRoute; description: string } {
  const text = typeof message === "string" ? message.trim() : "";
  const task = { route: "task", description: "" } as const;
  if (!text || trackerPattern.test(text)) return task;
  if (isFilingRequest(text)) return { route: "form", description: "" };
  const mentionsProduct = productPattern.test(text);
  let judged = 0;
  let hasNoun = false;
  for (const { index, 0: separator } of text.matchAll(separators)) {
    const tokens = tokensOf(text.slice(judged, index));
    // The separator itself stays in the next stretch. A comma leaves no token there, but a word
    // like "with" before any noun is no filing word and ends the search.
    judged = index;
    if (!tokens.every(isFilingWord)) break;
    hasNoun ||= tokens.some((token) => reportNouns.has(token));
    // An opening such as "hey," is fine but names nothing to report yet, so the next separator is
    // tried.
    if (!hasNoun) continue;
    return mentionsProduct
      ? { route: "form", description: bare(text.slice(index + separator.length)) }
      : task;
  }
  // Reached when the message doesn't begin with a request. All three signs are needed: "the stop
  // button is broken, can you file a bug?" has the product, the complaint "broken" and the phrase
  // "file a bug".
  if (mentionsProduct && complaintPattern.test(text) && hasFilingPhrase(text)) {
    return { route: "offer", description: bare(text) };
  }
  return task;
}

/** Nothing is said but that something is to be reported. */
function isFilingRequest(text: string): boolean {
  const tokens = tokensOf(text);
  return tokens.some((token) => reportNouns.has(token)) && tokens.every(isFilingWord);
}

function isFilingWord(token: string): boolean {
  return filingVerbs.has(token) || fillers.has(token) || reportNouns.has(token);
}

/**
 * Looks clause by clause for a verb that starts the clause or follows a polite word, and whose
 * next word, articles skipped, is a report noun or a pronoun. In "Please report it" the verb
 * follows "please" and its object is "it".
 */
function hasFilingPhrase(text: string): boolean {
  return text.split(clauseBreaks).some((clause) => {
    const tokens = tokensOf(clause);
    return tokens.some((token, at) => {
      const isAsked = at === 0 || politeWords.has(tokens[at - 1] ?? "");
      if (!filingVerbs.has(token) || !isAsked) return false;
      const object = tokens.slice(at + 1).find((next) => !articles.has(next)) ?? "";
      return reportNouns.has(object) || pronouns.has(object);
    });
  });
}

function tokensOf(text: string): string[] {
  return text
    .toLowerCase()
    .replaceAll("’", "'")
    .split(/[^\p{L}\p{N}']+/u)
    .filter(Boolean);
}

/**
 * Strips whitespace and punctuation from both ends and leaves the inside alone. The lookbehind
 * keeps a long inner run from being tried again at each of its characters.
 */
function bare(text: string): string {
  return text.replace(/^[\s\p{P}]+|(?<![\s\p{P}])[\s\p{P}]+$/gu, "");
}

/**
 * Matches anywhere in a command, so also after "&&" or inside "$(". Hyphens count as part of a
 * word, which keeps "gh-issue create" from matching.
 */
const filingCommand =
  /(?<![\w-])(?:(?:gh|glab)\s+issue\s+(?:create|new)|bd\s+(?:create|quick)|jira\s+issue\s+create|linear\s+issue\s+create)(?![\w-])/i;
const trackerTools = words(`${trackers.replaceAll("|", " ")} glab`);
const readingWords = words(
  "list get show search read view query find fetch ready stats status describe blocked browse",
);

/** Whether a call would file a complaint about the program into an issue tracker of the user's. */
export function isFeedbackMisfiling(
  route: FeedbackRoute,
  { name, command }: { name: string; command: string | null },
): boolean {
  if (route !== "offer") return false;
  if (filingCommand.test(command ?? "")) return true;
  const pieces = name.toLowerCase().split(/[^\p{L}\p{N}]+/u);
  // Underscores and hyphens split a name: "mcp__github__create_issue" contains "github" and no
  // reading word, so it is blocked, while "list" lets "linear-list-issues" through.
  return pieces.some((piece) => trackerTools.has(piece)) && !pieces.some((piece) => readingWords.has(piece));
}
