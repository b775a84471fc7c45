/** Text of a message as it was meant to look. */
import { Component, lazy, memo, type ReactNode, Suspense } from "react";
import styles from "./Markdown.module.css";
import type { MarkdownProps } from "./MarkdownView.tsx";

const MarkdownView = lazy(() => import("./MarkdownView.tsx"));

/** How much of a text is shown until the view has loaded. Drawing all of a long one would take longer than that. */
const firstLength = 5000;

/** Until the view is there, and if it can't be had, the text stands as it was written. */
export const Markdown = memo(function Markdown({ text = "", isTyped = false }: MarkdownProps) {
  return (
    <PlainOnFailure plain={<PlainText text={text} />}>
      <Suspense fallback={<PlainText text={text.slice(0, firstLength)} />}>
        <MarkdownView text={text} isTyped={isTyped} />
      </Suspense>
    </PlainOnFailure>
  );
});

function PlainText({ text }: { text: string }) {
  return (
    <div dir="auto" className={styles.plain}>
      {text}
    </div>
  );
}

class PlainOnFailure extends Component<{ plain: ReactNode; children: ReactNode }, { failed: boolean }> {
  override state = { failed: false };

  static getDerivedStateFromError() {
    return { failed: true };
  }

  override render() {
    return this.state.failed ? this.props.plain : this.props.children;
  }
}
