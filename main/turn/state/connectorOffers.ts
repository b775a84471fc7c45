/** Tells model and user of connectors that would do what is asked, but aren't installed or can't do just that. */
import type { ConnectorCatalogEntry } from "../../../common/connectors/connectorEntry.ts";
import { lineBreakPattern } from "../../../common/text/text.ts";
import { normalizeRequires } from "../../../common/tools/toolRequirements.ts";
import { connectorToolPrefix } from "../../tools/registry/connectorToolPrefix.ts";
import { checkRequirements } from "../../tools/registry/requirements.ts";

/** What offers read of a connector. */
export interface OfferedConnector
  extends Pick<
    ConnectorCatalogEntry,
    "id" | "title" | "prefix" | "unlocks" | "offerWhen" | "routeGaps" | "requires" | "install"
  > {
  /** The user has it then, even while it is down. */
  isSignedIn?(): boolean;
}

/**
 * What the catalog leaves out arrives as an empty string, which the notes treat as absent.
 */
export interface ConnectorOffer {
  id: string;
  title: string;
  unlocks: string;
  matched: string[];
  installCommand: string;
  /** Why there is no command. */
  installUnavailable: string;
}

/**
 * `matched` holds the phrases that point to the connector, `triggers` those that point to the
 * operation it lacks.
 */
export interface RouteGap {
  id: string;
  title: string;
  capability: string;
  matched: string[];
  triggers: string[];
}

export interface OfferSurroundings {
  platform?: string;
  hasBin?: (program: string) => boolean;
  registeredTools: ReadonlySet<string>;
  catalog?: readonly OfferedConnector[];
}

/** The first connector that is missing here and would do what the prompt asks for. */
export function connectorOffer(
  prompt: string,
  { platform, hasBin, registeredTools, catalog = [] }: OfferSurroundings,
): ConnectorOffer | null {
  // The order of the catalog decides when several entries fit.
  for (const entry of catalog) {
    const matched = triggersIn(prompt, entry);
    if (matched.length === 0 || isPresent(entry, registeredTools) || entry.isSignedIn?.()) continue;
    const requires = normalizeRequires(entry.requires);
    const found = checkRequirements({ requires, surface: "desktop" }, { platform, hasBin });
    // An entry whose required programs are all found counts as installed, though it has no tools
    // registered. One that requires no programs can't be recognised this way, hence the check for
    // a length above 0.
    const isInstalled = requires.bins.length > 0 && found.missingBins.length === 0;
    // Missing programs don't stop an offer, since installing is what it proposes; a wrong platform
    // or surface does.
    if (isInstalled || found.wrongPlatform || found.offSurface) continue;
    const { id, title, unlocks = "", install = {} } = entry;
    const { command = "", unavailable = "" } = install;
    return { id, title, unlocks, matched, installCommand: command, installUnavailable: unavailable };
  }
  return null;
}

/** What the prompt asks of a connector that is here and can't do it. */
export function routeGap(
  prompt: string,
  { registeredTools, catalog = [] }: Pick<OfferSurroundings, "registeredTools" | "catalog">,
): RouteGap | null {
  for (const entry of catalog) {
    const { id, title, routeGaps = [] } = entry;
    // The reverse of `connectorOffer`: only connectors that are present can have a gap, so an
    // entry never yields both for the same tools.
    if (routeGaps.length === 0 || !isPresent(entry, registeredTools)) continue;
    const matched = triggersIn(prompt, entry);
    if (matched.length === 0) continue;
    const prefix = connectorToolPrefix(entry);
    for (const { capability, when, servedBy } of routeGaps) {
      const triggers = matchPhrases(prompt, when);
      // One registered operation is enough to close a gap: with the prefix "jira" and `servedBy`
      // ["search"], the tool "jira_search" does.
      const isServed = servedBy.some((operation) => registeredTools.has(`${prefix}_${operation}`));
      if (triggers.length > 0 && !isServed) return { id, title, capability, matched, triggers };
    }
  }
  return null;
}

/**
 * The install command itself is never put in this note; the model is only told not to invent one
 * when there is a reason why none exists.
 */
export function offerNoteForModel({ id, title, installCommand, installUnavailable }: ConnectorOffer): string {
  return [
    `Capability note: this request matches Mivo's "${title}" connector (${id}), which is NOT installed on this machine.`,
    "You therefore cannot do it through that connector. If your tools can do it in the user's own files, do that and leave the connector out.",
    "Answer the question as well as you can without it — a manual walkthrough is a fine fallback — but say plainly that you could do it directly if that connector were installed. Do not present the manual route as though it were the only way.",
    ...(!installCommand && installUnavailable
      ? [`Do not tell the user how to install it and do not invent a command: ${installUnavailable}`]
      : []),
  ].join(" ");
}

/**
 * A command goes before a reason, and a reason before the general hint.
 */
export function offerNoteForUser(offer: ConnectorOffer): string {
  const { title, unlocks, installCommand, installUnavailable } = offer;
  return [
    `I could have done this for you directly — Mivo has a connector for it, "${title}", and it is not installed here.`,
    ...(unlocks ? [`It adds: ${unlocks}`] : []),
    installCommand
      ? `Install it with \`${installCommand}\`, or open Tools to see it.`
      : installUnavailable || "Open Tools to connect it.",
  ].join(" ");
}

/**
 * `capability` is set right after "cannot", so catalog entries have to word it as a bare verb
 * phrase, such as "list issues".
 */
export function gapNoteForModel({ id, title, capability }: RouteGap): string {
  return [
    `Capability note: Mivo's "${title}" connector (${id}) is connected, but it cannot ${capability}.`,
    "No tool available to you does this, so there is no wording of the call that will work.",
    "Do not improvise a shell command, a REST call, or another connector's tool to stand in for it — say plainly that this connector cannot do it, and offer what it CAN do instead.",
  ].join(" ");
}

export function gapNoteForUser({ title, capability }: RouteGap): string {
  return `The "${title}" connector is connected here, but it cannot ${capability} — Mivo routes no tool for that, so there was nothing to call.`;
}

/**
 * Judged by tool names alone. The closing underscore keeps "office" from being found in
 * "officer_open".
 */
function isPresent(entry: OfferedConnector, registeredTools: ReadonlySet<string>): boolean {
  const start = `${connectorToolPrefix(entry)}_`;
  return [...registeredTools].some((name) => name.startsWith(start));
}

/** The connector's phrases in a prompt that wants something done; none in a mere question about its subject. */
function triggersIn(prompt: string, { offerWhen = [] }: OfferedConnector): string[] {
  const matched = matchPhrases(prompt, offerWhen);
  // Needs the matched phrases as well as the prompt, because a phrase with "my" or "our" settles
  // the matter by itself.
  return matched.length > 0 && asksToAct(prompt, matched) ? matched : [];
}

/** The phrases that stand in the text as whole words. */
function matchPhrases(text: string, phrases: readonly string[]): string[] {
  const lowerCase = text.toLowerCase();
  return phrases.filter((phrase) => {
    // Expressions are slow to make, and hardly any of a catalog's phrases is in a prompt.
    if (!lowerCase.includes(phrase.toLowerCase())) return false;
    // Phrases are plain text, so the dot of ".docx" must not stand for any character.
    const literal = phrase.replace(/[$()*+./?[\\\]^{|}]/g, "\\$&");
    // A border is asked for only at an end that is a letter or digit: "excel" isn't found in
    // "excellent", while ".docx" is found in "report.docx". `\b` would not do, since it takes "é"
    // for a border and would find "excel" in "excelé".
    const before = /^[\p{L}\p{N}]/u.test(phrase) ? "(?<![\\p{L}\\p{N}])" : "";
    const after = /[\p{L}\p{N}]$/u.test(phrase) ? "(?![\\p{L}\\p{N}])" : "";
    return new RegExp(before + literal + after, "iu").test(text);
  });
}

/**
 * Whole words only, so "sorted" is no match for "sort". Without the g flag, `test` keeps no
 * position between calls and the expression can be shared.
 */
const editVerb = new RegExp(
  `\\b(?:${[
    "add|insert|append|change|edit|update|modify|set|write|fill|format|reformat|restyle|highlight|colou?r|bold",
    "sort|filter|rename|delete|remove|clear|create|make|build|rebuild|generate|compute|calculate|convert|merge",
    "split|replace|copy|move|transition|chart|plot|graph|refresh|recalculate|query|search|list|look\\s+up|apply",
    "fix|tidy|clean|extract|pull|fetch|read|open|export|import",
    "summari[sz]e\\s+the\\s+(?:sheet|deck|document|workbook)",
  ].join("|")})\\b`,
  "i",
);
/**
 * Anchored at the start, so it has to be tried on a clause that is trimmed and rid of its polite
 * lead.
 */
const questionOpener =
  /^(?:what|why|how|which|who|when|where|does|do|did|is|are|can|could|should|explain|describe|summari[sz]e|tell\s+me|show\s+me|remind\s+me)\b/i;
const politeLead = /^(?:please|(?:can|could|would|will)\s+(?:you|we)(?:\s+please)?)\b[\s,]*/i;
const negation =
  /\b(?:don['’]?t|do\s+not|never|no\s+need\s+to|without|skip|avoid|not\s+bother|no\s+bother)\b/i;
/** A dot inside a file name or a number ends nothing. */
const clauseEnd = /\.(?![\p{L}\p{N}])|[;\n]|,\s+(?:but|and|then|though)\b/iu;

function asksToAct(prompt: string, matched: readonly string[]): boolean {
  // Such a phrase is about the user's own things, so even a question like "What is on my
  // calendar?" needs the connector.
  if (matched.some((phrase) => /\b(?:my|our)\b/i.test(phrase))) return true;
  return clausesOf(prompt).some((clause) => {
    const ask = clause.trimStart().replace(politeLead, "");
    return !questionOpener.test(ask) && editVerb.test(ask);
  });
}

/** A line that goes on in the next one is joined with it, unless it ends on what is not to be done. */
function clausesOf(prompt: string): string[] {
  const lines = prompt.split(lineBreakPattern).map((line) => line.trim());
  const joined = lines.map((line, index) => {
    const before = lines[index - 1] ?? "";
    // A small letter or a backtick at the start marks a line that goes on. Only the last clause of
    // the line before is searched for a negation. "What is a pivot table" and "sort order" thus
    // become one question, but after "What is a pivot table without" the second line stays a
    // clause of its own and counts as work.
    const goesOn = /^[\p{Ll}`]/u.test(line) && !negation.test(before.split(clauseEnd).at(-1) ?? "");
    // An empty line gets its own line break, so a paragraph never joins the one before it, even if
    // it begins with a small letter.
    return (goesOn ? " " : "\n") + line;
  });
  // The joined text begins with a line break or a blank, so the first clause may be empty; it has
  // no verb and changes nothing.
  return joined.join("").split(clauseEnd);
}
