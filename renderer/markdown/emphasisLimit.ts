import { plainCharacter, syntaxExtensions, type Tokenize } from "./markdownParser.ts";

/**
 * Ends emphasis in a paragraph that has more of it than anybody writes, for use after `remark-math`. Each mark is
 * compared with all before it, so that a text of nothing else would freeze the window.
 */
export function emphasisLimit(this: { data(): object }): void {
  const construct = { name: "plainMark", tokenize: readPlainMark };
  syntaxExtensions(this).push({
    text: { [asterisk]: construct, [underscore]: construct, [tilde]: construct },
  });
}

const [asterisk, underscore, tilde] = [42, 95, 126];
/** What has been read of the paragraph: a mark and the text behind it are four. */
const mostEvents = 4000;

const readPlainMark: Tokenize = function (effects, ok, nok) {
  return this.events.length < mostEvents ? nok : plainCharacter(effects, ok);
};
