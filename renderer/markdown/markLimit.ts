import { type Code, plainCharacter, type State, syntaxExtensions, type Tokenize } from "./markdownParser.ts";

/**
 * Ends emphasis, links and bare addresses in a paragraph that has more of them than anybody writes, for use after
 * `remark-math`. Each mark is compared with all before it, so that a text of nothing else would freeze the window.
 */
export function markLimit(this: { data(): object }): void {
  const mark = { name: "plainMark", tokenize: readPlainMark };
  const word = { name: "plainWord", tokenize: readPlainWord, previous: (code: Code) => !isAddressPart(code) };
  const characters = Array.from({ length: 128 }, (_, code) => code);
  syntaxExtensions(this).push({
    text: {
      ...Object.fromEntries(characters.filter(isAddressPart).map((code) => [code, word])),
      ...Object.fromEntries([asterisk, bracket, underscore, tilde].map((code) => [code, mark])),
    },
  });
}

const [asterisk, bracket, underscore, tilde] = [42, 91, 95, 126] as const;
/** What has been read of the paragraph: a mark and the text behind it are four. */
const maxEvents = 2000;

const readPlainMark: Tokenize = function (effects, ok, nok) {
  return this.events.length < maxEvents ? nok : plainCharacter(effects, ok);
};

/** An address may begin at each of these. */
function isAddressPart(code: Code): boolean {
  return code !== null && code > 0 && code !== underscore && /[\w+.-]/.test(String.fromCharCode(code));
}

const readPlainWord: Tokenize = function (effects, ok, nok) {
  if (this.events.length < maxEvents) return nok;
  const rest: State = (code) => {
    if (isAddressPart(code)) {
      effects.consume(code);
      return rest;
    }
    effects.exit("data");
    return ok(code);
  };
  return (code) => {
    effects.enter("data");
    return rest(code);
  };
};
