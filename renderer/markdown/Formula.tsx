import katex from "katex";
import "katex/dist/katex.min.css";
import { memo } from "react";
import styles from "./Markdown.module.css";

/** A TeX formula; one that can't be read stands as its source, marked as an error. */
export const Formula = memo(function Formula({ source, isBlock }: { source: string; isBlock: boolean }) {
  const html = formulaHtml(source, isBlock);
  if (html === null) return <code>{source}</code>;
  return (
    <span
      role="math"
      className={isBlock ? styles.formula : undefined}
      aria-label={source}
      // biome-ignore lint/security/noDangerouslySetInnerHtml: KaTeX writes it, and lets a formula add no links, pictures or styles
      dangerouslySetInnerHTML={{ __html: html }}
    />
  );
});

function formulaHtml(source: string, displayMode: boolean): string | null {
  const options = { displayMode, output: "html", trust: false, throwOnError: false } as const;
  try {
    return katex.renderToString(source, { ...options, strict: "ignore", maxExpand: 200, maxSize: 20 });
  } catch {
    return null;
  }
}
