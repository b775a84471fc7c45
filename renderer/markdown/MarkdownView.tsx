import {
  type ComponentProps,
  createContext,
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
import { type MarkdownPiece, markdownPieces } from "./markdownPieces.ts";
import { markLimit } from "./markLimit.ts";

const safeLinkPattern = /^(?:https?:|mailto:|#|\/)/i;

const remarkPlugins: ComponentProps<typeof ReactMarkdown>["remarkPlugins"] = [
  remarkGfm,
  remarkMath,
  formulas,
  markLimit,
];

/** The further rows of the table that a piece ends in. */
const TableRest = createContext<ReactNode>(null);
/** The numbers of footnotes in the whole text. */
const NoteNumbers = createContext<ReadonlyMap<string, number>>(new Map());

/** Each paragraph is written in the direction of its own words. */
const ownDirection = Object.fromEntries(
  (["p", "h1", "h2", "h3", "h4", "h5", "h6", "th", "td", "blockquote"] as const).map((Tag) => [
    Tag,
    ({ node: _, ...props }: { node?: unknown }) => <Tag dir="auto" {...props} />,
  ]),
);

const components: Components = {
  ...ownDirection,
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
  tbody: TableBody,
};

/** Of a piece that goes on with a table, only its rows. */
const rowComponents: Components = {
  ...components,
  table: ({ children }) => <>{children}</>,
  thead: () => null,
  tbody: ({ children }) => <>{children}</>,
  section: () => null,
};

export default function MarkdownView({ text }: { text: string }) {
  const { pieces, notes } = useMemo(() => markdownPieces(text), [text]);
  const drawn = useSteps(pieces.length);
  return (
    <NoteNumbers value={notes}>
      <div className={styles.markdown}>{drawPieces(pieces.slice(0, drawn))}</div>
    </NoteNumbers>
  );
}

function drawPieces(pieces: readonly MarkdownPiece[]): ReactNode[] {
  return pieces.map(({ text, kind }, index) => {
    if (kind === "rows") return null;
    if (kind === "plain") {
      return (
        // biome-ignore lint/suspicious/noArrayIndexKey: a piece is known by its place
        <PlainPiece key={index} text={text} />
      );
    }
    const end = pieces.findIndex((piece, at) => at > index && piece.kind !== "rows");
    const rest = pieces.slice(index + 1, end < 0 ? undefined : end);
    return (
      <TableRest
        // biome-ignore lint/suspicious/noArrayIndexKey: see above
        key={index}
        value={
          rest.length === 0
            ? null
            : // biome-ignore lint/suspicious/noArrayIndexKey: see above
              rest.map((rows, at) => <Piece key={at} text={rows.text} components={rowComponents} />)
        }
      >
        <Piece text={text} components={components} />
      </TableRest>
    );
  });
}

/** Laid out at once, so that the next piece waits for another frame when this one has used up its own. */
const PlainPiece = memo(function PlainPiece({ text }: { text: string }) {
  const box = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => void box.current?.offsetHeight, []);
  return (
    <div ref={box} dir="auto" className={styles.plain}>
      {text}
    </div>
  );
});

const Piece = memo(function Piece({ text, components }: { text: string; components: Components }) {
  return (
    <ReactMarkdown remarkPlugins={remarkPlugins} components={components} urlTransform={(url) => url}>
      {text}
    </ReactMarkdown>
  );
});

function Link({ href = "", children, node }: ComponentProps<"a"> & ExtraProps) {
  const notes = useContext(NoteNumbers);
  const target = href.trim();
  if (!safeLinkPattern.test(target)) return <>{children}</>;
  const isNote = node?.properties.dataFootnoteRef !== undefined;
  return (
    <a href={target} target="_blank" rel="noopener noreferrer nofollow">
      {(isNote && notes.get(noteLabel(target))) || children}
    </a>
  );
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

function TableBody({ children }: { children?: ReactNode }) {
  return (
    <tbody>
      {children}
      {useContext(TableRest)}
    </tbody>
  );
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
