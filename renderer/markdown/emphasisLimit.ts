/**
 * Ends emphasis in a paragraph that has more of it than anybody writes, for use after `remark-math`. Each mark is
 * compared with all before it, so that a text of nothing else would freeze the window.
 */
export function emphasisLimit(this: { data(): object }): void {
  const { micromarkExtensions: extensions }: { micromarkExtensions?: object[] } = this.data();
  const construct = { name: "plainMark", tokenize: readPlainMark };
  extensions?.push({ text: { [asterisk]: construct, [underscore]: construct, [tilde]: construct } });
}

type State = (code: number | null) => State | undefined;

interface Effects {
  enter(type: string): void;
  exit(type: string): void;
  consume(code: number | null): void;
}

const [asterisk, underscore, tilde] = [42, 95, 126];
/** What has been read of the paragraph: a mark and the text behind it are four. */
const mostEvents = 4000;

function readPlainMark(this: { events: unknown[] }, effects: Effects, ok: State, nok: State): State {
  return (code) => {
    if (this.events.length < mostEvents) return nok(code);
    effects.enter("data");
    effects.consume(code);
    effects.exit("data");
    return ok;
  };
}
