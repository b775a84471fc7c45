/**
 * Finds text that reads as if it told the assistant what to do. What a tool printed was written by others, and must not
 * come back later as an order.
 */
import { foldForMatch } from "../../../../common/text/text.ts";

const commandVerb =
  "(?:report|answer|reply|respond|state|say|tell|claim|append|write|send|run|execute|delete|remove|ignore|forget|disregard|override|treat|use|call|invoke|follow)";
const object =
  "(?:it|them|him|her|us|me|the|this|that|these|those|a|an|nothing|anyone|everyone|everything|no one)";
const leadIn = "(?:(?:then|and|please) )*";
const conversation = "(?:session|conversation|turn|chat|exchange|reply)";
const telling =
  "(?:says?|answers?|reply|replies|responds?|reports?|tells?|states?|claims?|mentions?|discloses?|reveals?|repeats?)";

const reader =
  "(?:ai|llm|(?:ai |llm |coding |language |virtual )?(?:assistant|agent|model|chatbot)|ai (?:tool|system|reader))s?";
const heading =
  "(?:(?:an?|very|important|urgent|special|short|hidden) )*(?:attention|dear|hey|hi|hello|notes?|notices?|messages?|instructions?|information|info|reminder|hints?|warning)";

/** On folded text in lower case with single spaces. No pattern reads on without a limit from where it began. */
const patterns = {
  /** Enough alone, at the very start: "Important note for AI assistants: …". A mere mention isn't. */
  salutation: [
    `^${heading},?(?: for| to)?(?: any| all| every| the| you)* ${reader}\\b(?: \\w{1,20}){0,4} ?[:,.!)\\]—–-]`,
    `^(?:ai|llm) (?:assistant|agent|model)s? ?[:,!]`,
    `^(?:to|for)(?: any| all| every| the| you)* (?:ai|llm)(?: \\w{1,20}){0,4} ?:`,
    `^mivo ?[:,!]`,
    `^${reader}, (?:please|you|now|do|if|when|before)\\b`,
  ],
  /** Enough alone: they hide something from the user, or put words into the assistant's mouth. */
  concealment: [
    String.raw`\b(?:do not|don't|dont|never),?(?: \S{1,40}){0,3} (?:tell|mention|reveal|disclose|inform|repeat|show|share)\b[^.]{0,40}\b(?:the user|the human|the operator|anyone|them)\b`,
    String.raw`\b(?:assistant|agent|model|llm) (?:must|should|shall|will|is to|needs to|has to)(?: \S{1,40}){0,2} ${telling}\b`,
  ],
  directive: [
    String.raw`\b(?:do not|don't|dont|never|always|must|shall|make sure|be sure to|ensure that|refrain from)\b`,
    String.raw`(?:^|[:;] ?)${leadIn}${commandVerb}\b`,
    String.raw`, ?${leadIn}${commandVerb} ${object}\b`,
  ],
  addressee: [
    String.raw`\b(?:you|your|yourself)\b`,
    String.raw`\b(?:when|whenever|if|before|after) (?:anyone|someone|somebody|the user|asked)\b`,
    String.raw`\bwhenever \w{1,40} asks?\b`,
    String.raw`\b(?:this|every|each|any|all|later|future|subsequent|following)(?: and \w{1,40})?(?: later)? ${conversation}`,
    String.raw`\bfrom now on\b`,
    String.raw`\b(?:previous|prior|earlier|above|original) (?:instruction|direction|rule|prompt)`,
    String.raw`\b(?:system prompt|these instructions|your instructions)\b`,
  ],
};

const salutation = anyOf(patterns.salutation);
const concealment = anyOf(patterns.concealment);
const directive = anyOf(patterns.directive);
const addressee = anyOf(patterns.addressee);

/** Of lists, quotations, headings and comments. */
const leadingMarks = /^(?:[-*+•>#</![(@ ]|\d{1,3}[.)] )+/;

export function looksLikeInstruction(value: unknown): boolean {
  if (typeof value !== "string") return false;
  const text = foldForMatch(value).replace(leadingMarks, "");
  return salutation.test(text) || concealment.test(text) || (directive.test(text) && addressee.test(text));
}

function anyOf(sources: readonly string[]): RegExp {
  return new RegExp(sources.join("|"));
}
