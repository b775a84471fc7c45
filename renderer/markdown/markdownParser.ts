/** What extensions of the Markdown parser use of it. */

/** A character's code; line ends and tabs are negative, and the end of the text is null. */
export type Code = number | null;
export type State = (code: Code) => State | undefined;

export interface Effects {
  enter(type: string): void;
  exit(type: string): void;
  consume(code: Code): void;
  check(construct: { tokenize: Tokenize; partial: true }, yes: State, no: State): State;
}

/** Reads one kind of thing; ends in `ok`, or in `nok` where there is none. */
export type Tokenize = (this: { events: unknown[] }, effects: Effects, ok: State, nok: State) => State;

export interface Construct {
  name: string;
  tokenize: Tokenize;
  previous?: (code: Code) => boolean;
}

export interface SyntaxExtension {
  disable?: { null: string[] };
  text?: Record<number, Construct>;
  flow?: Record<number, Construct>;
}

/** What the plugins before this one have taught the parser, and where it adds its own. */
export function syntaxExtensions(plugin: { data(): object }): SyntaxExtension[] {
  const { micromarkExtensions = [] }: { micromarkExtensions?: SyntaxExtension[] } = plugin.data();
  return micromarkExtensions;
}

/** Takes a character that could have a meaning as plain text. */
export function plainCharacter(effects: Effects, ok: State): State {
  return (code) => {
    effects.enter("data");
    effects.consume(code);
    effects.exit("data");
    return ok;
  };
}
