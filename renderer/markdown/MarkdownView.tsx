import {
  type ComponentProps,
  createContext,
  type MouseEvent,
  memo,
  type ReactNode,
  useContext,
  useLayoutEffect,
  useMemo,
  useRef,
} from "react";
import ReactMarkdown, { type Components, type ExtraProps } from "react-markdown";
import remarkGfm from "remark-gfm";
import remarkMath from "remark-math";
import { ScrollBox } from "../shared/controls/ScrollBox.tsx";
import { useSteps } from "../shared/state/steps.ts";
import { Formula } from "./Formula.tsx";
import { formulas } from "./formulas.ts";
import styles from "./Markdown.module.css";
import { type MarkdownPiece, markdownPieces, typedPieces } from "./markdownPieces.ts";
import { markLimit } from "./markLimit.ts";

const safeLinkPattern = /^(?:https?:|mailto:|#|\/)/i;

type Plugins = ComponentProps<typeof ReactMarkdown>["rehypePlugins"];

/** One tilde strikes nothing out: it stands in "5~10 minutes, or 20~30 at night". */
const remarkPlugins: Plugins = [[remarkGfm, { singleTilde: false }], remarkMath, formulas];
const longTextPlugins: Plugins = [...remarkPlugins, markLimit];
/** In fewer letters there is no room for too many marks, and the parser is made anew for each text. */
const limitedLength = 1000;

/** What else belongs to the table, list or code that a piece ends in. */
const Rest = createContext<ReactNode>(null);
/** The numbers of footnotes in the whole text. */
const NoteNumbers = createContext<ReadonlyMap<string, number>>(new Map());

/** Each paragraph is written in the direction of its own words. */
const ownDirection = Object.fromEntries(
  (["h1", "h2", "h3", "h4", "h5", "h6", "th", "td", "blockquote"] as const).map((Tag) => [
    Tag,
    ({ node: _, ...props }: { node?: unknown }) => <Tag dir="auto" {...props} />,
  ]),
);

const components: Components = {
  ...ownDirection,
  p: Paragraph,
  a: Link,
  code: ({ className = "", children }) =>
    isFormula(className) ? (
      <Formula source={String(children)} isBlock={className.includes("math-display")} />
    ) : (
      <code className={className || undefined}>{children}</code>
    ),
  pre: CodeBlock,
  li: ListItem,
  // Loading a picture would tell its host what was asked.
  img: ({ alt }) => <span className={styles.image}>{alt || "image"}</span>,
  input: ({ checked }) => (
    <input type="checkbox" disabled checked={checked === true} aria-label={checked ? "Done" : "To do"} />
  ),
  table: ({ children }) => (
    <ScrollBox className={styles.tableBox} label="Table">
      <table>{children}</table>
    </ScrollBox>
  ),
  tbody: withRest("tbody"),
  ul: withRest("ul"),
  ol: withRest("ol"),
};

/** Leaves of a piece that goes on with a table or list only its rows. */
const rowPlugins: Plugins = [
  () => (tree: HastParent) => {
    tree.children = tree.children.flatMap((list) => {
      const isList = list.tagName === "ul" || list.tagName === "ol";
      const rows = isList ? list : list.children?.find(({ tagName }) => tagName === "tbody");
      // Without the line breaks between them, which may not stand in a table.
      return rows?.children?.filter(({ type }) => type === "element") ?? [];
    });
  },
];

/** The only sections are those of footnotes. */
const textPlugins = [only(({ tagName }) => tagName !== "section")];
const notePlugins = [only(({ tagName }) => tagName === "section")];

function only(isShown: (child: Partial<HastParent>) => boolean) {
  return () => (tree: HastParent) => {
    tree.children = tree.children.filter(isShown);
  };
}

interface HastParent {
  tagName?: string;
  children: (Partial<HastParent> & { type: string })[];
}

export interface MarkdownProps {
  text?: string;
  /** Somebody typed it: only the marks of code blocks mean anything, and all others are shown. */
  isTyped?: boolean;
}

export default function MarkdownView({ text = "", isTyped = false }: MarkdownProps) {
  const { pieces, notes } = useMemo(
    () => (isTyped ? typedPieces(text) : markdownPieces(text)),
    [text, isTyped],
  );
  const drawn = useSteps(pieces.length);
  return (
    <NoteNumbers value={notes}>
      <div className={`${styles.markdown} ${pieces.length > 1 ? styles.long : ""}`}>
        {drawPieces(pieces.slice(0, drawn), notes.size > 0)}
      </div>
    </NoteNumbers>
  );
}

function drawPieces(pieces: readonly MarkdownPiece[], hasNotes: boolean): ReactNode[] {
  const drawn: ReactNode[] = [];
  for (let index = 0, end = 0; index < pieces.length; index = end) {
    const { text, kind } = pieces[index] as MarkdownPiece;
    end = index + 1;
    while (pieces[end]?.kind === "rows" || pieces[end]?.kind === "lines") end++;
    const rest = pieces.slice(index + 1, end).map((piece, at) =>
      piece.kind === "rows" ? (
        // biome-ignore lint/suspicious/noArrayIndexKey: a piece is known by its place
        <Piece key={at} text={piece.text} rehypePlugins={rowPlugins} />
      ) : (
        // biome-ignore lint/suspicious/noArrayIndexKey: see above
        <PlainPiece key={at} text={piece.text} isCode />
      ),
    );
    drawn.push(
      <Rest key={index} value={rest.length > 0 ? rest : null}>
        {kind === "markdown" && <Piece text={text} rehypePlugins={hasNotes ? textPlugins : undefined} />}
        {kind === "notes" && <Piece text={text} rehypePlugins={notePlugins} />}
        {kind === "plain" && <PlainPiece text={text} />}
        {kind === "code" && (
          <CodeBlock>
            <code>
              <PlainPiece text={text} isCode />
              {rest}
            </code>
          </CodeBlock>
        )}
      </Rest>,
    );
  }
  return drawn;
}

/** Laid out at once, so that the next piece waits for another frame when this one has used up its own. */
const PlainPiece = memo(function PlainPiece({ text, isCode = false }: { text: string; isCode?: boolean }) {
  const box = useRef<HTMLSpanElement>(null);
  useLayoutEffect(() => void box.current?.offsetHeight, []);
  return (
    <span ref={box} {...(isCode ? { className: styles.lines } : { className: styles.plain, dir: "auto" })}>
      {text}
    </span>
  );
});

const Piece = memo(function Piece({ text, rehypePlugins }: { text: string; rehypePlugins?: Plugins }) {
  return (
    <ReactMarkdown
      remarkPlugins={text.length < limitedLength ? remarkPlugins : longTextPlugins}
      rehypePlugins={rehypePlugins}
      components={components}
      urlTransform={(url) => url}
    >
      {text}
    </ReactMarkdown>
  );
});

function Link({ href = "", id, children, node }: ComponentProps<"a"> & ExtraProps) {
  const notes = useContext(NoteNumbers);
  const target = href.trim();
  if (!safeLinkPattern.test(target)) return <>{children}</>;
  const { dataFootnoteRef, dataFootnoteBackref } = node?.properties ?? {};
  const isNumber = dataFootnoteRef !== undefined;
  const isNote = isNumber || dataFootnoteBackref !== undefined;
  return (
    <a
      id={id}
      href={target}
      target="_blank"
      rel="noopener noreferrer nofollow"
      onClick={isNote ? goToNote : undefined}
    >
      {(isNumber && notes.get(noteLabel(target))) || children}
    </a>
  );
}

/**
 * From its number to a note, and back: no other window has it. Other answers may have notes of the same name.
 */
function goToNote(event: MouseEvent<HTMLAnchorElement>): void {
  event.preventDefault();
  const { hash, parentElement } = event.currentTarget;
  const places = parentElement?.closest(`.${styles.markdown}`)?.querySelectorAll("[id]") ?? [];
  const id = hash.slice(1);
  [...places].find((place) => place.id === id)?.scrollIntoView({ block: "center" });
}

function Paragraph({ node, ...props }: ComponentProps<"p"> & ExtraProps) {
  const [first, ...others] = node?.children ?? [];
  const isLoneFormula =
    others.length === 0 &&
    first?.type === "element" &&
    String(first.properties.className).includes("math-display");
  return isLoneFormula ? props.children : <p dir="auto" {...props} />;
}

function CodeBlock({ node, children }: ComponentProps<"pre"> & ExtraProps) {
  const [code] = node?.children ?? [];
  if (code?.type === "element" && isFormula(String(code.properties.className))) {
    const [source] = code.children;
    return <Formula source={source?.type === "text" ? source.value : ""} isBlock />;
  }
  return (
    <ScrollBox as="pre" dir="ltr" label="Code">
      {children}
    </ScrollBox>
  );
}

function ListItem({ node: _, id, ...props }: ComponentProps<"li"> & ExtraProps) {
  const notes = useContext(NoteNumbers);
  return <li dir="auto" id={id} value={id ? notes.get(noteLabel(id)) : undefined} {...props} />;
}

/** A block that pieces after its own may go on with; what it holds is whole. */
function withRest(Tag: "ul" | "ol" | "tbody") {
  return function WithRest({ node: _, children, ...props }: { node?: unknown; children?: ReactNode }) {
    const rest = useContext(Rest);
    return (
      <Tag {...props}>
        <Rest value={null}>
          {children}
          {rest}
        </Rest>
      </Tag>
    );
  };
}

function isFormula(className: string): boolean {
  return className.includes("language-math");
}

/** The label of the note that an id or a link to it names. */
function noteLabel(id: string): string {
  const label = id.replace(/^#?user-content-fn-/, "");
  try {
    return decodeURIComponent(label);
  } catch {
    return label;
  }
}
