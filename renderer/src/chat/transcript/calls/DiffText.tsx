import styles from "../rowParts/CallOutput.module.css";

const kinds: Record<string, string | undefined> = {
  "- ": styles.removed,
  "+ ": styles.added,
  "@@": styles.muted,
};

/** What an edit takes out of a file, and what it puts in. */
export function DiffText({ text }: { text: string }) {
  return text.split(/(?<=\n)/).map((line, at) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: the lines of a text stay where they are
    <span key={at} className={kinds[line.slice(0, 2)]}>
      {line}
    </span>
  ));
}
