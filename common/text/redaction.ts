/**
 * Takes credentials out of text before it is logged, traced or shown. It runs on the main thread on text of any length,
 * so every rule looks for a fixed beginning first and reads on from there: no input makes it slower than linear.
 */

export interface Redaction {
  label: string;
  count: number;
}

export interface RedactionReport<T = unknown> {
  clean: T;
  redactions: Redaction[];
}

/** The end of a secret that begins at `start`, or null when none does. `retryAt` is where the next may begin. */
type Match = { start: number; end: number } | { retryAt: number };

interface Rule {
  label: string;
  /** Finds where a secret may begin. */
  begins: RegExp;
  /** Reads on from there. */
  read(pass: Pass, found: RegExpExecArray): Match;
}

/** One rule's way through a text. */
interface Pass {
  readonly text: string;
  /** The end of the last secret. The next one can't begin before it. */
  floor: number;
  /** No private key ends in the rest of the text, so that it needn't be searched for one again. */
  noKeyEnds: boolean;
}

/** Rules whose one pattern is bounded before it can fail, so that it needs no reader. */
function pattern(label: string, begins: RegExp): Rule {
  return { label, begins, read: (_, found) => ({ start: found.index, end: found.index + found[0].length }) };
}

const keyBegin = /-----BEGIN [A-Z0-9 ]{0,40}PRIVATE KEY(?: BLOCK)?-----/g;

/** Keys that are known by their form. */
const keyRules: readonly Rule[] = [
  { label: "privatekey", begins: keyBegin, read: readArmour },
  { label: "jwt", begins: /\beyJ/g, read: readWebToken },
  pattern("apikey", /\b[scp]k-[A-Za-z0-9_-]{16,}/g),
  pattern("github", /\b(?:gh[pousr]_[A-Za-z0-9]{20,}|github_pat_\w{20,})\b/g),
  pattern("aws", /\bAKIA[A-Z0-9]{16}\b/g),
  pattern("slack", /\bxox[bapsr]-[A-Za-z0-9-]{10,}/g),
  pattern("google", /\bAIza[A-Za-z0-9_-]{20,}/g),
];

const rules: readonly Rule[] = [
  {
    label: "secret",
    begins: /secret|token|password|passwd|(?:api|private|access)[_-]?key/gi,
    read: readNamedValue,
  },
  ...keyRules,
  pattern("bearer", /\b[Bb]earer\s+[A-Za-z0-9._-]{12,}/g),
  { label: "email", begins: /@|:\/\//g, read: readEmail },
];

/** The names by which people speak of secrets; not in what stands for one that was taken out already. */
const spokenName = /(?<!\[redacted:)(?:password|passphrase|secret|token|api[ _-]?key)/gi;

const memoryRules: readonly Rule[] = [
  ...rules,
  {
    label: "secret",
    begins: spokenName,
    read: (pass, found) => readLikelyValue(pass, found, spokenSeparator, valueWithDigit),
  },
];

/** What a program printed is mostly code and prose, so that only what is a secret beyond doubt may go. */
const outputRules: readonly Rule[] = [
  ...keyRules,
  {
    label: "login",
    begins: /:\/\//g,
    read: ({ text }, found) => readLogin(text, found.index + found[0].length),
  },
  {
    label: "secret",
    begins:
      /(?<!\[redacted:)(?:password|passwd|passphrase|secret|token|bearer|(?:api|private|access)[ _-]?key)/gi,
    read: (pass, found) => readLikelyValue(pass, found, briefSeparator, certainValue),
  },
];

/** The text without its secrets and what was taken out. Anything but text comes back as it is. */
export function redactSecrets(value: string): RedactionReport<string>;
export function redactSecrets<T>(value: T): RedactionReport<T>;
export function redactSecrets(value: unknown): RedactionReport {
  return typeof value === "string" ? redactBy(rules, value) : { clean: value, redactions: [] };
}

/** Takes out more than logs do, from text that is remembered for months and told to the model. */
export function redactForMemory(text: string): RedactionReport<string> {
  return redactBy(memoryRules, text);
}

/** Takes out less than logs do, from the output of tools, which the user reads again in the chat. */
export function redactOutput(text: string): string {
  return redactBy(outputRules, text).clean;
}

function redactBy(used: readonly Rule[], text: string): RedactionReport<string> {
  let clean = text;
  const redactions: Redaction[] = [];
  for (const rule of used) {
    const { text: left, count } = applyRule(clean, rule);
    if (count === 0) continue;
    clean = left;
    redactions.push({ label: rule.label, count });
  }
  return { clean, redactions };
}

export function containsSecret(text: string): boolean {
  return redactSecrets(text).redactions.length > 0;
}

function applyRule(text: string, { label, begins, read }: Rule): { text: string; count: number } {
  const kept: string[] = [];
  const pass: Pass = { text, floor: 0, noKeyEnds: false };
  begins.lastIndex = 0;
  for (let found = begins.exec(text); found; found = begins.exec(text)) {
    const match = read(pass, found);
    if ("retryAt" in match) {
      begins.lastIndex = Math.max(match.retryAt, found.index + 1);
      continue;
    }
    kept.push(text.slice(pass.floor, match.start), `[redacted:${label}]`);
    pass.floor = match.end;
    begins.lastIndex = match.end;
  }
  begins.lastIndex = 0;
  if (kept.length === 0) return { text, count: 0 };
  return { text: kept.join("") + text.slice(pass.floor), count: kept.length / 2 };
}

const restOfName = /\w*/y;
/** A name in quotes is a field of a record, whose numbers and lists are no secrets. */
const separator = /\s*[=:]\s*|\\?["']\s*[=:]\s*(?=\\?["'])/y;
/** A keyword of two words may begin inside a name and go on behind it, as in `my_secret_access-key`. */
const maxFirstWordLength = "private".length;
const keyBeginHere = new RegExp(keyBegin, "y");
const bareValue = /\S+/y;
const openedValue = /\\?["'][^\r\n]*/y;
const bearerValue = /bearer\s+\S+/iy;

/** The value behind a name such as `API_KEY=`. A whole quoted text, armoured key or bearer token is one value. */
function readNamedValue(pass: Pass, found: RegExpExecArray): Match {
  const { text } = pass;
  const keywordEnd = found.index + found[0].length;
  const nameEnd = endOf(restOfName, text, keywordEnd);
  const start = endOf(separator, text, nameEnd);
  // Other keywords inside the same name would fail the same way.
  if (start < 0) return { retryAt: Math.max(keywordEnd, nameEnd - maxFirstWordLength) };
  const end = endOfValue(pass, start);
  return end < 0 ? { retryAt: start } : { start, end };
}

function endOfValue(pass: Pass, start: number): number {
  const { text } = pass;
  const quotedEnd = endOfQuoted(text, start);
  if (quotedEnd > 0) return quotedEnd;
  // A value whose quote never closes was cut off: it goes to the end of its line.
  const cutEnd = endOf(openedValue, text, start);
  if (cutEnd > 0) return cutEnd;
  const keyStart = endOf(keyBeginHere, text, start);
  const keyEnd = keyStart > 0 ? endOfArmour(pass, keyStart) : -1;
  if (keyEnd > 0) return keyEnd;
  const end = endOf(bearerValue, text, start);
  return end > 0 ? end : endOf(bareValue, text, start);
}

/** What stands behind a quote that closes a value, and hardly behind one that opens the next. */
const behindValue = /[\s,;:.)}\]<>&|]|$/y;

/** Behind the closing quote; -1 when there is none, or no opening one at the start. */
function endOfQuoted(text: string, start: number): number {
  // In JSON within a text, the quotes themselves are escaped.
  const isNested = text[start] === "\\";
  const first = isNested ? start + 1 : start;
  const quote = text[first];
  if (quote !== '"' && quote !== "'") return -1;
  // The first escaped quote that would close the value if the backslash belonged to it, as in "C:\dir\".
  let behindBackslash = -1;
  for (let at = text.indexOf(quote, first + 1); at > 0; at = text.indexOf(quote, at + 1)) {
    let escapes = 0;
    while (text[at - 1 - escapes] === "\\") escapes++;
    if (isNested) {
      if (escapes % 4 === 1) return at + 1;
      // The text around the value ends.
      if (escapes % 2 === 0) return at;
      continue;
    }
    const isClosing = endOf(behindValue, text, at + 1) >= 0;
    if (escapes % 2 === 0) return isClosing || behindBackslash < 0 ? at + 1 : behindBackslash;
    if (isClosing && behindBackslash < 0) behindBackslash = at + 1;
  }
  return behindBackslash;
}

/** "is" or a few signs, as in `"API_TOKEN", "…"` or `<password>…`; not the end of a sentence or a way into a record. */
const briefSeparator = /[^\p{L}\p{N}\r\n.[]{1,6}(?:is[^\p{L}\p{N}\r\n.[]{1,4})?/iuy;
/** As in "set the password to …" and "the password for the server is …"; in code the name of a type may follow. */
const spokenSeparator =
  /(?: (?:for|of|on)(?: [^\s:.]{1,30}){1,5}?(?=:| (?:is|was) ))?[^\p{L}\p{N}\r\n.[]{1,6}(?:(?:is now|is|was|to)[^\p{L}\p{N}\r\n.[]{1,4})?/iuy;
const inValue = /[^\s"'`<>()[\]{},;]/.source;
/** Anything else is most likely a word that goes on with the sentence, as in "the token limit". */
const valueWithDigit = new RegExp(String.raw`(?=${inValue}{0,100}\d)${inValue}{6,}`, "y");
/** Letters and digits, which are no part of a name or path and neither an argument, an address nor a call. */
const certainValue = new RegExp(
  String.raw`(?<![-/\\(])(?!\w{0,20}://|[\w.$]{0,100}[([{])(?=${inValue}{0,100}\d)(?=${inValue}{0,100}[A-Za-z])${inValue}{8,}`,
  "y",
);

/** What reads like a value behind a secret's name, also in a sentence, in code or in markup. */
function readLikelyValue({ text }: Pass, found: RegExpExecArray, separator: RegExp, value: RegExp): Match {
  const nameEnd = endOf(restOfName, text, found.index + found[0].length);
  const start = endOf(separator, text, nameEnd);
  const end = start < 0 ? -1 : endOf(value, text, start);
  return end < 0 ? { retryAt: nameEnd } : { start, end };
}

function readArmour(pass: Pass, found: RegExpExecArray): Match {
  const end = endOfArmour(pass, found.index + found[0].length);
  return end < 0 ? { retryAt: pass.text.length } : { start: found.index, end };
}

function endOfArmour(pass: Pass, from: number): number {
  if (pass.noKeyEnds) return -1;
  const marker = /-----END [A-Z0-9 ]{0,40}PRIVATE KEY(?: BLOCK)?-----/g;
  marker.lastIndex = from;
  if (marker.test(pass.text)) return marker.lastIndex;
  pass.noKeyEnds = true;
  return -1;
}

const tokenPart = /[A-Za-z0-9_-]*/y;

/** Three parts with dots between them, of at least 11, 8 and 4 characters. */
function readWebToken({ text }: Pass, found: RegExpExecArray): Match {
  const start = found.index;
  const firstEnd = endOf(tokenPart, text, start);
  // Whatever else begins inside this first part has the same rest, or less.
  const nothing = { retryAt: firstEnd };
  if (firstEnd - start < 11 || text[firstEnd] !== ".") return nothing;
  const secondEnd = endOf(tokenPart, text, firstEnd + 1);
  if (secondEnd - firstEnd <= 8 || text[secondEnd] !== ".") return nothing;
  const end = endOf(tokenPart, text, secondEnd + 1);
  return end - secondEnd <= 4 ? nothing : { start, end };
}

const domainRun = /[A-Za-z0-9.-]*/y;
const letters = /[A-Za-z]{2,}/y;

function readEmail({ text, floor }: Pass, { 0: sign, index: at }: RegExpExecArray): Match {
  if (sign !== "@") return readLogin(text, at + sign.length);
  let start = at;
  while (start > floor && isLocalPart(text.charCodeAt(start - 1))) start--;
  const runEnd = endOf(domainRun, text, at + 1);
  const nothing = { retryAt: runEnd };
  if (start === at) return nothing;
  const domain = text.slice(at + 1, runEnd);
  for (let dot = domain.lastIndexOf("."); dot > 0; dot = domain.lastIndexOf(".", dot - 1)) {
    const end = endOf(letters, domain, dot + 1);
    if (end > 0) return { start, end: at + 1 + end };
  }
  return nothing;
}

const userBeforePassword = /[^\s/?#"'<>`:[]*:/y;
/** What other rules have taken out already stays as it is. */
const passwordBeforeHost = /(?!\[redacted:)[^\s/?#"'<>`]+@/y;
const host = /[A-Za-z0-9-]*(?:\.[A-Za-z0-9-]+)*/y;

/**
 * The password in `https://user:password@host` reads like an e-mail address, and is taken out like one, together with
 * its host. Here it may hold any character, and the host needs no dot.
 */
function readLogin(text: string, user: number): Match {
  const password = endOf(userBeforePassword, text, user);
  const hostStart = password < 0 ? -1 : endOf(passwordBeforeHost, text, password);
  if (hostStart < 0) return { retryAt: user };
  // Some services have an e-mail address for a user name.
  const isAddress = text.slice(user, password).includes("@");
  return { start: isAddress ? user : password, end: endOf(host, text, hostStart) };
}

/** Letters, digits and . _ % + - */
function isLocalPart(unit: number): boolean {
  return (
    (unit >= 0x61 && unit <= 0x7a) ||
    (unit >= 0x41 && unit <= 0x5a) ||
    (unit >= 0x30 && unit <= 0x39) ||
    unit === 0x2e ||
    unit === 0x5f ||
    unit === 0x25 ||
    unit === 0x2b ||
    unit === 0x2d
  );
}

/** Where a sticky pattern ends when matched at a place; -1 when it doesn't match there. */
function endOf(sticky: RegExp, text: string, at: number): number {
  sticky.lastIndex = at;
  return sticky.test(text) ? sticky.lastIndex : -1;
}
