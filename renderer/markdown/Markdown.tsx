/** Text of a message as it was meant to look. */
import { Component, lazy, memo, type ReactNode, Suspense } from "react";
import styles from "./Markdown.module.css";

const MarkdownView = lazy(() => import("./MarkdownView.tsx"));

/** Until the view is there, and if it can't be had, the text stands as it was written. */
export const Markdown = memo(function Markdown({ text }: { text?: string }) {
  const plain = (
    <div dir="auto" className={styles.plain}>
      {text}
    </div>
  );
  return (
    <PlainOnFailure plain={plain}>
      <Suspense fallback={plain}>
        <MarkdownView text={text ?? ""} />
      </Suspense>
    </PlainOnFailure>
  );
});

class PlainOnFailure extends Component<{ plain: ReactNode; children: ReactNode }, { failed: boolean }> {
  override state = { failed: false };

  static getDerivedStateFromError() {
    return { failed: true };
  }

  override render() {
    return this.state.failed ? this.props.plain : this.props.children;
  }
}
