import { type Code, plainCharacter, type State, syntaxExtensions, type Tokenize } from "./markdownParser.ts";

/**
 * What counts as a formula, for use after `remark-math`. In "$5 and $10" the dollars are text: a formula neither begins
 * nor ends with a blank, and no digit follows it. A formula between "$$" may begin and end on the lines of its dollars.
 * All this is settled while the text is read, so that what stands around prices keeps its marks.
 */
export function formulas(this: { data(): object }): (tree: object, file: { value: unknown }) => void {
  const extensions = syntaxExtensions(this);
  const block = extensions.at(-1)?.flow?.[dollar];
  if (!block) throw new Error("Formulas need remark-math before them.");
  extensions.push({
    disable: { null: [block.name] },
    text: { [dollar]: { name: "price", tokenize: readPrice, previous: (code) => code !== dollar } },
    flow: {
      [dollar]: {
        ...block,
        name: "formulaBlock",
        tokenize(effects, ok, nok) {
          const read = block.tokenize.call(this, effects, ok, nok);
          return effects.check({ tokenize: readBareFence, partial: true }, read, nok);
        },
      },
    },
  });
  return (tree, { value }) => centreLoneFormulas(tree as Node, String(value));
}

interface Node {
  type: string;
  children?: Node[];
  position?: { start: { offset?: number } };
  data?: { hProperties?: { className?: string[] } };
}

const dollar = 36;
const isBlank = (code: Code) => code === null || code <= 32;
const isLineEnd = (code: Code) => code === null || (code >= -5 && code <= -3);
const isDigit = (code: Code) => code !== null && code >= 48 && code <= 57;

const readPrice: Tokenize = (effects, ok, nok) =>
  effects.check({ tokenize: readFormula, partial: true }, nok, plainCharacter(effects, ok));

/** Looks from one dollar to the next. A row of several isn't judged. */
const readFormula: Tokenize = (effects, ok, nok) => {
  let last: Code = null;
  const take = (next: State) => (code: Code) => {
    effects.consume(code);
    last = code;
    return next;
  };
  const afterEnd: State = (code) => (isDigit(code) ? nok(code) : ok(code));
  const inside: State = (code) => {
    if (code === null) return nok(code);
    if (code !== dollar) return take(inside)(code);
    return isBlank(last) ? nok(code) : take(afterEnd)(code);
  };
  const first: State = (code) => {
    if (code === dollar) return ok(code);
    return isBlank(code) ? nok(code) : inside(code);
  };
  return (code) => {
    effects.enter("formula");
    return take(first)(code);
  };
};

const readBareFence: Tokenize = (effects, ok, nok) => {
  const rest: State = (code) => {
    if (isLineEnd(code)) return ok(code);
    if (code !== dollar && !isBlank(code)) return nok(code);
    effects.consume(code);
    return rest;
  };
  return (code) => {
    effects.enter("fence");
    return rest(code);
  };
};

/** "$$x$$" in a paragraph of its own is as large as a block. */
function centreLoneFormulas({ children = [] }: Node, source: string): void {
  for (const { type, children: [formula, ...others] = [] } of children) {
    if (type !== "paragraph" || formula?.type !== "inlineMath" || others.length > 0) continue;
    const properties = formula.data?.hProperties;
    if (properties && source.startsWith("$$", formula.position?.start.offset)) {
      properties.className = ["language-math", "math-display"];
    }
  }
}
