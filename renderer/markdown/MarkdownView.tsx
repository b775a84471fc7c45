import { type ComponentProps, memo, useEffect, useMemo, useState } from "react";
import ReactMarkdown, { type Components } from "react-markdown";
import rehypeKatex from "rehype-katex";
import remarkGfm from "remark-gfm";
import remarkMath from "remark-math";
import "katex/dist/katex.min.css";
import { emphasisLimit } from "./emphasisLimit.ts";
import { formulas } from "./formulas.ts";
import styles from "./Markdown.module.css";
import { markdownPieces } from "./markdownPieces.ts";

const safeLinkPattern = /^(?:https?:|mailto:|#|\/)/i;

const remarkPlugins: ComponentProps<typeof ReactMarkdown>["remarkPlugins"] = [
  remarkGfm,
  remarkMath,
  formulas,
  emphasisLimit,
];
const rehypePlugins: ComponentProps<typeof ReactMarkdown>["rehypePlugins"] = [
  [rehypeKatex, { trust: false, throwOnError: false, maxExpand: 200, maxSize: 20 }],
];

const components: Components = {
  a({ href = "", children }) {
    const target = href.trim();
    if (!safeLinkPattern.test(target)) return <>{children}</>;
    return (
      <a href={target} target="_blank" rel="noopener noreferrer nofollow">
        {children}
      </a>
    );
  },
  // Loading a picture would tell its host what was asked.
  img: ({ alt }) => <span className={styles.image}>{alt || "image"}</span>,
  table: ({ children }) => (
    <div className={styles.tableBox}>
      <table>{children}</table>
    </div>
  ),
};

export default function MarkdownView({ text }: { text: string }) {
  const pieces = useMemo(() => markdownPieces(text), [text]);
  const [drawn, setDrawn] = useState(1);
  // A long text is drawn over several frames, so that typing and scrolling go on meanwhile.
  useEffect(() => {
    if (drawn >= pieces.length) return;
    const frame = requestAnimationFrame(() => setDrawn(drawn + 1));
    return () => cancelAnimationFrame(frame);
  }, [drawn, pieces.length]);
  return (
    <div className={styles.markdown}>
      {pieces.slice(0, drawn).map((piece, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a piece is known by its place
        <MarkdownPiece key={index} text={piece} />
      ))}
    </div>
  );
}

const MarkdownPiece = memo(function MarkdownPiece({ text }: { text: string }) {
  return (
    <ReactMarkdown
      remarkPlugins={remarkPlugins}
      rehypePlugins={rehypePlugins}
      components={components}
      urlTransform={(url) => url}
    >
      {text}
    </ReactMarkdown>
  );
});
